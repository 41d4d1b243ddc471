/*
 * Encrypts texts with AES-256-GCM under a key kept in a file, behind the interface of Electron's
 * safeStorage. Each result is one buffer: 12 bytes of nonce, 16 of authentication tag, then the
 * ciphertext; decryptString cuts it at the same places. Both directions get the key through key(),
 * which makes the file on first use.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { app } from './app'
import { keyRing, selectedStore } from './key-ring'

const IV = 12
const TAG = 16

/**
 * The file that stands for the desktop's key ring holds a random key, which only its owner can read, away from the
 * application's data: a copied data folder alone gives nothing away.
 */
export const safeStorage = {
  isEncryptionAvailable: (): boolean => app.isReady() && keyRing.answers,

  getSelectedStorageBackend: () =>
    app.isReady() ? selectedStore(app.commandLine.getSwitchValue('password-store')) : 'unknown',

  encryptString(text: string): Buffer {
    const iv = randomBytes(IV)
    const cipher = createCipheriv('aes-256-gcm', key(), iv)
    const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
    return Buffer.concat([iv, cipher.getAuthTag(), encrypted])
  },

  // A changed byte or another key makes `final` throw, so a caller gets the whole text or an
  // error.
  decryptString(encrypted: Buffer): string {
    const decipher = createDecipheriv('aes-256-gcm', key(), encrypted.subarray(0, IV))
    decipher.setAuthTag(encrypted.subarray(IV, IV + TAG))
    return Buffer.concat([decipher.update(encrypted.subarray(IV + TAG)), decipher.final()]).toString('utf8')
  },
}

function key(): Buffer {
  if (!safeStorage.isEncryptionAvailable()) throw new Error('Encryption is not available.')
  const state = process.env.XDG_STATE_HOME || path.join(app.getPath('home'), '.local', 'state')
  const file = path.join(state, `${app.name} host`, 'key')
  try {
    return readFileSync(file)
  } catch {
    mkdirSync(path.dirname(file), { recursive: true, mode: 0o700 })
    const made = randomBytes(32)
    // `wx` refuses a file that exists, so a key that merely could not be read isn't overwritten.
    writeFileSync(file, made, { mode: 0o600, flag: 'wx' })
    return made
  }
}
