/*
 * Leads through the macOS permissions in setup, one settings pane at a time. The permissions that
 * come in and the pane last opened give one state (ask, confirm, reopen or ok), and that state
 * picks the title, text, buttons and picture. Once accessibility is granted, the step checks
 * whether the hotkey works and then either moves on to the key test or asks for a relaunch.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { PrivacySettingsPane } from '../../kit/privacy-settings-pane'
import { lacksHelper, SkipButton, useMovingOn } from './microphone-step'
import { type StepProps, StepView } from './step-view'
import { STEP } from './steps'

/** macOS: the switches that let the key be heard everywhere, and the words be typed there. */
export function AccessStep({ go, permissions }: StepProps) {
  const isStore = ravvel.appStore
  const hasKey = permissions.value?.inputMonitoring === 'granted'
  // The store build shows two panes in turn, input monitoring until it is granted and then
  // accessibility; other builds show accessibility alone.
  const pane = isStore && !hasKey ? 'inputMonitoring' : 'accessibility'
  // Keeps which pane was opened, not just that one was. When input monitoring is granted, the pane
  // changes, `asked` no longer equals it, and the state falls from "confirm" back to "ask" for the
  // second pane.
  const [asked, setAsked] = useState<typeof pane | null>(null)
  const [mustReopen, setMustReopen] = useState(false)
  const isOn = permissions.value?.accessibility === 'granted'
  // Reopen comes first, since accessibility is still granted then and "ok" would otherwise hide
  // it.
  const state = mustReopen ? 'reopen' : isOn ? 'ok' : asked === pane ? 'confirm' : 'ask'

  useMovingOn(state === 'ok', async (isHere) => {
    // The system may hold the key back until the application starts anew.
    const status = await ravvel.app.status().catch(() => null)
    // The person may have left the step while the status was being read; going on would then pull
    // them away from where they are.
    if (!isHere()) return
    // Only a hotkey reported as failed holds the person here; a status that can't be read lets
    // them go on.
    if (status?.hotkey === 'failed') setMustReopen(true)
    else go(STEP.keyTest)
  })

  function open() {
    setAsked(pane)
    ravvel.permissions.request('accessibility').catch(() => {})
  }

  const words = isStore ? STORE_WORDS[pane] : WORDS
  // Has an entry for each state, so that it can be indexed by state; "ok" moves on by itself and
  // needs no button.
  const buttons = {
    ask: (
      <Button autoFocus look="primary" test="next" onClick={open}>
        {t('setup.openSystemSettings')}
      </Button>
    ),
    confirm: (
      <Button autoFocus test="open-access-again" onClick={open}>
        {t('setup.access.openSettingsAgain')}
      </Button>
    ),
    reopen: (
      <Button autoFocus look="primary" test="next" onClick={() => ravvel.app.relaunch()}>
        {t('setup.access.reopen')}
      </Button>
    ),
    ok: null,
  }
  // With the key already heard in the store build, accessibility can be put off. This button then
  // takes the place of the skip button, and both lead to the key test.
  const canPaste = isStore && hasKey && (state === 'ask' || state === 'confirm')
  return (
    <StepView
      view={`2-${state}-${pane}`}
      isDone={state === 'ok'}
      title={
        state === 'ask'
          ? t(words.title)
          : t(state === 'ok' && isStore ? 'setup.access.title.okStore' : `setup.access.title.${state}`)
      }
      actions={
        state !== 'ok' && (
          <>
            {buttons[state]}
            {canPaste ? (
              <Button look="quiet" test="paste-not-now" onClick={() => go(STEP.keyTest)}>
                {t('setup.access.pasteNotNow')}
              </Button>
            ) : (
              (state === 'confirm' || lacksHelper(permissions)) && (
                <SkipButton onClick={() => go(STEP.keyTest)} />
              )
            )}
          </>
        )
      }
      picture={
        <>
          <p>{t('setup.mic.preview')}</p>
          <PrivacySettingsPane state={state === 'reopen' ? 'ok' : state} pane={pane} />
        </>
      }
    >
      <p>
        {state === 'ask'
          ? t(words.body)
          : state === 'ok'
            ? t('setup.continuing')
            : t(`setup.access.body.${state}`)}
      </p>
    </StepView>
  )
}

/**
 * Used in the state "ask" alone; the other states build their text keys from the state's name. `as
 * const` keeps the keys literal, so that t can check them.
 */
const WORDS = { title: 'setup.access.title.ask', body: 'setup.access.body.ask' } as const
const STORE_WORDS = {
  inputMonitoring: {
    title: 'setup.access.title.askInputMonitoring',
    body: 'setup.access.body.askInputMonitoring',
  },
  accessibility: { title: 'setup.access.title.askPaste', body: 'setup.access.body.askPaste' },
} as const
