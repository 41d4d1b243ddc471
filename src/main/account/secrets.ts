import { readFileSync, rmSync } from 'node:fs'
import { insist, replaceFile } from '../files'

/** What proves to the service who this computer and this person are. */
export type SecretName = 'deviceCredential' | 'deviceId' | 'session' | 'formerSessions' | 'sharedKey'

export interface Secrets {
  get(name: SecretName): string | null
  /** Null removes it. */
  set(name: SecretName, value: string | null): void
}

export interface Encryption {
  isAvailable(): boolean
  encrypt(text: string): Uint8Array
  decrypt(bytes: Buffer): string
}

/** The part of Electron's `safeStorage` that we use. */
interface SafeStorage {
  isEncryptionAvailable(): boolean
  getSelectedStorageBackend?(): string
  encryptString(text: string): Buffer
  decryptString(bytes: Buffer): string
}

/** On a desktop without a key ring the platform "encrypts" with a password that everybody knows: that doesn't count. */
export function systemEncryption(storage: SafeStorage): Encryption {
  const isAvailable = () =>
    storage.isEncryptionAvailable() && storage.getSelectedStorageBackend?.() !== 'basic_text'
  return {
    isAvailable,
    encrypt: (text) => storage.encryptString(text),
    decrypt(bytes) {
      if (!isAvailable()) throw new Error('no encrypted storage')
      return storage.decryptString(bytes)
    },
  }
}

/** Secrets in one file that the system's key storage protects; without it, they last as long as the application runs. */
export class EncryptedSecrets implements Secrets {
  private readonly held: Map<string, string>

  constructor(
    private readonly path: string,
    private readonly encryption: Encryption,
  ) {
    this.held = new Map(Object.entries(this.read()))
  }

  get(name: SecretName): string | null {
    return this.held.get(name) || null
  }

  set(name: SecretName, value: string | null): void {
    if (value === null) this.held.delete(name)
    else this.held.set(name, value)

    try {
      if (this.write()) return
    } catch (error) {
      if (value !== null) throw error
    }
    // What was removed must not be back after a restart, even if the rest goes with it.
    if (value === null) insist(() => rmSync(this.path, { force: true }))
  }

  private write(): boolean {
    const isWritable = this.held.size > 0 && this.encryption.isAvailable()
    if (isWritable) {
      replaceFile(this.path, this.encryption.encrypt(JSON.stringify(Object.fromEntries(this.held))))
    }
    return isWritable
  }

  /** A file of another computer, or a damaged one, counts as none: the person signs in again. */
  private read(): Record<string, string> {
    try {
      const content: unknown = JSON.parse(this.encryption.decrypt(readFileSync(this.path)))
      const entries = typeof content === 'object' && content !== null ? Object.entries(content) : []
      return Object.fromEntries(entries.filter(([, value]) => typeof value === 'string'))
    } catch {
      return {}
    }
  }
}

/** For runs that must not touch the system's key storage. */
export class MemorySecrets implements Secrets {
  private readonly held = new Map<SecretName, string>()

  get(name: SecretName): string | null {
    return this.held.get(name) ?? null
  }

  set(name: SecretName, value: string | null): void {
    if (value === null) this.held.delete(name)
    else this.held.set(name, value)
  }
}
