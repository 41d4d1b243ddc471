export interface KeyTest {
  keySeen: boolean
  keyDown: boolean
  toggledOn: boolean
  heardMs: number
  heardHeldMs: number
  heldMs: number
  elapsedMs: number
  verdict: 'ask' | 'ok' | 'quiet' | 'nokey'
  levels: number[]
}

export type PracticeKind = 'email' | 'list'

export type PracticeEvent =
  | { kind: 'text'; practice: PracticeKind; formatted: string; raw: string }
  | { kind: 'failed'; practice: PracticeKind; message: string }

export interface Keyboard {
  name: string
  vendorId: number | null
  builtIn: boolean
}

/** The keyboard that the pages draw. */
export interface KeyboardInfo {
  kind: 'macbook' | 'apple' | 'pc'
  layout: 'ansi' | 'iso' | 'jis'
  numpad?: boolean
  altGr?: true
  linux?: true
}

export type SetupListen = Record<string, unknown>
