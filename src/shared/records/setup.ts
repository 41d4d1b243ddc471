import type { KeyboardLayout } from '@ravvel/contract/helper'
import type { ReadingStatus } from './bar'

/** How the test of the dictation key and the microphone stands; times are in milliseconds. */
export interface KeyTest {
  /** The key was pressed at least once. */
  keySeen: boolean
  keyDown: boolean
  /** A quick tap keeps the test listening until the next press. */
  toggledOn: boolean
  /** How long there was sound, with the key or without. */
  heardMs: number
  /** How long there was sound while the key was held or toggled on. */
  heardHeldMs: number
  heldMs: number
  /** Since the test began. */
  elapsedMs: number
  /** "ask": nothing is decided yet. "quiet": the key works, nothing was heard. "nokey": the other way round. */
  verdict: 'ask' | 'ok' | 'quiet' | 'nokey'
  /** The last 28 microphone levels, from 0 to 1, newest last. */
  levels: number[]
}

export const PROBE_START: KeyTest = {
  keySeen: false,
  keyDown: false,
  toggledOn: false,
  heardMs: 0,
  heardHeldMs: 0,
  heldMs: 0,
  elapsedMs: 0,
  verdict: 'ask',
  levels: [],
}

export type PracticeKind = 'email' | 'list'

/** How a practice dictation ended; `message` is a sentence to show, and `heard` what was understood, if anything. */
export type PracticeEvent =
  | { kind: 'text'; practice: PracticeKind; formatted: string; raw: string }
  | { kind: 'failed'; practice: PracticeKind; message: string; heard?: string }

export interface Keyboard {
  name: string
  vendorId: number | null
  builtIn: boolean
}

/** The keyboard that the pages draw. */
export interface KeyboardInfo {
  kind: 'macbook' | 'apple' | 'pc'
  layout: KeyboardLayout
  numpad?: boolean
  altGr?: true
  linux?: true
}

/** How the reading of a selected text gets on, while the person tries Listen. */
export interface SetupListen {
  /** "idle" when nothing is read. */
  status: ReadingStatus | 'idle'
  /** From 0 to 1. */
  progress: number
  /** The selection that is or was read; empty before the first. */
  text: string
  /** Why nothing is read; absent when all is well. */
  problem?: 'noSelection' | 'failed'
}
