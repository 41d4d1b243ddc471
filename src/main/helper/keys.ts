import type { HelperArguments, HelperCommand, HelperShortcut } from '@ravvel/contract/helper'
import { avoidAltGrLetters } from '../../shared/altgr'
import type { Permissions } from '../../shared/records/permissions'
import type { Settings } from '../../shared/records/settings'
import { helperSpec, SHORTCUT_NAMES, type ShortcutName } from '../../shared/shortcuts'
import { messageOf } from '../message-of'
import { earlierKeysPatch, jisKeyboardPatch, type SettingsFile } from '../settings'
import type { HelperManager } from './manager'
import { syncSoundEffectsToHelper } from './sound-effects'

export interface KeysDeps {
  helper: Pick<HelperManager, 'call'>
  settings: Pick<SettingsFile, 'get' | 'remember'>
  platform: string
  permissions(): Permissions
  /** Whether the other edition of the application holds the key. */
  checkEdition(): Promise<boolean>
  /** Test runs: stands for the helper's answer about the keyboard. */
  keyboardType?: string
  /** Dictation pauses while new keys are being recorded. */
  onRecording(on: boolean): void
  /** The settings changed without the person's doing. */
  onSettingsChanged(): void
  onTapChanged(): void
  log(line: string): void
}

export type TapState = 'waiting' | 'active' | 'failed'

/** Tells the helper which keys are the person's, and has it listen for them. */
export class HelperKeys {
  recordingKeys = false
  tapState: TapState = 'waiting'
  /** What the helper last agreed to watch. */
  registeredShortcuts: HelperShortcut[] = []
  altGrTypes = false

  private tapRunning = false
  private queue: Promise<unknown> = Promise.resolve()

  constructor(private readonly deps: KeysDeps) {}

  /** Runs changes of keys one after the other, so that two of them never mix at the helper. */
  enqueueShortcutSync<T>(work: () => Promise<T>): Promise<T> {
    const result = this.queue.then(work)
    this.queue = result.catch(() => {})
    return result
  }

  /** While on, the helper reports single keys and watches no shortcuts. */
  async setShortcutRecordingMode(on: boolean): Promise<void> {
    this.recordingKeys = on
    this.deps.onRecording(on)
    await this.enqueueShortcutSync(async () => {
      await this.tell('setShortcutRecording', { on })
      await this.registerShortcutsLocked()
    })
  }

  /** The person changed the settings: the helper hears what concerns it. */
  async applySettings(before: Settings, now: Settings): Promise<void> {
    const button = now.mouseButton ?? 'off'
    if (button !== (before.mouseButton ?? 'off')) {
      await this.enqueueShortcutSync(() => this.tell('setMouseButton', { button }))
    }
    const isNewHotkey = now.hotkey !== before.hotkey
    if (!isNewHotkey && isSame(now.shortcuts, before.shortcuts)) return
    if (this.recordingKeys) {
      this.recordingKeys = false
      this.deps.onRecording(false)
    }
    await this.enqueueShortcutSync(async () => {
      await this.tell('setShortcutRecording', { on: this.recordingKeys })
      if (isNewHotkey) {
        if (this.deps.platform === 'darwin') await this.learnKeyboardType()
        await this.tell('setHotkey', { key: this.deps.settings.get().hotkey })
      }
      await this.registerShortcutsLocked()
    })
  }

  /** Another keyboard layout types other characters with AltGr. */
  followLayout(): Promise<void> {
    return this.enqueueShortcutSync(() => this.registerShortcutsLocked())
  }

  /** Gives a helper that has just started everything it needs, and starts the keys. */
  async configureHelper(): Promise<void> {
    const { helper, settings, platform, log } = this.deps
    if (platform === 'darwin') await this.learnKeyboardType()
    const { hotkey, mouseButton } = settings.get()
    try {
      await this.enqueueShortcutSync(async () => {
        await helper.call('setHotkey', { key: hotkey })
        await this.tell('setMouseButton', { button: mouseButton ?? 'off' })
        await this.tell('setShortcutRecording', { on: this.recordingKeys })
        await this.registerShortcutsLocked()
      })
      const { microphone, soundEffects } = settings.get()
      if (microphone) await this.tell('selectDevice', { uid: microphone })
      await syncSoundEffectsToHelper(helper, soundEffects !== false)
    } catch (error) {
      log(`configuring the helper failed: ${messageOf(error)}`)
    }
    await this.startTap()
  }

  /** The helper has gone, and the keys with it. */
  dropTap(): void {
    this.tapRunning = false
  }

  /** Has the helper listen for the keys, once the system and the other edition leave them to this copy. */
  async startTap(): Promise<void> {
    const { helper, platform, permissions, checkEdition, onTapChanged, log } = this.deps
    if (this.tapRunning) return
    if (await checkEdition()) {
      this.tapState = 'waiting'
      return
    }
    const { accessibility, inputMonitoring } = permissions()
    if (platform === 'darwin' && accessibility !== 'granted' && inputMonitoring !== 'granted') {
      this.tapState = 'waiting'
      log('the hotkey waits for Accessibility or Input Monitoring')
      return
    }
    try {
      const { state } = await helper.call('startHotkey')
      this.tapRunning = state === 'active' || state === 'listenOnly'
      log(`hotkey tap ${state}`)
    } catch (error) {
      this.tapRunning = false
      log(`startHotkey failed: ${messageOf(error)}`)
    }
    this.tapState = this.tapRunning ? 'active' : 'failed'
    onTapChanged()
  }

  private async registerShortcutsLocked(): Promise<void> {
    if (!this.recordingKeys) await this.avoidAltGrCollisionsLocked()
    const { helper, settings, platform, log } = this.deps
    const { shortcuts: rows } = settings.get()
    const shortcuts = this.recordingKeys
      ? []
      : SHORTCUT_NAMES.flatMap((name) => helperSpec(name, rows[name], platform) ?? [])
    try {
      await helper.call('setShortcuts', { shortcuts })
      this.registeredShortcuts = shortcuts
    } catch (error) {
      log(`setShortcuts failed: ${messageOf(error)}`)
    }
  }

  /** Moves shortcuts off the letters that this keyboard types with AltGr; answers whether any moved. */
  private async avoidAltGrCollisionsLocked(): Promise<boolean> {
    const { helper, settings, platform, onSettingsChanged, log } = this.deps
    if (platform !== 'win32' && platform !== 'linux') return false
    const layout = await helper.call('keyboardLayout', {}, 2000).catch(() => null)
    if (typeof layout?.altGr !== 'boolean') return false
    this.altGrTypes = layout.altGr
    if (layout.changesScript) await this.leaveRightAltLocked(platform)
    const before = settings.get()
    const { shortcuts, moves } = avoidAltGrLetters(before.shortcuts, layout, platform)
    // A move is forgotten once the shortcut has other keys, or the keyboard types nothing with its old letter.
    const kept = Object.entries(before.shortcutMoves ?? {}).filter(
      ([name, { keys, letter }]) =>
        isSame(keys, before.shortcuts[name as ShortcutName]) && layout.altGrLetters?.[letter],
    )
    const shortcutMoves = { ...Object.fromEntries(kept), ...moves }
    if (isSame(shortcuts, before.shortcuts) && isSame(shortcutMoves, before.shortcutMoves ?? {})) return false
    settings.remember({ shortcuts, shortcutMoves })
    log(`AltGr layout: moved shortcuts ${Object.keys(moves).join(', ') || 'none'}`)
    onSettingsChanged()
    return true
  }

  /** On a Korean keyboard, each dictation would also change the script. */
  private async leaveRightAltLocked(platform: 'win32' | 'linux'): Promise<void> {
    const { settings, onSettingsChanged, log } = this.deps
    const patch = earlierKeysPatch(settings.get(), platform)
    if (!patch) return
    settings.remember(patch)
    const { hotkey } = settings.get()
    await this.tell('setHotkey', { key: hotkey })
    log(`Korean keyboard: the dictation key is ${hotkey}`)
    onSettingsChanged()
  }

  /** A Japanese Mac keyboard has no right Option key, which is the usual dictation key. */
  private async learnKeyboardType(): Promise<void> {
    const { settings, keyboardType, onSettingsChanged, log } = this.deps
    const layout = keyboardType ?? (await this.tell('keyboardType', {}, 2000))?.layout
    if (layout !== 'jis' && layout !== 'iso' && layout !== 'ansi') return
    if (settings.get().keyboardLayout !== layout) settings.remember({ keyboardLayout: layout })
    const patch = jisKeyboardPatch(settings.get(), layout)
    if (!patch) return
    settings.remember(patch)
    log('JIS keyboard: the dictation key is fn')
    onSettingsChanged()
  }

  /** A call whose failure costs nothing that the next start of the helper won't mend. */
  private tell<Name extends HelperCommand>(cmd: Name, ...rest: HelperArguments<Name>) {
    return this.deps.helper.call(cmd, ...rest).catch(() => null)
  }
}

const isSame = (one: unknown, other: unknown): boolean => JSON.stringify(one) === JSON.stringify(other)
