import { useState } from 'react'
import type { PublicSettings } from '../../../shared/records/settings'
import { defaultHotkeyForPlatform } from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import { type LiveSettings, useSettings } from '../../kit/use-settings'
import type { KeyFacts } from './key-texts'

/** Vendor of Apple's own keyboards. */
const APPLE = 1452

export interface DictationKey extends KeyFacts {
  settings: PublicSettings | null
  save: LiveSettings['save']
  /** Before this run, nobody has finished the setup. */
  isFirstRun: boolean
}

/** The key that the person dictates with, and what their keyboard is like. */
export function useDictationKey(): DictationKey {
  const { platform } = ravvel
  const { value: settings, save } = useSettings()
  const [keyboards] = useState(() => () => (platform === 'darwin' ? ravvel.setup.keyboards() : noKeyboards()))
  const connected = useLive(keyboards).value ?? []
  return {
    hotkey: settings?.hotkey ?? defaultHotkeyForPlatform(platform),
    platform,
    isForeign: connected.length > 0 && !connected.some((it) => it.builtIn || it.vendorId === APPLE),
    isJis: settings?.keyboardLayout === 'jis',
    settings,
    save,
    isFirstRun: settings !== null && !settings.setupDone,
  }
}

const noKeyboards = async () => null
