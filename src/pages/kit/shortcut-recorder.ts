/*
 * Turns key presses into a new dictation key or a new shortcut. Setting the row that is recorded
 * starts an effect, which opens one of two recorders over a common key listener. What they pick
 * comes back through effect events, is checked, and is either saved or shown as a problem while
 * the recording goes on. A ref holds the function that ends the running recorder, so that the
 * caller's actions and React's cleanup can both end it. Recording stops before a save begins, and
 * a failed save comes back as a problem of its row.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { type MessageKey, t } from '../../shared/i18n'
import type { PublicSettings, SettingsPatch } from '../../shared/records/settings'
import {
  ALL_HOTKEYS,
  defaultHotkeyForPlatform,
  defaultShortcutsForPlatform,
  HOTKEY_CAP,
  type Hotkey,
  normalKeys,
} from '../../shared/shortcuts'
import { ravvel } from './bridge'
import {
  type ComboStep,
  comboStep,
  dictationKeyCapture,
  HELPER_KEY_CODES,
  hotkeyOfCode,
  isMask,
  letGo,
  newKeyCapture,
  type PressedKey,
} from './shortcut-keys'
import { isDictationRow, NO_FN_PRESET, osOf, type ShortcutRowId, shortcutProblem } from './shortcut-rules'

export interface ShortcutRecorder {
  /** The row that is being recorded. */
  rec: ShortcutRowId | null
  /** The keys that are down. */
  got: string[]
  problem: { id: ShortcutRowId; text: string } | null
  /** Records the row, or stops when it was recording. */
  toggle: (id: ShortcutRowId) => void
  cancel: () => void
  applyNoFnPreset: () => void
  restoreDefaults: () => void
}

type KeySettings = Pick<PublicSettings, 'hotkey' | 'shortcuts'>

/** Records the dictation key or a shortcut, checks it, and hands it to `save`. The caller draws the rows. */
export function useShortcutRecorder(
  settings: KeySettings | null,
  save: (patch: SettingsPatch) => unknown,
  platform: string = ravvel.platform,
): ShortcutRecorder {
  const [rec, setRec] = useState<ShortcutRowId | null>(null)
  const [got, setGot] = useState<string[]>([])
  const [problem, setProblem] = useState<ShortcutRecorder['problem']>(null)
  // Does nothing until the first recording, so that finish can be called at any time.
  const stop = useRef(() => {})

  // Ends the listening at once instead of waiting for the effect's cleanup, which calls the same
  // function again and finds it stopped already.
  function finish(): void {
    stop.current()
    setProblem(null)
    setRec(null)
  }

  async function store(id: ShortcutRowId, patch: SettingsPatch, failure: MessageKey): Promise<void> {
    // Clears the old problem before the save starts, so a failure that is set afterwards stays
    // visible.
    finish()
    try {
      await save(patch)
    } catch {
      setProblem({ id, text: t(failure) })
    }
  }

  const onHotkey = useEffectEvent((hotkey: string | null) => {
    if (!rec) return
    if (hotkey) store(rec, { hotkey: hotkey as Hotkey }, 'settings.shortcuts.recorder.saveFailed')
    else setProblem({ id: rec, text: t(`settings.shortcuts.recorder.dictationProblem.${osOf(platform)}`) })
  })

  const onCombination = useEffectEvent((keys: string[]) => {
    if (!rec || isDictationRow(rec) || !settings) return
    const { shortcuts, hotkey } = settings
    const text = shortcutProblem(rec, keys, shortcuts, HOTKEY_CAP[hotkey], platform)
    // A refusal leaves rec as it is, so the next keys are simply another try.
    if (text) return setProblem({ id: rec, text })
    const changed = { ...shortcuts, [rec]: normalKeys(keys, platform) }
    store(rec, { shortcuts: changed }, 'settings.shortcuts.recorder.saveFailed')
  })

  const onCancel = useEffectEvent(finish)

  // Depends on the row and the platform alone. The effect events read the newest settings, so a
  // change of settings doesn't break off a recording halfway.
  useEffect(() => {
    if (!rec) return
    const listener = {
      hold: (keys: string[]) => setGot(normalKeys(keys, platform)),
      cancel: () => onCancel(),
    }
    stop.current = isDictationRow(rec)
      ? recordHotkey(platform, { ...listener, pick: (hotkey) => onHotkey(hotkey) })
      : recordCombination(platform, { ...listener, pick: (keys) => onCombination(keys) })
    return () => {
      stop.current()
      setGot([])
    }
  }, [rec, platform])

  return {
    rec,
    got,
    problem,
    toggle(id) {
      finish()
      // Here rec is still the row from before finish, so pressing the recording row only stops it.
      // For another row, React batches the null from finish with the new id, and the effect goes
      // straight from one row to the other.
      if (id !== rec) setRec(id)
    },
    cancel: finish,
    applyNoFnPreset() {
      const shortcuts = { ...settings?.shortcuts, ...NO_FN_PRESET }
      if (settings) store('edit', { shortcuts }, 'settings.shortcuts.recorder.updateFailed')
    },
    restoreDefaults() {
      const patch = {
        hotkey: defaultHotkeyForPlatform(platform),
        shortcuts: defaultShortcutsForPlatform(platform),
      }
      store('dictate', patch, 'settings.shortcuts.recorder.restoreFailed')
    },
  }
}

interface Listener<Picked> {
  hold: (keys: string[]) => void
  pick: (picked: Picked) => void
  cancel: () => void
}

interface KeySources {
  onKey: (event: PressedKey, down: boolean) => void
  /** The helper hears keys that no page does, such as fn. */
  onHelperKey: (name: string, down: boolean) => void
  cancel: () => void
}

/** Picks null for a key that can't dictate. */
function recordHotkey(platform: string, { hold, pick, cancel }: Listener<string | null>): () => void {
  const capture = newKeyCapture()
  const isMac = platform === 'darwin'

  // Serves the platforms other than the Mac, where a choice can take several events: capture
  // carries the state from one to the next, and nothing is picked until dictationKeyCapture
  // answers. On a Mac a key going down picks at once, and hold is not called.
  function step(code: string, down: boolean, key = ''): void {
    const result = dictationKeyCapture(capture, code, down, platform, key)
    hold([...capture.held].map((it) => capOf(it, platform)))
    if (result) pick(result === 'invalid' ? null : result)
  }
  return recordKeys({
    onKey(event, down) {
      const { code, key } = event
      if (isMask(event, platform)) return
      if (!isMac) step(code, down, key)
      else if (down) pick(key === 'Fn' ? 'fn' : hotkeyOfCode(code, platform))
    },
    onHelperKey(name, down) {
      const code = HELPER_KEY_CODES[name]
      if (isMac) {
        if (down && (ALL_HOTKEYS as readonly string[]).includes(name)) pick(name)
      } else if (code) step(code, down)
    },
    cancel,
  })
}

/** Only the Windows key can be held and yet not dictate. */
const capOf = (code: string, platform: string): string =>
  HOTKEY_CAP[hotkeyOfCode(code, platform) as Hotkey] ?? 'Win'

function recordCombination(platform: string, { hold, pick, cancel }: Listener<string[]>): () => void {
  const held = new Set<string>()
  // The keys that are still down after a refusal belong to the next try, but letting them go chooses nothing.
  let isSpent = false

  function take(step: ComboStep, down: boolean): void {
    if (!step) return
    // A release picks only while isSpent is false. Say a key pressed with ⌘ down gives a pick that
    // is refused: isSpent turns true, the shown keys are cleared, and letting go of ⌘ chooses
    // nothing. Pressing another key before that starts a new try with ⌘ still in it.
    if ('pick' in step && (down || !isSpent)) {
      isSpent = true
      hold([])
      pick(step.pick)
    } else if (!isSpent || down) {
      isSpent = false
      hold([...held])
    }
    if (held.size === 0) isSpent = false
  }
  return recordKeys({
    onKey(event, down) {
      take(comboStep(held, event, down, platform), down)
    },
    onHelperKey(name, down) {
      // The helper tells fn by name and not as a key event, so it enters the held set by hand,
      // where it can combine with the keys of the page.
      if (name !== 'fn') return
      if (down) held.add('fn')
      take(down ? { show: [...held] } : letGo(held, 'fn'), down)
    },
    cancel,
  })
}

/** Takes every key of the window, and those that the helper tells, until it is stopped. */
function recordKeys({ onKey, onHelperKey, cancel }: KeySources): () => void {
  const keyDown = (event: KeyboardEvent) => {
    event.preventDefault()
    event.stopPropagation()
    // Escape cancels whatever else is held, so it can't be part of a choice. Repeats are dropped,
    // so a key that stays down counts once.
    if (event.key === 'Escape') cancel()
    else if (!event.repeat) onKey(event, true)
  }
  const keyUp = (event: KeyboardEvent) => onKey(event, false)

  // Losing the focus cancels, because keys let go in another window would not be heard here. The
  // two page events stop directly, as React runs no cleanup when the page itself goes.
  const ends = [
    ravvel.shortcuts.onKey(({ name, down }) => onHelperKey(name, down)),
    ravvel.shortcuts.onCancelled(cancel),
    on('keydown', keyDown),
    on('keyup', keyUp),
    on('blur', cancel),
    on('beforeunload', stop),
    on('pagehide', stop),
  ]
  ravvel.shortcuts.recording(true)

  let isStopped = false
  function stop(): void {
    // Finish, the effect's cleanup and the end of the page can all come here; the guard sends one
    // recording(false) for the one recording(true).
    if (isStopped) return
    isStopped = true
    for (const end of ends) end()
    ravvel.shortcuts.recording(false)
  }
  return stop
}

function on<Name extends keyof WindowEventMap>(name: Name, listener: (event: WindowEventMap[Name]) => void) {
  // Keys come here before anything else hears them. An element's blur would come here, too.
  const capture = name.startsWith('key')
  window.addEventListener(name, listener, capture)
  // The capture flag has to be the same as when adding, or the browser finds no such listener and
  // keeps it.
  return () => window.removeEventListener(name, listener, capture)
}
