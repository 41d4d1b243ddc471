import { DeviceRegistration, type Platform } from '@ravvel/contract/account'
import { messageOf } from '../message-of'
import type { ServicePlace } from '../service/client'
import { callService, isOffline, recordIn } from './call'
import type { Secrets } from './secrets'

export interface DeviceDeps extends ServicePlace {
  secrets: Secrets
  /** Whether this computer has credentials of its own; only automated runs give it some. */
  deviceCalls: boolean
  deviceName: string
  devicePlatform: Platform
  /** A registration has ended. */
  onRegistered(offline: boolean): void
  log(line: string): void
}

/** This computer as the service knows it while nobody is signed in. */
export class Device {
  private registration: Promise<void> | null = null
  /** Why the last try failed: without a service, one follows the other. */
  private failure: string | null = null

  constructor(private readonly deps: DeviceDeps) {}

  get isRegistered(): boolean {
    return this.deps.deviceCalls && this.deps.secrets.get('deviceCredential') !== null
  }

  /** Registers this computer once; whoever asks meanwhile waits along. */
  ensure(): Promise<void> {
    if (this.deps.secrets.get('deviceCredential')) return Promise.resolve()
    this.registration ??= this.register().finally(() => {
      this.registration = null
    })
    return this.registration
  }

  forget(): void {
    this.deps.secrets.set('deviceCredential', null)
    this.deps.secrets.set('deviceId', null)
  }

  async credential(): Promise<string | null> {
    if (!this.deps.deviceCalls) return null
    await this.ensure().catch(() => {})
    return this.deps.secrets.get('deviceCredential')
  }

  async headers(): Promise<Record<string, string>> {
    if (!this.deps.deviceCalls) return {}
    const credential = await this.credential()
    if (credential) return { Authorization: `Device ${credential}` }
    const sharedKey = this.deps.secrets.get('sharedKey')
    return sharedKey ? { 'X-Device-Key': sharedKey } : {}
  }

  /** Takes a new credential in place of one that was refused. */
  async recover(): Promise<boolean> {
    if (!this.isRegistered) return false
    this.forget()
    return (await this.credential()) !== null
  }

  private async register(): Promise<void> {
    const { secrets, deviceName: name, devicePlatform: platform, onRegistered, log } = this.deps
    try {
      const answer = await callService(this.deps, 'POST', '/v1/devices', { body: { platform, name } })
      const { deviceId, credential } = recordIn(DeviceRegistration, answer)
      secrets.set('deviceCredential', credential)
      secrets.set('deviceId', deviceId)
      this.failure = null
      log(`registered this Mac as device ${deviceId}`)
      onRegistered(false)
    } catch (error) {
      const failure = messageOf(error)
      if (failure !== this.failure) log(`registering the device failed: ${failure}`)
      this.failure = failure
      onRegistered(isOffline(error))
      throw error
    }
  }
}
