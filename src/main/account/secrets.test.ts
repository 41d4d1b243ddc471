/*
 * Runs EncryptedSecrets against a real temporary file and a make-believe key storage, and follows
 * what reaches the disk. The tests share path, backend and key: calling open() again plays a
 * restart, a changed key plays another computer, and 'basic_text' takes encryption away even from
 * stores that are already open.
 */
import { existsSync, mkdtempSync, readFileSync, statSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { EncryptedSecrets, systemEncryption } from './secrets'

let path: string
let backend: string
let key: string

const open = () =>
  new EncryptedSecrets(
    path,
    systemEncryption({
      isEncryptionAvailable: () => true,
      getSelectedStorageBackend: () => backend,
      // Base64 keeps the plain token out of the file, and the key in front is what decryptString
      // knows its own files by.
      encryptString: (text) => Buffer.from(`${key}${Buffer.from(text).toString('base64')}`),
      decryptString(bytes) {
        if (!bytes.toString().startsWith(key)) throw new Error('another key')
        return Buffer.from(bytes.toString().slice(key.length), 'base64').toString()
      },
    }),
  )

beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'ravvel-secrets-')), 'data', 'secrets.bin')
  backend = 'gnome_libsecret'
  key = 'key-1:'
})

test('secrets come back after a restart, encrypted and for their owner only', () => {
  open().set('session', 'token')
  expect(readFileSync(path, 'utf8')).not.toContain('token')
  expect(statSync(path).mode & 0o777).toBe(0o600)
  const secrets = open()
  expect([secrets.get('session'), secrets.get('deviceId')]).toEqual(['token', null])
  secrets.set('deviceId', '')
  expect(secrets.get('deviceId')).toBeNull()
  secrets.set('deviceId', null)
  secrets.set('session', null)
  expect(existsSync(path)).toBe(false)
})

test('a file of another computer counts as none, and the next secret replaces it', () => {
  open().set('session', 'token')
  key = 'key-2:'
  const secrets = open()
  expect(secrets.get('session')).toBeNull()
  secrets.set('sharedKey', 'k')
  expect([open().get('sharedKey'), open().get('session')]).toEqual(['k', null])
})

test.runIf(existsSync('/dev/full'))('a full disk refuses a secret, but not that one is removed', () => {
  const secrets = open()
  secrets.set('session', 'token')
  secrets.set('deviceId', 'd')
  // Writing to /dev/full fails with ENOSPC. symlinkSync throws when the name is taken, so the
  // second fillDisk() passes only if the failed write left no .tmp behind.
  const fillDisk = () => symlinkSync('/dev/full', `${path}.tmp`)
  fillDisk()
  expect(() => secrets.set('sharedKey', 'k')).toThrow(/ENOSPC/)
  expect(open().get('session')).toBe('token')
  fillDisk()
  // The remaining secrets can't be written either, so set deletes the whole file and throws
  // nothing; deviceId leaves the disk too.
  secrets.set('session', null)
  expect(open().get('session')).toBeNull()
})

test('without real encryption nothing is written, and a sign-out holds', () => {
  open().set('deviceId', 'd')
  const secrets = open()
  secrets.set('session', 'token')
  backend = 'basic_text'
  secrets.set('session', 'newer')
  expect(secrets.get('session')).toBe('newer')
  backend = 'gnome_libsecret'
  expect(open().get('session')).toBe('token')
  backend = 'basic_text'
  secrets.set('session', null)
  // The file is already gone here, as set couldn't rewrite it; deviceId comes from memory.
  expect(secrets.get('deviceId')).toBe('d')
  backend = 'gnome_libsecret'
  expect(open().get('session')).toBeNull()
})
