import { win32 } from 'node:path'
import { koffi } from '../native/koffi'

const kernel32 = koffi.load('kernel32.dll')
const advapi32 = koffi.load('advapi32.dll')
const version = koffi.load('version.dll')
const OpenProcess = kernel32.func('void *OpenProcess(uint32 access, int inherit, uint32 pid)')
const CloseHandle = kernel32.func('int CloseHandle(void *handle)')
const QueryFullProcessImageNameW = kernel32.func(
  'int QueryFullProcessImageNameW(void *process, uint32 flags, void *path, void *length)',
)
const GetPackageFamilyName = kernel32.func(
  'int GetPackageFamilyName(void *process, void *length, void *name)',
)
const CreateToolhelp32Snapshot = kernel32.func('void *CreateToolhelp32Snapshot(uint32 what, uint32 pid)')
const Process32FirstW = kernel32.func('int Process32FirstW(void *snapshot, void *entry)')
const Process32NextW = kernel32.func('int Process32NextW(void *snapshot, void *entry)')
const OpenProcessToken = advapi32.func('int OpenProcessToken(void *process, uint32 access, void *token)')
const GetTokenInformation = advapi32.func(
  'int GetTokenInformation(void *token, int what, void *information, uint32 length, void *needed)',
)
const GetFileVersionInfoSizeW = version.func('uint32 GetFileVersionInfoSizeW(str16 path, void *unused)')
const GetFileVersionInfoW = version.func(
  'int GetFileVersionInfoW(str16 path, uint32 unused, uint32 length, void *information)',
)
const VerQueryValueW = version.func(
  'int VerQueryValueW(void *information, str16 name, void *value, void *length)',
)

/** The little that any program may learn of another one. */
const QUERY_LIMITED = 0x1000
const QUERY_TOKEN = 8
const INTEGRITY_LEVEL = 25

const PROCESSES = 2
const ENTRY_BYTES = 568

function withProcess<T>(pid: number, ask: (process: bigint) => T): T | null {
  const process = OpenProcess(QUERY_LIMITED, 0, pid)
  if (!process) return null
  try {
    return ask(process)
  } finally {
    CloseHandle(process)
  }
}

/** The path of a process's program; empty when it is gone, or none of our business. */
export function pathOf(pid: number): string {
  const path = Buffer.alloc(2048)
  const length = Buffer.alloc(4)
  length.writeUInt32LE(path.length / 2)
  const known = withProcess(pid, (process) => QueryFullProcessImageNameW(process, 0, path, length))
  return known ? path.toString('utf16le', 0, 2 * length.readUInt32LE()) : ''
}

/** The name of a program from the store; null for any other. */
export function packageFamilyOf(pid: number): string | null {
  const name = Buffer.alloc(512)
  const length = Buffer.alloc(4)
  length.writeUInt32LE(256)
  const failed = withProcess(pid, (process) => GetPackageFamilyName(process, length, name))
  return failed === 0 ? name.toString('utf16le').split('\0', 1)[0]! : null
}

/** How a program is told from others: by its file's name, in small letters. */
export const bundleIdOf = (path: string): string => win32.basename(path).toLowerCase()

const names = new Map<string, string>()

/** A program's name as Windows shows it, for example in the task manager. */
export function programName(path: string): string {
  let name = names.get(path)
  if (name === undefined) {
    name = describedName(path) || win32.basename(path).replace(/\.exe$/i, '')
    names.set(path, name)
  }
  return name
}

function describedName(path: string): string | null {
  const length = GetFileVersionInfoSizeW(path, null)
  const information = Buffer.alloc(length)
  if (!length || !GetFileVersionInfoW(path, 0, length, information)) return null
  const read = (name: string) => {
    const value = Buffer.alloc(8)
    const units = Buffer.alloc(4)
    if (!VerQueryValueW(information, name, value, units)) return null
    return { at: value.readBigUInt64LE(), length: units.readUInt32LE() }
  }
  const languages = read('\\VarFileInfo\\Translation')
  if (!languages || languages.length < 4) return null
  const [language, codePage] = koffi.decode(languages.at, 'uint16', 2) as number[]
  const table = [language!, codePage!].map((part) => part.toString(16).padStart(4, '0')).join('')
  const description = read(`\\StringFileInfo\\${table}\\FileDescription`)
  return description ? koffi.decode.string16(description.at).trim() : null
}

export interface Running {
  pid: number
  bundleId: string
}

/** Everything that runs. */
export function processes(): Running[] {
  const snapshot = CreateToolhelp32Snapshot(PROCESSES, 0)
  const entry = Buffer.alloc(ENTRY_BYTES)
  entry.writeUInt32LE(ENTRY_BYTES)
  const found: Running[] = []
  for (let more = Process32FirstW(snapshot, entry); more; more = Process32NextW(snapshot, entry)) {
    const [name] = entry.toString('utf16le', 44).split('\0', 1)
    found.push({ pid: entry.readUInt32LE(8), bundleId: bundleIdOf(name!) })
  }
  CloseHandle(snapshot)
  return found
}

/** Windows keeps the keys of ordinary programs from those that run as administrator, without a word. */
export function isAboveUs(pid: number): boolean {
  ownLevel ??= levelOf(process.pid) ?? 0
  const level = levelOf(pid)
  return level === null || level > ownLevel
}

let ownLevel: number | undefined

/** How far Windows trusts a process; null for one that doesn't even tell us. */
function levelOf(pid: number): number | null {
  return withProcess(pid, (process) => {
    const token = Buffer.alloc(8)
    if (!OpenProcessToken(process, QUERY_TOKEN, token)) return null
    const handle = token.readBigUInt64LE()
    const label = Buffer.alloc(64)
    const known = GetTokenInformation(handle, INTEGRITY_LEVEL, label, label.length, Buffer.alloc(4))
    CloseHandle(handle)
    // The label points to an identifier behind it, whose last number is the level.
    return known ? koffi.decode(label.readBigUInt64LE(), 8, 'uint32') : null
  })
}
