/*
 * Draws the key and microphone test: half a keyboard, a line of state, level bars and, when
 * needed, a microphone picker. It keeps no test state of its own: state, probe and whether the
 * menu is open come in as props, and clicks go out through onMenu and onPick. The key facts pick
 * the keyboard half and its legends, while state and probe together decide how the key looks and
 * whether the bars move.
 */
import './key-and-mic-test.css'
import { useRef } from 'react'
import { getLocale, t, tParts } from '../../../../shared/i18n'
import type { Microphone } from '../../../../shared/records/settings'
import type { KeyTest } from '../../../../shared/records/setup'
import { KeyCap } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { KeyboardKeys } from '../../../kit/keyboard'
import { useKeyboard } from '../../../kit/keyboard-hint'
import { drawnRow, type Keyboard, legendsOf } from '../../../kit/keyboard-layout'
import { Menu, MenuItem } from '../../../kit/menu'
import type { KeyTestState } from '../key-step'
import { isTwoKeys, type KeyFacts, keyCapsOf } from '../key-texts'
import { microphoneName } from '../microphone-name'
import { Pieces } from '../pieces'
import { keyboardPart } from './keyboard-part'

const BARS = 28

interface Props {
  state: KeyTestState
  probe: KeyTest
  facts: KeyFacts
  isCapturing: boolean
  microphones: Microphone[]
  /** Null: the system's own choice. */
  chosen: string | null
  showsPicker: boolean
  isMenuOpen: boolean
  onMenu: (open: boolean) => void
  onPick: (uid: string | null) => void
}

/** The part of the keyboard that has the key, and what the microphone hears. */
export function KeyAndMicTest(props: Props) {
  const { state, probe, facts, isCapturing, showsPicker, isMenuOpen } = props
  const isHeld = probe.keyDown || probe.toggledOn
  // 'listening' is proof enough that the key arrives; in 'ok' and 'quiet' the key is drawn down
  // only while it is held or toggled on.
  const works = state === 'listening' || ((state === 'ok' || state === 'quiet') && isHeld)
  const isCued = (state === 'idle' || state === 'nokey') && !works
  // The first line begins with J only for the right half, and data-half below relies on that.
  const { lines, lit } = keyboardPart(facts, isCapturing, getLocale() === 'ja')
  const legends = legendsOf(drawnKeyboard(facts, useKeyboard()))
  // Unlike works, this leaves out 'quiet', so the bars lie flat there even while the key is held.
  const isLive = state === 'listening' || (state === 'ok' && isHeld)
  return (
    <div className="hear">
      <div className="hear-keyboard" data-half={lines[0]!.startsWith('J') ? 'right' : 'left'}>
        <KeyboardKeys
          rows={lines.map((line) => drawnRow(line, legends))}
          lit={lit}
          look={works ? 'down' : isCued ? 'cue' : 'lit'}
        />
      </div>
      <div className="hear-state" data-test="hear-state">
        {works && state !== 'ok' && (
          <span data-test="key-detected">
            <Icon name="check" size={13} />
            {t(isTwoKeys(facts) ? 'setup.key.detectedKeys' : 'setup.key.detected')}
          </span>
        )}
        {isCapturing || state === 'ok' || state === 'quiet' ? null : state === 'listening' ? (
          t('setup.test.title.listening')
        ) : (
          <Pieces>
            {tParts('setup.test.title.hold', {
              key: keyCapsOf(facts).map((cap) => <KeyCap key={cap}>{cap}</KeyCap>),
            })}
          </Pieces>
        )}
      </div>
      <div className="hear-bars" data-test="hear-bars" data-live={isLive || undefined}>
        {Array.from({ length: BARS }, (_, place) => {
          // Takes the last 28 levels. With 30 of them, place 0 reads index 2; with 10, place 0
          // reads index -18, which is undefined and counts as 0, so a short list fills the bars at
          // the end of the row.
          const level = isLive ? (probe.levels[probe.levels.length - BARS + place] ?? 0) : 0
          // A level of 0.25 gives 29 pixels; a level of 0 keeps a stub of 4.
          return <i key={place} style={{ height: Math.max(4, Math.round(4 + level * 100)) }} />
        })}
      </div>
      {(state === 'quiet' || isMenuOpen || showsPicker) && <MicrophonePicker {...props} />}
    </div>
  )
}

/** Keys are named as on the person's keyboard, though its half is always drawn the same. */
const drawnKeyboard = ({ platform, isForeign, hotkey }: KeyFacts, own: Keyboard): Keyboard => ({
  ...own,
  kind: platform !== 'darwin' || (isForeign && hotkey !== 'fn') ? 'pc' : 'macbook',
  linux: platform === 'linux' || undefined,
})

function MicrophonePicker({ state, microphones, chosen, isMenuOpen, onMenu, onPick }: Props) {
  const trigger = useRef<HTMLButtonElement>(null)
  // The system's own choice has the uid null, so it is checked when chosen is null. If chosen
  // names a microphone that is no longer listed, no item is checked, while the trigger shows the
  // name that microphoneName falls back to.
  const item = (uid: string | null, name: string) => (
    <MenuItem
      key={uid}
      checked={uid === chosen}
      onClick={() => {
        // The menu is closed first, whichever item is picked, even the one already checked.
        onMenu(false)
        onPick(uid)
      }}
    >
      {name}
    </MenuItem>
  )
  return (
    <div className="hear-picker" data-quiet={state === 'quiet' || undefined}>
      <p>{t('setup.test.mic.noSound')}</p>
      <button
        ref={trigger}
        type="button"
        data-test="mic-name"
        aria-haspopup="menu"
        aria-expanded={isMenuOpen}
        onClick={() => onMenu(!isMenuOpen)}
      >
        <Icon name="mic" />
        <span className="label">{microphoneName(microphones, chosen)}</span>
        <Icon name="chevronDown" />
      </button>
      {isMenuOpen && (
        <Menu trigger={trigger} label={t('setup.test.chooseMic')} modal onClose={() => onMenu(false)}>
          {item(null, t('setup.test.mic.systemDefault'))}
          {microphones.map(({ uid, name }) => item(uid, name))}
        </Menu>
      )}
    </div>
  )
}
