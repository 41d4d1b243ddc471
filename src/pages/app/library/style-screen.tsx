/*
 * Draws the style page, where a person picks a tone, options and instructions for each kind of
 * text and sees a sample change with them. The view from useLibrary goes through useStyleChoices,
 * which lays choices not yet confirmed over the stored ones. The result shapes the sample in
 * applyStylePreview, and useStyleTryIt then has it rewritten by the person's instructions. Changes
 * to tone, options and formatting all go through `act`, which sends them, shows them at once and
 * reloads the library afterwards.
 */
import './style.css'
import { defaultTone } from '@ravvel/contract/applications'
import { Tone } from '@ravvel/contract/styles'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { type MessageKey, t } from '../../../shared/i18n'
import type {
  LibraryAnswer,
  LibraryView,
  StyleFormatting,
  StyleKind,
  StyleOptions,
  StyleTone,
} from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { Icon, type IconName } from '../../kit/icons'
import type { App } from '../app'
import { Frame } from '../frame'
import { LibraryError, LibraryUnavailable } from './list-controls'
import { StyleInstructionsEditor, useStyleInstructions, useStyleTryIt } from './style-instructions'
import { applyStylePreview, type EffectiveOptions, PRESETS } from './style-preview'
import { useLibrary } from './use-library'

/**
 * The order of the keys is the order of the tabs.
 */
const KINDS: Record<StyleKind, IconName> = {
  messaging: 'speech',
  email: 'mail',
  docs: 'notes',
  code: 'terminal',
  other: 'globe',
}

/**
 * `picked` holds the person's own options, which lie over the tone's preset. Picking another tone
 * empties it, so the new tone starts from its plain preset.
 */
interface Choice {
  tone: StyleTone
  picked: StyleOptions
}

export function StyleScreen({ app }: { app: App }) {
  const { view, reload } = useLibrary()
  const [kind, setKind] = useState<StyleKind>('messaging')
  const [formatting, setFormatting] = useState(false)
  const { choice, choose, error, dismiss, format, act } = useStyleChoices(view, kind, reload)
  const instructions = useStyleInstructions(app.account.personId)
  // The preset comes first so that picked options win: casual with punctuation picked as 'full'
  // keeps capitals 'off' and emoji 'asSpoken', but ends its sentences.
  const options = { ...PRESETS[choice.tone], ...choice.picked }
  // The options are applied before the instructions. Any change here gives useStyleTryIt another
  // sample, and with it another request when there are instructions and no stored result.
  const sample = applyStylePreview(t(`library.style.preview.${kind}.${choice.tone}`), {
    kind,
    tone: choice.tone,
    options,
    formatting: format,
  })
  const preview = useStyleTryIt(kind, choice.tone, sample, instructions)
  const label = t(`library.style.kind.${kind}`)
  const title = t('library.style.title')

  useEffect(() => {
    // Lets code outside React switch the tab. Object.hasOwn accepts only the kinds themselves and
    // not inherited names such as "toString", for which there would be no icon or text.
    window.__ravvelLib = ({ style }) => {
      if (style && Object.hasOwn(KINDS, style)) setKind(style as StyleKind)
    }
    return () => {
      window.__ravvelLib = undefined
    }
  }, [])

  return (
    <Frame {...app.frame} active="style" heading={title}>
      <div className="library" data-test={`style-page-${kind}`}>
        {error && <LibraryError text={error} onDismiss={dismiss} />}
        {!view.available ? (
          <LibraryUnavailable feature={title} />
        ) : (
          <>
            <p className="style-how" data-test="styles-how">
              {t('library.style.how')}
            </p>
            <KindTabs kind={kind} onPick={setKind} />
            <section className="style-card">
              <header data-test="style-used-in">
                <Icon name={KINDS[kind]} />
                <span>{t(`library.style.apps.${kind}`)}</span>
                <small>
                  {preview.updating
                    ? t('library.style.preview.updating')
                    : t('library.style.preview.heading')}
                </small>
              </header>
              <p data-test="style-preview" data-updating={preview.updating || undefined}>
                {preview.text}
              </p>
            </section>
            <StyleInstructionsEditor kind={kind} label={label} from={instructions} />
            <Choices
              label={t('library.style.tone.heading')}
              test="tone"
              value={choice.tone}
              values={Tone.options.map((tone) => ({
                id: tone,
                label: t(`library.style.tone.${tone}`),
                title: t(`library.style.tone.${tone}Desc`),
              }))}
              onPick={(tone) => tone !== choice.tone && choose({ tone, picked: {} })}
            />
            <button
              type="button"
              className="style-row style-formatting"
              data-test="style-formatting-open"
              onClick={() => setFormatting(true)}
            >
              <span>{t('library.style.formatting.heading')}</span>
              <small>{summary(options)}</small>
              <Icon name="chevronRight" />
            </button>
          </>
        )}
      </div>
      {formatting && (
        <FormattingDialog
          kind={label}
          options={options}
          format={format}
          onOption={(option) => choose({ tone: choice.tone, picked: { ...choice.picked, ...option } })}
          onFormat={(change) =>
            act(ravvel.library.setStyleFormatting({ ...format, ...change }), {
              format: { ...format, ...change },
            })
          }
          onClose={() => setFormatting(false)}
        />
      )}
    </Frame>
  )
}

/**
 * A choice carries its kind, so it counts only on the tab it was made on. The formatting has none,
 * since it applies to every kind.
 */
interface Pending {
  choice?: { kind: StyleKind } & Choice
  format?: StyleFormatting
}

/** What was chosen last counts at once: the next choice builds on it, before it has come back from the store. */
function useStyleChoices(view: LibraryView, kind: StyleKind, reload: () => void) {
  const [error, setError] = useState<string | null>(null)
  const [pending, setPending] = useState<Pending>({})
  // How many changes are still under way. A ref lets the effect and each unfinished call read the
  // present count, and changing it draws nothing.
  const running = useRef(0)
  const seen = useRef(view)
  useEffect(() => {
    // A view that arrives while a change is running may be older than that change, and dropping
    // the pending choice then would make the buttons jump back. With two changes under way and one
    // answered, the count is 1 and the choice stays.
    if (seen.current !== view && running.current === 0) setPending({})
    seen.current = view
  }, [view])

  // Takes a request that has already been started, together with what to show until it is
  // confirmed. New pending parts are merged in, so a formatting change leaves a pending tone in
  // place.
  async function act(change: Promise<LibraryAnswer>, chosen: Pending) {
    setError(null)
    setPending((it) => ({ ...it, ...chosen }))
    running.current++
    const failure = t('library.style.error.update')
    // A rejected call becomes an ordinary failed answer, so the count below always goes down
    // again.
    const answer = await change.catch(() => ({ ok: false, message: failure }) as const)
    // This has to come before the reload, whose new view can clear the pending choice only at a
    // count of 0.
    running.current--
    if (!answer.ok) {
      setError(answer.message || failure)
      // Back to what is stored: after a failure all pending parts go, and the reload below runs as
      // well.
      setPending({})
    }
    reload()
  }

  const stored = view.styles.find((style) => style.kind === kind)
  // A kind that was never stored has no entry in the view and falls back to its default tone with
  // nothing picked.
  const choice: Choice =
    pending.choice?.kind === kind
      ? pending.choice
      : { tone: stored?.tone ?? defaultTone(kind), picked: stored?.picked ?? {} }
  return {
    choice,
    // The request and the pending choice get the same kind, so a later switch of tabs doesn't move
    // the choice to another one.
    choose: ({ tone, picked }: Choice) =>
      act(ravvel.library.setStyle(kind, tone, picked), { choice: { kind, tone, picked } }),
    format: pending.format ?? view.styleFormatting,
    act,
    error,
    dismiss: () => setError(null),
  }
}

function KindTabs({ kind, onPick }: { kind: StyleKind; onPick: (kind: StyleKind) => void }) {
  return (
    <div
      className="library-tabs"
      role="tablist"
      aria-label={t('library.style.tabsAria')}
      data-test="style-tabs"
    >
      {(Object.keys(KINDS) as StyleKind[]).map((it) => (
        <button
          key={it}
          type="button"
          role="tab"
          aria-selected={it === kind}
          data-test={`style-${it}`}
          onClick={() => onPick(it)}
        >
          <Icon name={KINDS[it]} size={14} />
          {t(`library.style.kind.${it}`)}
        </button>
      ))}
    </div>
  )
}

/**
 * The type parameter ties the ids together: `onPick` can only hand back one of the ids that
 * `values` may hold.
 */
interface ChoicesProps<Id extends string> {
  label: string
  test: string
  value: Id
  values: { id: Id; label: string; title?: string }[]
  onPick: (id: Id) => void
}

/** A row with a few buttons of which one is pressed. */
function Choices<Id extends string>({ label, test, value, values, onPick }: ChoicesProps<Id>) {
  // A click on the button that is already pressed is passed on too; the tone row filters that out
  // itself, because choosing the tone anew would empty the picked options.
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would be drawn as a box of its own
    <div className="style-row" role="group" aria-label={label} data-test={test}>
      <span>{label}</span>
      <div className="style-choices">
        {values.map(({ id, label: name, title }) => (
          <button
            key={id}
            type="button"
            title={title}
            aria-pressed={id === value}
            data-test={`${test}-${id}`}
            onClick={() => onPick(id)}
          >
            {name}
          </button>
        ))}
      </div>
    </div>
  )
}

/**
 * One line for the button that opens the dialog. The formal preset, for example, gives the texts
 * for capitals on, full punctuation and no emoji, with dots between them.
 */
const summary = ({ capitals, punctuation, emoji }: EffectiveOptions): string =>
  [
    t(`library.style.formatting.sum.${capitals === 'on' ? 'capsOn' : 'capsOff'}`),
    t(`library.style.formatting.sum.${punctuation === 'full' ? 'punctFull' : 'punctLight'}`),
    t(`library.style.formatting.sum.${emoji === 'asSpoken' ? 'emojiKept' : 'emojiOff'}`),
  ].join(' · ')

/**
 * The mapped type asks for a text for each value of each option, so a new value doesn't compile
 * until it is listed here. The dialog shows rows and buttons in this order.
 */
const OPTIONS: { [K in keyof EffectiveOptions]: Record<EffectiveOptions[K], MessageKey> } = {
  capitals: { on: 'common.on', off: 'common.off' },
  punctuation: {
    full: 'library.style.option.punctuationFull',
    light: 'library.style.option.punctuationLight',
  },
  emoji: { asSpoken: 'library.style.option.emojiAsSpoken', leftOut: 'library.style.option.emojiLeftOut' },
}

/**
 * `kind` is the translated name for the heading here, not the StyleKind.
 */
interface FormattingProps {
  kind: string
  options: EffectiveOptions
  format: StyleFormatting
  onOption: (option: StyleOptions) => void
  onFormat: (change: Partial<StyleFormatting>) => void
  onClose: () => void
}

/**
 * Keeps no state of its own: each press goes straight to the callbacks and is sent at once. That
 * is why submitting and the button at the bottom only close the dialog.
 */
function FormattingDialog({ kind, options, format, onOption, onFormat, onClose }: FormattingProps) {
  // Called as a plain function, not used as a component. A component defined in here would be a
  // new one at every render, and React would build its rows afresh.
  const section = (title: string, test: string, rows: ReactNode) => (
    <section className="style-options" data-test={test}>
      <h3>{title}</h3>
      {rows}
    </section>
  )
  return (
    <Dialog
      title={t('library.style.formatting.heading')}
      test="style-formatting"
      onClose={onClose}
      onSubmit={onClose}
      footer={
        <Button look="primary" test="style-formatting-done" onClick={onClose}>
          {t('library.style.formatting.done')}
        </Button>
      }
    >
      {section(
        t('library.style.formatting.inKind', { kind }),
        'style-options',
        (Object.keys(OPTIONS) as (keyof EffectiveOptions)[]).map((option) => (
          <Choices
            key={option}
            label={t(`library.style.option.${option}`)}
            test={`opt-${option}`}
            value={options[option] as string}
            values={Object.entries(OPTIONS[option]).map(([id, text]) => ({ id, label: t(text) }))}
            onPick={(value) => onOption({ [option]: value })}
          />
        )),
      )}
      {section(
        t('library.style.formatting.everyApp'),
        'style-global-formatting',
        <>
          <Choices
            label={t('library.style.global.finalPeriod')}
            test="opt-finalPeriod"
            value={format.finalPeriod ? 'kept' : 'off'}
            values={[
              { id: 'kept', label: t('library.style.global.finalPeriodKept') },
              { id: 'off', label: t('library.style.global.finalPeriodOff') },
            ]}
            onPick={(value) => onFormat({ finalPeriod: value === 'kept' })}
          />
          <Choices
            label={t('library.style.global.spokenLists')}
            test="opt-lists"
            value={format.lists}
            values={[
              { id: 'bullets', label: t('library.style.global.listsBullets') },
              { id: 'numbers', label: t('library.style.global.listsNumbers') },
            ]}
            onPick={(lists) => onFormat({ lists })}
          />
        </>,
      )}
    </Dialog>
  )
}
