/*
 * Shows the keys for dictation and the other shortcuts, and lets the person record new ones,
 * restore the defaults or choose a mouse button. One recorder serves all the rows: it holds the id
 * of the row being recorded, the keys got so far and the last problem, and each row compares its
 * own id with these. What is recorded is saved through the `save` that the recorder is given, and
 * the rows then draw the new settings. The mouse button goes round the recorder and is saved
 * directly.
 */
import './shortcuts-page.css'
import type { MouseButton } from '@ravvel/contract/helper'
import { hotkeyKeycaps } from '../../../shared/hotkey-texts'
import { t } from '../../../shared/i18n'
import type { PublicSettings } from '../../../shared/records/settings'
import {
  defaultHotkeyForPlatform,
  defaultShortcutsForPlatform,
  formatKeycaps,
  hotkeyTypesCharacters,
  SHORTCUT_NAMES,
} from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { Segmented } from '../../kit/choice'
import { Button, KeyCap } from '../../kit/controls'
import { KeycapHint } from '../../kit/keyboard-hint'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { usesFnKey } from '../../kit/shortcut-keys'
import { type ShortcutRecorder, useShortcutRecorder } from '../../kit/shortcut-recorder'
import {
  isDictationRow,
  osOf,
  SHORTCUT_ROW_IDS,
  type ShortcutRowId,
  shortcutRowTexts,
} from '../../kit/shortcut-rules'
import { type LiveSettings, useSettings } from '../../kit/use-settings'

/** The dictation key, the four shortcuts and the mouse button. */
export function ShortcutsPage() {
  const { value: settings, save } = useSettings()
  // The hook runs before the settings are known and is handed null until then; the early return
  // has to stay below it.
  const recorder = useShortcutRecorder(settings, save)
  if (!settings) return null
  const { hotkey, shortcuts } = settings
  const { platform } = ravvel
  const isMac = platform === 'darwin'
  const { rec } = recorder
  // `|| undefined` drops `data-capturing` altogether when nothing is recorded, where false would
  // be written out as "false" and still match a selector for the attribute. The preset without Fn
  // is offered on a Mac whose dictation key isn't Fn while some shortcut still uses it.
  return (
    <>
      <div data-test="shortcut-list" data-capturing={rec !== null || undefined}>
        <SettingGroup>
          {SHORTCUT_ROW_IDS.map((id) => (
            <ShortcutRow key={id} id={id} settings={settings} recorder={recorder} />
          ))}
        </SettingGroup>
        {hotkeyTypesCharacters(hotkey) && (
          <p className="settings-note" data-test="shortcut-solo-note">
            {t(isMac ? 'settings.shortcuts.soloNote.mac' : 'settings.shortcuts.soloNote.pc')}
          </p>
        )}
      </div>
      <MouseButtonRow button={settings.mouseButton ?? 'off'} save={save} />
      <div className="shortcut-presets">
        {isMac && hotkey !== 'fn' && usesFnKey(shortcuts) && (
          <Button test="shortcut-no-fn" onClick={recorder.applyNoFnPreset}>
            {t('settings.shortcuts.noFnPreset')}
          </Button>
        )}
        <Button
          disabled={isDefault(settings, platform)}
          test="shortcut-defaults"
          onClick={recorder.restoreDefaults}
        >
          {t('settings.shortcuts.restoreDefaults')}
        </Button>
      </div>
    </>
  )
}

/**
 * Decides whether restoring has anything to do. The mouse button isn't compared, so a changed one
 * alone leaves the restore button disabled.
 */
function isDefault({ hotkey, shortcuts }: PublicSettings, platform: string): boolean {
  const usual = defaultShortcutsForPlatform(platform)
  // Key lists are compared as they are written on this platform, so two lists that read the same
  // count as the same.
  const written = (keys: string[]) => formatKeycaps(keys, platform).join(' ')
  return (
    hotkey === defaultHotkeyForPlatform(platform) &&
    SHORTCUT_NAMES.every((name) => written(shortcuts[name]) === written(usual[name]))
  )
}

interface RowProps {
  id: ShortcutRowId
  settings: PublicSettings
  recorder: ShortcutRecorder
}

function ShortcutRow({ id, settings, recorder }: RowProps) {
  // The recorder is shared, so `rec`, `got` and `problem` may belong to another row; they are
  // shown here just when the id matches.
  const { rec, got, problem, toggle } = recorder
  const { name, does, verb } = shortcutRowTexts(id)
  const isLive = rec === id
  const isHotkey = isDictationRow(id)
  const { platform } = ravvel
  // The dictation rows have no entry among `shortcuts`: their keys come from `hotkey`. The check
  // also narrows `id`, so that the other branch may index `shortcuts` with it.
  const keys = isHotkey
    ? hotkeyKeycaps(settings.hotkey, platform)
    : formatKeycaps(settings.shortcuts[id], platform)
  // Hidden while this row records, as the note speaks of the keys that are about to be replaced.
  const moved = isLive ? null : movedNote(id, settings)
  return (
    <div className="shortcut-entry" data-live={isLive || undefined}>
      <SettingRow title={name} sub={does} test={`shortcut-${id}`}>
        <span className="shortcut-keys">
          {isLive ? (
            <Recording id={id} got={got} />
          ) : (
            <>
              <span className="shortcut-verb">{verb}</span>
              <KeycapHint
                keys={keys}
                hotkey={isHotkey ? settings.hotkey : undefined}
                twice={id === 'handsfree'}
              />
            </>
          )}
        </span>
        <Button
          small
          aria-label={`${isLive ? t('common.cancel') : t('settings.shortcuts.change')}: ${name}`}
          test={`shortcut-change-${id}`}
          onClick={() => toggle(id)}
        >
          {isLive ? t('common.cancel') : t('settings.shortcuts.change')}
        </Button>
      </SettingRow>
      {problem?.id === id && (
        <p role="alert" className="settings-problem" data-test="shortcut-problem">
          {problem.text}
        </p>
      )}
      {moved && (
        <p className="settings-note" data-test={`shortcut-moved-${id}`}>
          {moved}
        </p>
      )}
    </div>
  )
}

/** The keys that are down, or what to press. */
function Recording({ id, got }: { id: ShortcutRowId; got: string[] }) {
  // Stands until the first key is down. Dictation rows have a prompt for each system, the others
  // share one.
  const prompt = isDictationRow(id)
    ? t(`settings.shortcuts.rec.${osOf(ravvel.platform)}`)
    : t('settings.shortcuts.rec.keys')
  return (
    <span className="shortcut-rec" role="status" data-test="shortcut-rec">
      {got.length ? got.map((key) => <KeyCap key={key}>{key}</KeyCap>) : prompt}
    </span>
  )
}

/** Says why a shortcut has another letter than the one that was recorded. */
function movedNote(id: ShortcutRowId, { shortcuts, shortcutMoves }: PublicSettings): string | null {
  // Dictation rows can't have been moved, and past this line `id` is a valid key of both
  // `shortcutMoves` and `shortcuts`.
  if (isDictationRow(id)) return null
  const move = shortcutMoves?.[id]
  // A move is worth telling while its keys are still the ones in use. If it gave Ctrl, Alt, K and
  // the shortcut is now Ctrl, Alt, J, the joined texts differ and the old note is dropped.
  if (!move || move.keys.join(' ') !== shortcuts[id].join(' ')) return null
  // `dead` is a marker and not a character, so an accent is printed in its place.
  return t('settings.shortcuts.altGrMoved', {
    letter: move.letter,
    char: move.char === 'dead' ? '´' : move.char,
    keys: formatKeycaps(move.keys, ravvel.platform).join(' + '),
  })
}

/**
 * The order of the entries is the order of the choices on the screen, since the row is built from
 * the object's keys. They are functions so that the texts are looked up on drawing.
 */
const BUTTONS: Record<MouseButton, () => string> = {
  off: () => t('common.off'),
  middle: () => t('settings.shortcuts.mouseButton.middle'),
  back: () => t('settings.shortcuts.mouseButton.back'),
  forward: () => t('settings.shortcuts.mouseButton.forward'),
}

/**
 * `off` is drawn as a bare label, for it has no button to show in a hint. A rejected save is
 * swallowed, so it doesn't surface as an unhandled rejection.
 */
function MouseButtonRow({ button, save }: { button: MouseButton } & Pick<LiveSettings, 'save'>) {
  const title = t('settings.shortcuts.mouseButton.title')
  return (
    <SettingGroup>
      <SettingRow title={title} sub={t('settings.shortcuts.mouseButton.sub')} test="set-mouse-button">
        <Segmented
          label={title}
          value={button}
          choices={(Object.keys(BUTTONS) as MouseButton[]).map((value) => ({
            value,
            label: BUTTONS[value](),
            test: `mouse-button-${value}`,
          }))}
          wrap={(value, label) =>
            value === 'off' ? (
              label
            ) : (
              <KeycapHint hoverOnly mouse={value}>
                {label}
              </KeycapHint>
            )
          }
          onPick={(mouseButton) => void save({ mouseButton }).catch(() => {})}
        />
      </SettingRow>
    </SettingGroup>
  )
}
