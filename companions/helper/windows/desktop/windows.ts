/*
 * Asks Windows about the windows on the screen, and brings one to the front. frontWindow() and
 * openWindows() both pass their handles to describe(), which goes from window to process, from
 * process to path, and from path to the program's name and id. The handle leaves as a plain
 * number, and callers give that number back to activate, measure or probe the window. No window is
 * remembered between calls, so a window may have closed by the time its id comes back.
 */
import type { Frame, Window } from '../../system'
import { aside, koffi } from '../native/koffi'
import { bundleIdOf, pathOf, programName } from './processes'

const user32 = koffi.load('user32.dll')
// Must be registered before the next declaration, which refers to this callback type by its name.
koffi.proto('int EnumWindowsProc(void *window, intptr context)')
const EnumWindows = user32.func('int EnumWindows(EnumWindowsProc *found, intptr context)')
const GetForegroundWindow = user32.func('void *GetForegroundWindow()')
const GetWindowThreadProcessId = user32.func('uint32 GetWindowThreadProcessId(void *window, void *pid)')
const GetWindowTextW = user32.func('int GetWindowTextW(void *window, void *text, int length)')
const GetClassNameW = user32.func('int GetClassNameW(void *window, void *name, int length)')
const IsWindowVisible = user32.func('int IsWindowVisible(void *window)')
const FindWindowExW = user32.func('void *FindWindowExW(void *parent, void *after, str16 kind, str16 title)')
const GetWindow = user32.func('void *GetWindow(void *window, uint32 which)')
const GetWindowLongW = user32.func('int32 GetWindowLongW(void *window, int what)')
const GetWindowRect = user32.func('int GetWindowRect(void *window, void *frame)')
const IsIconic = user32.func('int IsIconic(void *window)')
const ShowWindow = user32.func('int ShowWindow(void *window, int how)')
const SetForegroundWindow = user32.func('int SetForegroundWindow(void *window)')
const SendInput = user32.func('uint32 SendInput(uint32 count, void *inputs, int size)')
const GetGUIThreadInfo = user32.func('int GetGUIThreadInfo(uint32 thread, void *information)')
const SendMessageTimeoutW = user32.func(
  'intptr SendMessageTimeoutW(void *window, uint32 message, uintptr w, void *l, uint32 how, uint32 ms, void *result)',
)

const OWNER = 4
const STYLE = -16
const EXTENDED_STYLE = -20
const TOOL_WINDOW = 0x80
const RESTORE = 9

/** What has the keyboard when no program's window has it: the desktop, its icons, the task bar. */
const DESKTOP = /^(#32769|Progman|WorkerW|Shell_TrayWnd|Shell_SecondaryTrayWnd)$/

/** Windows puts programs from its store into a frame of its own, and theirs is the window within. */
const STORE_FRAME = 'ApplicationFrameWindow'
const IN_STORE_FRAME = 'Windows.UI.Core.CoreWindow'

const TERMINALS =
  /^(windowsterminal|openconsole|conhost|mintty|putty|kitty|conemu(64)?|alacritty|wezterm-gui|hyper|tabby|rio|ghostty)\.exe$/
const CONSOLE = 'ConsoleWindowClass'

const INPUT_BYTES = 40
const NULL_MESSAGE = 0
const UNLESS_HUNG = 2
const SIGN_OF_LIFE_MS = 500

const MENU_MODES = 0x4 | 0x8 | 0x10

/**
 * The buffer starts as zeros, so a window that no longer exists gives 0, which describe() takes as
 * a reason to return null.
 */
export function pidOf(window: bigint | number): number {
  const pid = Buffer.alloc(4)
  GetWindowThreadProcessId(window, pid)
  return pid.readUInt32LE()
}

export function classOf(window: bigint): string {
  const name = Buffer.alloc(512)
  // The call in the argument fills the buffer before toString reads it. It returns units without
  // the closing null, so "Edit" gives 4 and 8 bytes are read; a failure gives 0 and thus an empty
  // string.
  return name.toString('utf16le', 0, 2 * GetClassNameW(window, name, 256))
}

export const styleOf = (window: bigint): number => GetWindowLongW(window, STYLE)

export function frontWindow(): Window | null {
  const window = GetForegroundWindow()
  return window ? describe(window) : null
}

export const frontWindowId = (): number => Number(GetForegroundWindow() ?? 0)

function describe(window: bigint): Window | null {
  const kind = classOf(window)
  // Only the process and what follows from it come from the inner window; id, kind and title stay
  // those of the frame. Without an inner window, the frame's own process is used.
  const framed = kind === STORE_FRAME ? FindWindowExW(window, null, IN_STORE_FRAME, null) : null
  const pid = pidOf(framed ?? window)
  if (!pid || DESKTOP.test(kind)) return null
  const text = Buffer.alloc(1024)
  const title = text.toString('utf16le', 0, 2 * GetWindowTextW(window, text, 512))
  const path = pathOf(pid)
  const bundleId = bundleIdOf(path)
  // When the path can't be read, it is empty and so is bundleId: the title then stands in for the
  // name, and only the window's class can still tell a terminal.
  return {
    id: Number(window),
    title,
    kind: '',
    isTerminal: kind === CONSOLE || TERMINALS.test(bundleId),
    app: { name: programName(path) || title, bundleId, pid },
  }
}

/** Every window that the task bar would show, the one in front last. */
export function openWindows(): Window[] {
  const found: bigint[] = []
  // push returns the new length, 1 or more, which Windows reads as "go on"; a callback that
  // returned 0 would end the search. Windows lists the front window first, hence the reverse()
  // below.
  EnumWindows((window: bigint) => found.push(window), 0)
  return found
    .filter(
      (window) =>
        IsWindowVisible(window) &&
        !GetWindow(window, OWNER) &&
        !(GetWindowLongW(window, EXTENDED_STYLE) & TOOL_WINDOW),
    )
    .reverse()
    .map(describe)
    .filter((window) => window !== null)
}

export function activateWindow(id: number): void {
  // Only who was used last may bring a window to the front, and an input that does nothing counts.
  SendInput(1, Buffer.alloc(INPUT_BYTES), INPUT_BYTES)
  // Only for minimised windows, as RESTORE would also take a maximised one back to its smaller
  // size.
  if (IsIconic(id)) ShowWindow(id, RESTORE)
  SetForegroundWindow(id)
}

export function frameOf(id: number): Frame {
  const frame = Buffer.alloc(16)
  GetWindowRect(id, frame)
  // Windows gives left, top, right and bottom, signed because a screen left of the main one has
  // negative places: -1920, 0, 0, 1080 becomes x -1920 and width 1920.
  const [x, y, right, bottom] = [0, 4, 8, 12].map((at) => frame.readInt32LE(at)) as [
    number,
    number,
    number,
    number,
  ]
  return { x, y, width: right - x, height: bottom - y }
}

export async function isResponding({ id }: Pick<Window, 'id'>): Promise<boolean> {
  const result = Buffer.alloc(8)
  // What counts is that the call succeeded in time, not what the window answered, so result is
  // never read.
  return (
    (await aside(SendMessageTimeoutW, id, NULL_MESSAGE, 0, null, UNLESS_HUNG, SIGN_OF_LIFE_MS, result)) !== 0
  )
}

/** What the keys of a window do: which part of it has them, and whether a menu takes them. */
export function keyboardOf({ id }: Pick<Window, 'id'>): { focus: bigint; inMenu: boolean } {
  const information = Buffer.alloc(72)
  // Windows refuses the call unless the structure begins with its own size. If it fails, the rest
  // stays zero: focus is 0n and inMenu false.
  information.writeUInt32LE(information.length)
  GetGUIThreadInfo(GetWindowThreadProcessId(id, null), information)
  return {
    focus: information.readBigUInt64LE(16),
    inMenu: (information.readUInt32LE(4) & MENU_MODES) !== 0,
  }
}
