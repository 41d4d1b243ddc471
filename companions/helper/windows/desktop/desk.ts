import { MICROPHONE_CONSENT } from '../consent'
import { guid } from '../native/com'
import { koffi } from '../native/koffi'
import { loop, tell } from '../native/loop'
import { tidyUp } from '../native/memory'
import { COMPUTER, PERSON, watchKey } from '../native/registry'
import { hiddenWindow } from '../native/window'

const user32 = koffi.load('user32.dll')
const kernel32 = koffi.load('kernel32.dll')
koffi.proto('intptr WindowProc(void *window, uint32 message, uintptr w, intptr l)')
const DestroyWindow = user32.func('int DestroyWindow(void *window)')
const SetWindowLongPtrW = user32.func('intptr SetWindowLongPtrW(void *window, int what, WindowProc *proc)')
const DefWindowProcW = user32.func('intptr DefWindowProcW(void *window, uint32 message, uintptr w, intptr l)')
const OpenClipboard = user32.func('int OpenClipboard(void *window)')
const CloseClipboard = user32.func('int CloseClipboard()')
const EmptyClipboard = user32.func('int EmptyClipboard()')
const SetClipboardData = user32.func('void *SetClipboardData(uint32 format, void *memory)')
const GetClipboardData = user32.func('void *GetClipboardData(uint32 format)')
const EnumClipboardFormats = user32.func('uint32 EnumClipboardFormats(uint32 format)')
const GetClipboardFormatNameW = user32.func(
  'int GetClipboardFormatNameW(uint32 format, void *name, int length)',
)
const RegisterClipboardFormatW = user32.func('uint32 RegisterClipboardFormatW(str16 name)')
const GetOpenClipboardWindow = user32.func('void *GetOpenClipboardWindow()')
const GetWindowThreadProcessId = user32.func('uint32 GetWindowThreadProcessId(void *window, void *pid)')
const RegisterPowerSettingNotification = user32.func(
  'void *RegisterPowerSettingNotification(void *window, void *setting, uint32 how)',
)
const GlobalAlloc = kernel32.func('void *GlobalAlloc(uint32 how, uintptr bytes)')
const GlobalLock = kernel32.func('void *GlobalLock(void *memory)')
const GlobalUnlock = kernel32.func('int GlobalUnlock(void *memory)')
const GlobalSize = kernel32.func('uintptr GlobalSize(void *memory)')
const RtlMoveMemory = kernel32.func('void RtlMoveMemory(void *to, void *from, uintptr bytes)')

const WINDOW_PROC = -4
const RENDER_FORMAT = 0x305
const RENDER_ALL_FORMATS = 0x306
const POWER = 0x218
const SETTING_CHANGED = 0x8013
/** The lid's switch; its state follows the name of the setting and a length. */
const LID = guid('ba3e0f4d-b817-4094-a2d1-d56379e6a0f3')

const MOVABLE = 2

/** Programs make some formats only when asked, the most telling ones first; nobody waits for all of a large table. */
const KEEP_MS = 500

/** Formats that are handles of their program, not data, or that refer to it and make others wait for it. */
const isHandle = (format: number) =>
  [2, 3, 9, 14].includes(format) || (format >= 0x80 && format <= 0x8e) || (format >= 0x200 && format < 0x400)
const REFERS_TO_PROGRAM = /^(DataObject|Ole Private Data|Owner ?Link|Object ?Link|Link Source|Embed|Native)/

export type Formats = Array<[name: string, data: Uint8Array]>

/** Worth tidying up after. */
export const isLarge = ([, data]: Formats[number]): boolean => data.length > 1_000_000

export type ToDesk = { id: number } /** `only`: one format, in place of all. */ & (
  | { do: 'keep'; only?: string }
  /** `promised`: handed out only to who asks, and told is who did so first. Windows keeps it from then on. */
  | { do: 'offer'; formats: Formats; promised: Formats }
)

export type FromDesk =
  /** Without formats, another program has the clipboard open. */
  { id: number; formats?: Formats } | { readBy: number | null } | { isLidClosed: boolean } | 'microphone'

/** Windows speaks of its clipboard, its lid and its settings to threads that wait with a window. This is ours. */
export function keepDesk(): void {
  const window = hiddenWindow()
  let promised = new Map<number, Uint8Array>()

  const onMessage = koffi.register((to: bigint, message: number, w: number, l: bigint) => {
    if (message === RENDER_FORMAT) {
      put(w, promised.get(w)!)
      tell({ readBy: readerOfClipboard() } satisfies FromDesk)
    } else if (message === RENDER_ALL_FORMATS) {
      // We go: what we offer stays behind.
      if (OpenClipboard(window)) for (const [format, data] of promised) put(format, data)
      CloseClipboard()
    } else if (message === POWER && w === SETTING_CHANGED) {
      tell({ isLidClosed: koffi.decode(l, 20, 'uint32') === 0 } satisfies FromDesk)
    }
    return DefWindowProcW(to, message, w, l)
  }, 'WindowProc *')
  SetWindowLongPtrW(window, WINDOW_PROC, onMessage)
  RegisterPowerSettingNotification(window, LID, 0)

  const offer = (formats: Formats, laterFormats: Formats) => {
    EmptyClipboard()
    promised = new Map(laterFormats.map(([name, data]) => [numberOf(name), data]))
    for (const format of promised.keys()) SetClipboardData(format, null)
    for (const [name, data] of formats) put(numberOf(name), data)
    return []
  }

  const events = [PERSON, COMPUTER].flatMap((root) => {
    const watch = watchKey(root, MICROPHONE_CONSENT)
    if (!watch) return []
    const happened = () => {
      watch.again()
      tell('microphone' satisfies FromDesk)
    }
    return [{ handle: watch.event, happened }]
  })

  loop<ToDesk>({
    receive(wanted) {
      const { id } = wanted
      // Waiting for whoever has it open is others' work: we may have to answer that program.
      if (!OpenClipboard(window)) return tell({ id } satisfies FromDesk)
      const formats = wanted.do === 'keep' ? read(wanted.only) : offer(wanted.formats, wanted.promised)
      CloseClipboard()
      const moved = formats.map(([, data]) => data.buffer)
      tell({ id, formats } satisfies FromDesk, moved)
      if (wanted.do === 'offer' && wanted.formats.splice(0).some(isLarge)) tidyUp()
    },
    events,
  })
  DestroyWindow(window)
}

function read(only?: string): Formats {
  const formats: Formats = []
  const end = performance.now() + KEEP_MS
  for (let format = EnumClipboardFormats(0); format !== 0; format = EnumClipboardFormats(format)) {
    const name = nameOf(format)
    if (isHandle(format) || REFERS_TO_PROGRAM.test(name) || (only && name !== only)) continue
    const memory = GetClipboardData(format)
    const from = memory && GlobalLock(memory)
    if (from) {
      const data = Buffer.alloc(Number(GlobalSize(memory)))
      RtlMoveMemory(data, from, data.length)
      GlobalUnlock(memory)
      formats.push([name, data])
    }
    if (performance.now() > end) break
  }
  return formats
}

function put(format: number, data: Uint8Array): void {
  const memory = GlobalAlloc(MOVABLE, data.length)
  RtlMoveMemory(GlobalLock(memory), data, data.length)
  GlobalUnlock(memory)
  SetClipboardData(format, memory)
}

/** The process that has the clipboard open; null for one that came without a window. */
function readerOfClipboard(): number | null {
  const reader = GetOpenClipboardWindow()
  const pid = Buffer.alloc(4)
  return reader && GetWindowThreadProcessId(reader, pid) ? pid.readUInt32LE() : null
}

/** Windows' own formats have numbers only, the others get one at each start. */
function nameOf(format: number): string {
  const name = Buffer.alloc(512)
  const length = GetClipboardFormatNameW(format, name, 256)
  return length > 0 ? name.toString('utf16le', 0, 2 * length) : String(format)
}

const numberOf = (name: string): number => Number(name) || RegisterClipboardFormatW(name)
