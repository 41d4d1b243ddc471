import type { Refusal } from './result'

export type ListenRow = { id: string; title: string } & Record<string, unknown>

export interface ListenList {
  signedIn: boolean
  available: boolean
  rows: ListenRow[]
}

export interface ListenPage extends ListenList {
  nextCursor: string | null
}

export interface ListenDownloads {
  count: number
  usedBytes: number
  missing: { items: number; bytes: number }
  auto: boolean
  removeFinished: boolean
}

export type ListenAnswer = ({ ok: true } & Record<string, unknown>) | Refusal
export type ListenMark = { id: string } & Record<string, unknown>
export type ListenVoices = { voices: unknown[]; defaults: Record<string, string>; current: string }
