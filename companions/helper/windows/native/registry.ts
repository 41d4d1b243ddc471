/*
 * Reads the registry and watches keys in it. What can't be read comes back as undefined, null or
 * an empty list, so a caller can't tell a missing key from a refused one. Values are read by root
 * and path in a single call, while listing and watching open the key first.
 */
import { koffi } from './koffi'

const advapi32 = koffi.load('advapi32.dll')
const kernel32 = koffi.load('kernel32.dll')
const RegOpenKeyExW = advapi32.func(
  'int RegOpenKeyExW(uintptr root, str16 path, uint32 options, uint32 access, void *key)',
)
const RegCloseKey = advapi32.func('int RegCloseKey(void *key)')
const RegGetValueW = advapi32.func(
  'int RegGetValueW(uintptr root, str16 path, str16 name, uint32 types, void *type, void *value, void *length)',
)
const RegEnumKeyExW = advapi32.func(
  'int RegEnumKeyExW(void *key, uint32 index, void *name, void *length, void *reserved, void *kind, void *kindLength, void *changedAt)',
)
const RegNotifyChangeKeyValue = advapi32.func(
  'int RegNotifyChangeKeyValue(void *key, int below, uint32 what, void *event, int later)',
)
const CreateEventW = kernel32.func('void *CreateEventW(void *security, int manual, int set, str16 name)')

export const PERSON = 0x8000_0001
export const COMPUTER = 0x8000_0002

const READ = 0x2_0019
const ANY_TYPE = 0xffff
const KEYS_AND_VALUES = 5

/**
 * `length` goes in as the room in bytes and comes back as the bytes written. A value of more than
 * 1024 bytes fails like a missing one and gives null.
 */
function readValue(root: number, path: string, name: string): Buffer | null {
  const value = Buffer.alloc(1024)
  const length = Buffer.alloc(4)
  length.writeUInt32LE(value.length)
  const failed = RegGetValueW(root, path, name, ANY_TYPE, null, value, length)
  return failed ? null : value.subarray(0, length.readUInt32LE())
}

/**
 * Cuts at the first NUL, since stored text usually ends with one: the 12 bytes of "Allow" and its
 * NUL give "Allow".
 */
export const readText = (root: number, path: string, name: string): string | undefined =>
  readValue(root, path, name)?.toString('utf16le').split('\0', 1)[0]

/**
 * Takes values of 8 bytes only; a 32-bit number gives undefined.
 */
export function readNumber(root: number, path: string, name: string): bigint | undefined {
  const value = readValue(root, path, name)
  return value?.length === 8 ? value.readBigUInt64LE() : undefined
}

function open(root: number, path: string): bigint | null {
  const key = Buffer.alloc(8)
  return RegOpenKeyExW(root, path, 0, READ, key) === 0 ? key.readBigUInt64LE() : null
}

export function subkeys(root: number, path: string): string[] {
  const key = open(root, path)
  const names: string[] = []
  while (key) {
    const name = Buffer.alloc(1024)
    const length = Buffer.alloc(4)
    // Counted in characters, not bytes: 512 go in, and the name's length comes back without its
    // NUL, hence the doubling below.
    length.writeUInt32LE(name.length / 2)
    // The count of names so far is the next index. A failure ends the loop just as the end of the
    // list does.
    if (RegEnumKeyExW(key, names.length, name, length, null, null, null, null) !== 0) break
    names.push(name.toString('utf16le', 0, 2 * length.readUInt32LE()))
  }
  if (key) RegCloseKey(key)
  return names
}

/** An event for every change below a key; null where there is no such key. */
export function watchKey(root: number, path: string): { event: bigint; again(): void } | null {
  const key = open(root, path)
  if (!key) return null
  const event = CreateEventW(null, 0, 0, null) as bigint
  // Windows reports one change per request, so this must be called anew after each event. The key
  // stays open, because closing it would set the event too.
  const again = () => void RegNotifyChangeKeyValue(key, 1, KEYS_AND_VALUES, event, 1)
  again()
  return { event, again }
}
