/*
 * Renders the steps that Home suggests: dictating, listening and meeting notes. HomeStepButton
 * shows a step as one row and HomeStepCard as a card. Both draw on the same ICONS, TEXTS and
 * leadTo, so a step reads and leads the same in either form. Dictating has no entry in TEXTS, as
 * its card holds a text field and is built on its own. Nothing is stored here: navigation goes
 * through `go`, and the field's text belongs to the caller.
 */
import './steps.css'
import type { ComponentProps, ReactNode } from 'react'
import { t, tParts } from '../../../shared/i18n'
import { Button, KeyCap } from '../../kit/controls'
import { Icon, type IconName } from '../../kit/icons'
import type { HomeGo } from './home-page'

type Step = 'dictate' | 'listen' | 'meeting'

interface Keys {
  /** The caps of the dictation key, and of the shortcut that reads aloud. */
  hotkeyKeys: string[]
  listenKeys: string[]
}

const ICONS: Record<Step, IconName> = { dictate: 'mic', listen: 'headphones', meeting: 'notes' }

/**
 * The place serves as the key because the same cap can occur twice in a shortcut. That is fine
 * here, as the caps hold no state of their own.
 */
const KeyCaps = ({ keys }: { keys: string[] }) => (
  <span className="home-keys">
    {keys.map((cap, place) => (
      <KeyCap key={place}>{cap}</KeyCap>
    ))}
  </span>
)

/**
 * Functions, so that the texts follow the language of each render. Both are called with the listen
 * keys; `meeting` just ignores them. The casts give `detail` the same type in both, though one is
 * a sentence with key caps set into it and the other is plain text.
 */
const TEXTS = {
  listen: (keys: string[]) => ({
    title: t('home.step.listen.title'),
    detail: tParts('home.step.listen.detail', { keys: <KeyCaps key="keys" keys={keys} /> }) as ReactNode,
    action: t('home.step.listen.action'),
  }),
  meeting: () => ({
    title: t('home.step.meeting.title'),
    detail: t('home.step.meeting.detail') as ReactNode,
    action: t('home.step.meeting.action'),
  }),
}

/**
 * Returns the click handler instead of going there at once, since it is called during rendering.
 * The inner call drops the click event, so go.listen and go.notes get no arguments.
 */
const leadTo = (step: 'listen' | 'meeting', go: HomeGo) => () =>
  step === 'listen' ? go.listen() : go.notes()

/** A step in one row, where the one thing to do now stands. */
export function HomeStepButton({
  step,
  listenKeys,
  go,
}: {
  /**
   * `dictate` is left out of the type, so the lookup in TEXTS can't miss.
   */
  step: 'listen' | 'meeting'
  listenKeys: string[]
  go: HomeGo
}) {
  // The whole row is one button, and the action is only a label inside it. A real button there
  // would be nested in another, which HTML doesn't allow.
  const { title, detail, action } = TEXTS[step](listenKeys)
  return (
    <button
      type="button"
      className="home-next"
      data-test={`home-step-${step}`}
      data-kind={`step-${step}`}
      onClick={leadTo(step, go)}
    >
      <AppTile icon={ICONS[step]} />
      <span className="home-next-text">
        <strong>{title}</strong>
        <small>{detail}</small>
      </span>
      <span className="home-pill-label" data-look="primary">
        {action}
      </span>
    </button>
  )
}

export const AppTile = ({ icon }: { icon: IconName }) => (
  <span className="home-tile-icon">
    <Icon name={icon} size={18} />
  </span>
)

/**
 * `field` holds the value and the handlers of a controlled textarea. The caller must keep the text
 * and update it in onChange, or typing would have no effect.
 */
interface CardProps extends Keys {
  step: Step
  wide: boolean
  field: Pick<ComponentProps<'textarea'>, 'value' | 'onChange' | 'onFocus' | 'onBlur'>
  go: HomeGo
}

export function HomeStepCard({ step, ...props }: CardProps) {
  // This return must come first: it narrows `step` to the two that TEXTS and leadTo accept. The
  // rest of the props already have the shape that DictateCard takes.
  if (step === 'dictate') return <DictateCard {...props} />
  const { title, detail, action } = TEXTS[step](props.listenKeys)
  return (
    <section
      className="home-card home-step"
      data-test={`home-step-${step}`}
      data-wide={props.wide || undefined}
      aria-label={title}
    >
      <h2>
        <Icon name={ICONS[step]} />
        {title}
      </h2>
      <p>{detail}</p>
      <footer>
        <Button small look="primary" test="home-step-action" onClick={leadTo(step, props.go)}>
          {action}
        </Button>
      </footer>
    </section>
  )
}

/** The first dictation can land right here. */
function DictateCard({ hotkeyKeys, wide, field, go }: Omit<CardProps, 'step'>) {
  // `field` is spread last, so its value and handlers would win over anything set above it.
  // dir="auto" lets the text choose its own direction, which suits dictation in a right-to-left
  // language. The caps of the hotkey are set into the title by tParts, so their position is up to
  // the translation.
  return (
    <section className="home-card home-step" data-test="home-step-dictate" data-wide={wide || undefined}>
      <h2>
        <Icon name={ICONS.dictate} />
        <span>
          {tParts('home.step.dictate.title', { hotkey: <KeyCaps key="hotkey" keys={hotkeyKeys} /> })}
        </span>
      </h2>
      <blockquote>{t('home.step.dictate.example')}</blockquote>
      <textarea
        className="input"
        dir="auto"
        rows={3}
        spellCheck={false}
        aria-label={t('home.step.dictate.fieldAria')}
        placeholder={t('home.step.dictate.field')}
        data-test="home-step-field"
        {...field}
      />
      <footer>
        <small>{t('home.step.dictate.note')}</small>
        <button type="button" className="home-link" data-test="home-step-show" onClick={go.practice}>
          {t('home.step.dictate.show')}
          <Icon name="chevronRight" size={14} />
        </button>
      </footer>
    </section>
  )
}
