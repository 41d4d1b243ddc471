/*
 * Shows the keyboard shortcuts on Home and lets each be recorded where it stands. ShortcutsCard
 * works out the key caps for each row, and ShortcutRow shows either those caps or, while it is
 * being recorded, the keys held so far. The recording state lives in the `recorder` that the
 * caller passes in, and the rows share it. Clicks only call its methods; nothing is stored here.
 */
import './shortcuts-card.css'
import { hotkeyKeycaps } from '../../../shared/hotkey-texts'
import { t } from '../../../shared/i18n'
import type { PublicSettings } from '../../../shared/records/settings'
import { formatKeycaps } from '../../../shared/shortcuts'
import { KeyCap } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { KeycapHint } from '../../kit/keyboard-hint'
import type { ShortcutRecorder } from '../../kit/shortcut-recorder'
import { isDictationRow, SHORTCUT_ROW_IDS, type ShortcutRowId } from '../../kit/shortcut-rules'

/**
 * Only two fields of the settings are needed, so the caller can pass any object that has them.
 */
interface Props {
  settings: Pick<PublicSettings, 'hotkey' | 'shortcuts'>
  recorder: ShortcutRecorder
  onCustomize: () => void
  platform: string
}

/** All the keys at a glance; each row can be recorded in place. */
export function ShortcutsCard({ settings: { hotkey, shortcuts }, recorder, onCustomize, platform }: Props) {
  const isMac = platform === 'darwin'
  // The dictation key comes from `hotkey` and not from `shortcuts`, which is why keysOf treats two
  // rows apart.
  const dictate = hotkeyKeycaps(hotkey, platform)
  const keysOf = (row: ShortcutRowId): string[] => {
    // Hands-free is the dictation key pressed twice, so its caps are doubled: one cap Fn becomes
    // Fn, Fn. The other rows are looked up in `shortcuts`.
    if (row === 'dictate') return dictate
    return row === 'handsfree' ? [...dictate, ...dictate] : formatKeycaps(shortcuts[row], platform)
  }
  // Looks at the shortcuts alone. The tip below needs all three conditions: a Mac, a dictation key
  // other than fn, and some shortcut that still uses fn. Its button applies the recorder's preset.
  const usesFn = Object.values(shortcuts).some((keys) => keys.includes('fn'))
  return (
    <section
      className="home-card home-shortcuts"
      data-test="home-shortcuts"
      data-recording={recorder.rec !== null || undefined}
    >
      <header className="home-card-head">
        <h2>{t('home.shortcuts.title')}</h2>
        <button
          type="button"
          className="home-link"
          data-test="home-shortcuts-customize"
          onClick={onCustomize}
        >
          {t('home.shortcuts.customize')}
          <Icon name="chevronRight" size={14} />
        </button>
      </header>
      {SHORTCUT_ROW_IDS.map((row) => (
        <ShortcutRow key={row} {...{ row, recorder, platform }} keys={keysOf(row)} hotkey={hotkey} />
      ))}
      {isMac && hotkey !== 'fn' && usesFn && (
        <p className="home-nofn" data-test="home-shortcuts-nofn-tip">
          {t('home.shortcuts.noFnQuestion')}
          <button
            type="button"
            className="home-link"
            data-test="home-shortcuts-nofn-btn"
            onClick={recorder.applyNoFnPreset}
          >
            {t('home.shortcuts.switchFromFn')}
          </button>
        </p>
      )}
    </section>
  )
}

/**
 * `keys` are caps ready for display, while `hotkey` is the raw setting.
 */
interface RowProps {
  row: ShortcutRowId
  keys: string[]
  hotkey: string
  recorder: ShortcutRecorder
  platform: string
}

function ShortcutRow({ row, keys, hotkey, recorder, platform }: RowProps) {
  // `rec` names a single row, so at most one row is being recorded at a time. `problem` carries
  // the id of its row, so the message appears under the row it is about.
  const { rec, problem, toggle } = recorder
  const label = t(`home.shortcuts.${row}`)
  // The same click starts and cancels, as toggle gets the row in both cases; the title tells which
  // of the two it will do. KeycapHint gets the raw hotkey only on dictation rows, and `twice` only
  // for hands-free. The problem text stands outside the button, so it isn't read as part of the
  // button's name.
  return (
    <>
      <button
        type="button"
        className="home-shortcut"
        data-test={`home-shortcut-${row}`}
        aria-pressed={rec === row}
        title={rec === row ? t('home.shortcuts.cancelHint') : t('home.shortcuts.editHint', { label })}
        onClick={() => toggle(row)}
      >
        <span>{label}</span>
        {rec === row ? (
          <Recording row={row} got={recorder.got} platform={platform} />
        ) : (
          <>
            <KeycapHint
              hoverOnly
              keys={keys}
              hotkey={isDictationRow(row) ? hotkey : undefined}
              twice={row === 'handsfree'}
            />
            <Icon name="pencil" size={14} />
          </>
        )}
      </button>
      {problem?.id === row && (
        <p className="home-shortcut-problem" role="alert" data-test="home-shortcut-problem">
          {problem.text}
        </p>
      )}
    </>
  )
}

/**
 * A platform that isn't listed, such as darwin, gets the Mac text. The entries are functions so
 * that t runs when the prompt is shown, in the language of that moment.
 */
const PROMPTS: Record<string, () => string> = {
  win32: () => t('home.shortcuts.promptWindows'),
  linux: () => t('home.shortcuts.promptLinux'),
}

/** What is held down, or which keys there are to press. */
function Recording({ row, got, platform }: { row: ShortcutRowId; got: string[]; platform: string }) {
  // Dictation rows have prompts that differ by platform; the other rows share one.
  const prompt = isDictationRow(row)
    ? (PROMPTS[platform]?.() ?? t('home.shortcuts.promptMac'))
    : t('home.shortcuts.promptKeys')
  // Once a key is held, its cap takes the place of the prompt. Caps serve as React keys here, so
  // this relies on no cap being held twice. aria-live makes a screen reader read out the changes.
  return (
    <span className="home-recording" data-test="home-shortcut-rec" aria-live="polite">
      {got.length > 0 ? formatKeycaps(got, platform).map((cap) => <KeyCap key={cap}>{cap}</KeyCap>) : prompt}
    </span>
  )
}
