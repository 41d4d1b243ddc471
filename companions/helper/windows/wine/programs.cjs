// Programs of Windows for tests, which do what the messages say: each names a function below and its arguments.
const { existsSync } = require('node:fs')
const { parentPort, workerData } = require('node:worker_threads')

const loaded = { exports: {} }
process.dlopen(loaded, workerData.koffiFile)
const koffi = loaded.exports
const user32 = koffi.load('user32.dll')
const kernel32 = koffi.load('kernel32.dll')
const advapi32 = koffi.load('advapi32.dll')
koffi.proto('intptr Proc(void *window, uint32 message, uintptr w, intptr l)')
koffi.proto('intptr Hook(int code, uintptr w, intptr l)')
const call = (name, result, ...types) => user32.func(name, result, types)

const CreateWindowExW = user32.func(
  'void *CreateWindowExW(uint32 extra, str16 kind, str16 title, uint32 style, int x, int y, int width, int height, void *parent, void *menu, void *module, void *about)',
)
const DestroyWindow = call('DestroyWindow', 'int', 'void *')
const SetWindowLongPtrW = call('SetWindowLongPtrW', 'intptr', 'void *', 'int', 'Proc *')
const CallWindowProcW = call('CallWindowProcW', 'intptr', 'intptr', 'void *', 'uint32', 'uintptr', 'intptr')
const GetLastInputInfo = call('GetLastInputInfo', 'int', 'void *')
const GetClassInfoW = call('GetClassInfoW', 'int', 'void *', 'str16', 'void *')
const RegisterClassW = call('RegisterClassW', 'uint16', 'void *')
const GetWindowTextW = call('GetWindowTextW', 'int', 'void *', 'void *', 'int')
const SetForegroundWindow = call('SetForegroundWindow', 'int', 'void *')
const SetFocus = call('SetFocus', 'void *', 'void *')
const PeekMessageW = call('PeekMessageW', 'int', 'void *', 'void *', 'uint32', 'uint32', 'uint32')
const IsDialogMessageW = call('IsDialogMessageW', 'int', 'void *', 'void *')
const TranslateMessage = call('TranslateMessage', 'int', 'void *')
const DispatchMessageW = call('DispatchMessageW', 'intptr', 'void *')
const SendInput = call('SendInput', 'uint32', 'uint32', 'void *', 'int')
const SetWindowsHookExW = call('SetWindowsHookExW', 'void *', 'int', 'Hook *', 'void *', 'uint32')
const CallNextHookEx = call('CallNextHookEx', 'intptr', 'void *', 'int', 'uintptr', 'intptr')
const UnhookWindowsHookEx = call('UnhookWindowsHookEx', 'int', 'void *')
const OpenClipboard = call('OpenClipboard', 'int', 'void *')
const CloseClipboard = call('CloseClipboard', 'int')
const EmptyClipboard = call('EmptyClipboard', 'int')
const SetClipboardData = call('SetClipboardData', 'void *', 'uint32', 'void *')
const GetClipboardData = call('GetClipboardData', 'void *', 'uint32')
const RegisterClipboardFormatW = call('RegisterClipboardFormatW', 'uint32', 'str16')
const CreateFileW = kernel32.func(
  'void *CreateFileW(str16 path, uint32 access, uint32 share, void *security, uint32 how, uint32 flags, void *like)',
)
const CloseHandle = kernel32.func('int CloseHandle(void *handle)')
const GlobalAlloc = kernel32.func('void *GlobalAlloc(uint32 how, uintptr bytes)')
const GlobalLock = kernel32.func('void *GlobalLock(void *memory)')
const GlobalUnlock = kernel32.func('int GlobalUnlock(void *memory)')
const GlobalSize = kernel32.func('uintptr GlobalSize(void *memory)')
const RtlMoveMemory = kernel32.func('void RtlMoveMemory(void *to, void *from, uintptr bytes)')
const RegSetKeyValueW = advapi32.func(
  'int RegSetKeyValueW(uintptr root, str16 path, str16 name, uint32 kind, void *value, uint32 length)',
)

/** A text field under a name of its own, as large programs have them: who wants to read it must ask for a description. */
const OWN_FIELD = koffi.alloc('char16', 16)
koffi.encode(OWN_FIELD, 'char16', 'Letter', 16)
const kind = Buffer.alloc(72)
GetClassInfoW(null, 'Edit', kind)
kind.writeBigUInt64LE(OWN_FIELD, 64)
RegisterClassW(kind)

const TITLE_AND_BORDER = 0x10c8_0000
const CHILD = 0x5081_0080
const COMMAND = 0x111
const KEY_DOWN = 0x100
const RENDER_FORMAT = 0x305
const RETURN = 1
const ESCAPE = 2
const KEPT = 1

const boxes = new Map()

const textOf = (window) => {
  const text = Buffer.alloc(4096)
  return text.toString('utf16le', 0, 2 * GetWindowTextW(window, text, 2048))
}

let promised = ''
const put = (format, data) => {
  const bytes = Buffer.from(data, 'base64')
  const memory = GlobalAlloc(2, bytes.length)
  RtlMoveMemory(GlobalLock(memory), bytes, bytes.length)
  GlobalUnlock(memory)
  SetClipboardData(format, memory)
}

/** A test that fails leaves the others a program that answers. */
const LONGEST_HANG_MS = 20_000

const actions = {
  /** A dialog with a text field. Return and Escape close it; then it tells what was written, or nothing. */
  open({ title, style = 0, kind = 'Edit' }) {
    const dialog = CreateWindowExW(
      0,
      '#32770',
      title,
      TITLE_AND_BORDER,
      200,
      200,
      420,
      120,
      null,
      null,
      null,
      null,
    )
    const field = CreateWindowExW(0, kind, '', CHILD | style, 10, 10, 380, 30, dialog, null, null, null)
    const usual = SetWindowLongPtrW(
      dialog,
      -4,
      koffi.register((window, message, w, l) => {
        if (message === RENDER_FORMAT) put(w, promised)
        if (message === COMMAND && (w === RETURN || w === ESCAPE)) {
          parentPort.postMessage({ written: title, text: w === RETURN ? textOf(field) : '' })
          actions.close({ title })
          return 0
        }
        return CallWindowProcW(usual, window, message, w, l)
      }, 'Proc *'),
    )
    boxes.set(title, { dialog, field })
    actions.focus({ title })
  },
  focus({ title }) {
    SetForegroundWindow(boxes.get(title).dialog)
    SetFocus(boxes.get(title).field)
  },
  close({ title }) {
    const box = boxes.get(title)
    boxes.delete(title)
    if (box) DestroyWindow(box.dialog)
  },
  /** Once it has answered, so that a test knows from when on. */
  hang({ ms }) {
    Atomics.store(workerData.hung, 0, 0)
    setImmediate(() => Atomics.wait(workerData.hung, 0, 0, ms ?? LONGEST_HANG_MS))
  },
  /** `byNobody`: whoever copied is gone, and can't hang. */
  copy({ formats, byNobody }) {
    OpenClipboard((!byNobody && boxes.values().next().value?.dialog) || null)
    EmptyClipboard()
    for (const [name, data] of formats) put(Number(name) || RegisterClipboardFormatW(name), data)
    CloseClipboard()
  },
  /** The same as large programs do it, which hand over a copy only when somebody asks. */
  promise({ format, data }) {
    OpenClipboard(boxes.values().next().value.dialog)
    EmptyClipboard()
    promised = data
    SetClipboardData(format, null)
    CloseClipboard()
  },
  /** Has a file open, as virus scanners do, until somebody has written the next one beside it. */
  holdFile({ path }) {
    const file = CreateFileW(path, 0x8000_0000, 1, null, 3, 0, null)
    const look = setInterval(() => {
      if (!existsSync(`${path}.tmp`)) return
      clearInterval(look)
      setTimeout(() => CloseHandle(file), 100)
    }, 1)
  },
  /** Keeps the clipboard from all others, until it is let go. */
  holdClipboard: () => OpenClipboard(null),
  letGoOfClipboard: () => CloseClipboard(),
  copied({ format }) {
    OpenClipboard(null)
    const memory = GetClipboardData(Number(format) || RegisterClipboardFormatW(format))
    const data = Buffer.alloc(memory ? Number(GlobalSize(memory)) : 0)
    if (memory) {
      RtlMoveMemory(data, GlobalLock(memory), data.length)
      GlobalUnlock(memory)
    }
    CloseClipboard()
    return data.toString('base64')
  },
  /** When Windows heard of a key or the mouse. */
  lastInput() {
    const about = Buffer.from([8, 0, 0, 0, 0, 0, 0, 0])
    GetLastInputInfo(about)
    return about.readUInt32LE(4)
  },
  /** Where on the keyboard the keys are that came since the last question. Remote desktops pass on nothing else. */
  scanCodes: () => scanCodes.splice(0),
  /** Keys as another program sends them, each with its scan code: remote desktops do, and the keyboard itself for AltGr. */
  keys({ moves }) {
    const inputs = Buffer.alloc(40 * moves.length)
    for (const [index, { key, scanCode = 0, isRight = false, up = false }] of moves.entries()) {
      inputs.writeUInt32LE(1, 40 * index)
      inputs.writeUInt16LE(key, 40 * index + 8)
      inputs.writeUInt16LE(scanCode, 40 * index + 10)
      inputs.writeUInt32LE((isRight ? 1 : 0) + (up ? 2 : 0), 40 * index + 12)
    }
    SendInput(moves.length, inputs, 40)
  },
  /** Takes every key away, from the helper too, as a program does that hooked the keyboard later. */
  grab() {
    actions.ungrab()
    grabbed = SetWindowsHookExW(
      13,
      koffi.register(() => KEPT, 'Hook *'),
      null,
      0,
    )
  },
  /** Counts how long the helper takes to say what becomes of a key: it is asked after who came later. */
  time() {
    actions.ungrab()
    const times = []
    const askNext = (code, w, l) => {
      const asked = performance.now()
      const answer = CallNextHookEx(null, code, w, l)
      times.push(performance.now() - asked)
      return answer
    }
    grabbed = SetWindowsHookExW(13, koffi.register(askNext, 'Hook *'), null, 0)
    actions.times = () => times
  },
  ungrab() {
    if (grabbed) UnhookWindowsHookEx(grabbed)
    grabbed = null
  },
  setting({ root, path, name, value }) {
    const data = typeof value === 'string' ? Buffer.from(`${value}\0`, 'utf16le') : Buffer.alloc(8)
    if (typeof value === 'number') data.writeBigUInt64LE(BigInt(value))
    return RegSetKeyValueW(root, path, name, typeof value === 'string' ? 1 : 11, data, data.length)
  },
}
let grabbed = null
const scanCodes = []

parentPort.on('message', ({ id, action, ...wanted }) => {
  let answer
  try {
    answer = actions[action](wanted)
  } catch (error) {
    answer = String(error)
  }
  parentPort.postMessage({ id, answer })
})

const message = Buffer.alloc(48)
setInterval(() => {
  while (PeekMessageW(message, null, 0, 0, 1)) {
    if (message.readUInt32LE(8) === KEY_DOWN) scanCodes.push(message.readUInt8(26))
    if ([...boxes.values()].some(({ dialog }) => IsDialogMessageW(dialog, message))) continue
    TranslateMessage(message)
    DispatchMessageW(message)
  }
}, 5)
