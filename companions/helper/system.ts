import type {
  HelperApp,
  HelperCommands,
  HelperFields,
  HelperPermissions,
  HelperShortcut,
  MouseButton,
} from '@ravvel/contract/helper'
import type { Key, Modifier } from './keys/keys'
import type { Refusal } from './lines'

/**
 * All that the helper asks a system. Rules stand outside: a system says which key moved, never what it means. Whatever
 * it can't carry out it refuses with a `Refusal`, and every `on…` answers the function that undoes it.
 */
export interface System {
  readonly keys: Keys
  readonly sound: Sound
  readonly apps: Apps
  readonly permissions: Permissions
  /** The person's desktop, opened at the first use; refuses where there is none, and tries again when asked again. */
  desktop(): Promise<Desktop>
  /** Undefined on a computer without a lid. */
  isLidClosed(): boolean | undefined
  /** The person's desktop is gone, and the helper has to go, too. */
  onEnd(listener: () => void): () => void
  /** Puts back what was changed, and ends every thread and program of its own. */
  close(): Promise<void>
  /** Ends the process at once, whatever it waits for. */
  end(): void
}

/** The keys that come in. */
export interface Keys {
  /**
   * Begins to hear them, for as long as the process runs. `listenOnly`: nothing can be held back, so each `holdBack…`
   * does nothing.
   */
  listen(listener: KeyListener): Promise<'active' | 'listenOnly'>
  layout(): Promise<Layout>
  /** Keeps these from the application in front, in place of those before. */
  holdBackShortcuts(shortcuts: HelperShortcut[]): void
  /** `held`: the modifiers with which Escape is kept, one of each group; an empty list gives it back. */
  holdBackEscape(held: Modifier[][][]): void
  holdBackButton(button: MouseButton): void
  /** Lets the application in front know that a modifier wasn't pressed alone, which would open a menu. */
  keepMenuClosed(): Promise<void>
}

export interface KeyListener {
  /**
   * A key went down or up, repetitions included, but none that we pressed ourselves. `code` is the same for the same
   * key, whatever it means; `key` is its meaning in the present layout.
   */
  key(code: number, key: Key, down: boolean): void
  /** The button that is held back. */
  button(down: boolean): void
  /** The person clicked somewhere, which may have moved the cursor; of systems that tell. */
  click(): void
  /**
   * The keyboard's layout, once `listen` knows it, and whenever it may be another. Before it returns, each `holdBack…`
   * is called again, so a system needn't remember what it was told before.
   */
  layout(layout: Layout): void
  /** Whether a key that goes down now is to be held back, for systems that ask about each. */
  isOurs(key: Key): boolean
}

export interface Layout {
  /** What AltGr types, by capital letter; null where right Alt is an ordinary Alt. */
  altGrLetters: Record<string, string> | null
  /** Right Alt also changes the script, as on Korean keyboards. */
  changesScript?: boolean
}

/** The keys that go out, pressed as if by the person. Modifiers that the person still holds are let go first. */
export interface Hands {
  /**
   * Where nobody but the person can let go of their modifiers: resolves once they have, for as long as that may take,
   * and answers whether there was anything to wait for.
   */
  untilFree?(): Promise<boolean>
  /** Presses what pastes in this window, from where `Clipboard.offer` has put it; answers whether it could. */
  paste(into: Window): Promise<boolean>
  /** Copies what is selected, in any application, without stopping a program in a terminal. */
  copy(): Promise<void>
  selectAll(): Promise<void>
  pressReturn(): Promise<void>
  /** Types a text key by key; answers how many keys it took. */
  type(text: string): Promise<number>
}

export interface Desktop {
  readonly hands: Hands
  readonly clipboard: Clipboard
  /** The window that gets the person's keys, or null on an empty desktop. */
  frontWindow(): Promise<Window | null>
  /** Only its id, which is quick to learn; 0 for none. */
  frontWindowId(): Promise<number>
  /** Every open window, the newest last. */
  windows(): Promise<Window[]>
  /** Where a window stands on the screen. */
  frameOf(window: Window): Promise<Frame>
  /** Brings a window to the front. */
  activateWindow(id: number): Promise<void>
  /**
   * Keeps these windows, in place of those before, above all but menus and a locked screen, where the desktop doesn't
   * do so itself. Answers whether it can show them transparent.
   */
  keepInFront?(windows: number[]): Promise<boolean>
  /** False while keys would do something else than write, as in an open menu, or never reach the window. */
  takesText(window: Window): Promise<boolean>
  /** Whether a window's application is at work, or hangs; true for one that doesn't tell. */
  isResponding(window: Window): Promise<boolean>
  /**
   * What has the keyboard focus in a window, or null when its application doesn't say. `patienceMs`: how long it may
   * take to describe what nobody has asked about before.
   */
  field(window: Window, patienceMs?: number): Promise<Field | null>
  /**
   * What was last marked in a window, even if it no longer is; null for nothing, undefined where the system keeps no
   * such thing.
   */
  markedText(window: Window): Promise<string | null | undefined>
}

export interface Window {
  /** Never 0. */
  id: number
  title: string
  /** What tells its application from others that share an executable; may be empty. */
  kind: string
  isTerminal: boolean
  /** Missing for an application that can't be known. */
  app?: HelperApp
}

/** What has the keyboard focus. */
export interface Field {
  /** The same field keeps its number for as long as we run. */
  readonly number: number
  readonly editable: boolean
  readonly hasText: boolean
  /** A password's. Nothing else is asked of it then. */
  readonly secure: boolean
  /** Fails for a text that is too long to be read again and again. */
  content(): Promise<Content>
  /** Of a text that is too long for that, only what stands near the cursor. */
  around(): Promise<Content>
  /** The address of the web page around the field. */
  url(): Promise<string | undefined>
  isInPage(): Promise<boolean>
}

/** A field's text, cut at the cursor or around what is selected. */
export interface Content {
  before: string
  selected: string
  after: string
}

/** What the clipboard holds: the data of every format, by the system's name for it. */
export type Contents = Map<string, Buffer>

export interface Clipboard {
  contentsOf(text: string): Contents
  /**
   * Puts this in place of what was copied. With `into` it stands there for a moment only, for this window to paste, and
   * belongs in no history of the clipboard; without, it stays for the person, also when we are gone. Fails when another
   * program doesn't let it.
   */
  offer(contents: Contents, into?: Window): Promise<void>
  /** Whether these very contents are still what the desktop would paste. */
  offers(contents: Contents): boolean
  /**
   * Somebody has taken what we offer: the process, or null where the system doesn't know whose question it was. Then it
   * tells only of those that can be the window's that pastes. `isLast`: nobody who comes after is told of.
   */
  onRead(listener: (pid: number | null, isLast?: boolean) => void): () => void
  /** For how long a process hasn't asked what we offer, let alone for any of it, where the system tells who does. */
  quietMs?(pid: number): Promise<number>
  /**
   * Where nothing ends the wait for an application that hangs: whether the one that has copied something answers, so
   * that `keep` can be asked.
   */
  ownerAnswers?(): Promise<boolean>
  /** Takes over what another application has copied, to offer it again later. Null when there is nothing. */
  keep(): Promise<Contents | null>
  /** Waits until another application has copied something in place of our offer; answers whether one did. */
  isTakenOver(ms: number): Promise<boolean>
  readText(): Promise<string | null>
}

export interface Apps {
  /** Which of these applications run. */
  running(bundleIds: string[]): Promise<string[]>
  /** Asks an application to quit; answers whether it did. */
  quit(bundleId: string): Promise<boolean>
}

export interface Frame {
  x: number
  y: number
  width: number
  height: number
}

/** Stands for a device that hears what the computer plays. */
export const COMPUTER_SOUND = 'the computer’s own sound'

export interface Sound {
  /** Listens to a microphone, to the system's own choice (null), or to `COMPUTER_SOUND`. */
  capture(device: string | null, listener: CaptureListener): Capture
  /** Plays a short sound of 16 kHz; a computer without a loudspeaker stays silent. */
  play(samples: Int16Array): void
  microphones(): Promise<Array<{ uid: string; name: string; default: boolean }>>
  /** Whether a microphone is the computer's own, which hears nothing under a closed lid; undefined when unknown. */
  isBuiltIn(uid: string): Promise<boolean | undefined>
  /** The device that `COMPUTER_SOUND` stands for now, by the name that its capture gives. */
  computerSound(): Promise<string>
  /** Other devices may be the system's choice now. */
  onDefaultsChange(listener: () => void): () => void
  /** Who listens to a microphone. */
  users(): Promise<MicrophoneUser[]>
  onUsersChange(listener: () => void): () => void
}

/** How much sound a capture hands over at a time, when none has waited. */
export const FRAGMENT_MS = 20

/** Sound that is coming in. */
export interface Capture {
  /** The device in use, once it is known; that is before its first samples. */
  readonly device: string | null
  readonly isBluetooth: boolean
  /** Ends it; resolves when everything heard until now has been delivered. */
  stop(): Promise<void>
}

export interface CaptureListener {
  /**
   * The next samples, 16 kHz and mono, without a gap: after a busy moment all that has waited comes at once. `at`: when
   * the first of them was heard, by `performance.now()` of the main thread.
   */
  samples(samples: Int16Array, at: number): void
  /**
   * The sound ended by itself, or none came: the device isn't there, or is no microphone. `device`: the one that was in
   * use, when there was one. `why`: what to answer in place of "there is no microphone".
   */
  ended(device: string | null, why?: Refusal): void
}

export interface MicrophoneUser {
  /** The same for as long as it listens. */
  id: string
  pid: number
  /** The program's file, without its folder. */
  executable: string
  /** The application in whose sandbox it runs, by which its windows may be known. */
  sandbox?: string
}

export interface Permissions {
  now(): Promise<HelperPermissions>
  /** Has the system ask the person, where it can; answers what holds then. */
  request(
    permission: HelperFields<'requestPermission'>['permission'],
  ): Promise<HelperCommands['requestPermission']['answer']>
  onChange(listener: (permissions: HelperPermissions) => void): () => void
}
