/*
 * Draws the invitation to the mobile application in the form its state calls for: nothing, a slim
 * strip naming the address a link went to, or a full card with a drawn phone. It holds no state;
 * opening and dismissing are reported to the parent, which has to pass a new state for the card to
 * change or go.
 */
import './mobile.css'
import { t, tParts } from '../../../shared/i18n'
import { Button, IconButton } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import type { CompanionState } from './mobile-companion'

interface Props {
  state: CompanionState
  onOpen: () => void
  onDismiss: () => void
}

export function MobileCompanionCard({ state, onOpen, onDismiss }: Props) {
  if (state.kind === 'none') return null
  // Shared by both forms and placed beside the opening button, because HTML doesn't allow a button
  // inside another.
  const dismiss = (
    <IconButton icon="close" label={t('home.dismiss')} test="home-mobile-dismiss" onClick={onDismiss} />
  )
  if (state.kind === 'sent') {
    // The emphasised words go into the translated sentence as an element, so each language can
    // place them where its grammar wants them.
    const lead = <strong key="lead">{t('home.mobile.sentLead')}</strong>
    return (
      <section
        className="mobile-sent"
        aria-label={t('home.mobile.sentLead')}
        data-test="home-mobile-sent-strip"
      >
        <Icon name="check" />
        <p>{tParts('home.mobile.sentMessage', { lead }, { email: state.email })}</p>
        <Button small test="home-mobile-show-qr" onClick={onOpen}>
          {t('home.mobile.showQr')}
        </Button>
        {dismiss}
      </section>
    )
  }
  // Only the card state gets this far, since the other two have returned.
  return (
    <section className="mobile-card" aria-label={t('home.mobile.title')} data-test="home-mobile-companion">
      <button type="button" className="mobile-card-open" data-test="home-mobile-open" onClick={onOpen}>
        <PhoneArt />
        <span className="mobile-card-text">
          <strong>{t('home.mobile.title')}</strong>
          <small>{t('home.mobile.subtitle')}</small>
        </span>
        <span className="home-pill-label">{t('home.mobile.cta')}</span>
      </button>
      {dismiss}
    </section>
  )
}

/**
 * The heights double as React keys, so they must differ from each other. Each bar is centred on y
 * 19: a height of 9 runs from 14.5 to 23.5, inside the pill that spans 13 to 25.
 */
const LEVELS = [5, 9, 6]

/** A phone whose keyboard listens. */
const PhoneArt = () => (
  <svg className="phone-art" viewBox="0 0 46 46" aria-hidden="true">
    <rect x="13" y="5" width="20" height="36" rx="4.5" fill="none" stroke="currentColor" strokeWidth="1.5" />
    <rect className="phone-pill" x="16" y="13" width="14" height="12" rx="6" />
    {LEVELS.map((height, place) => (
      <rect
        key={height}
        className="phone-level"
        x={19.5 + place * 3}
        y={19 - height / 2}
        width="1.5"
        height={height}
        rx="0.75"
      />
    ))}
    <rect x="16" y="29" width="14" height="8" rx="1.5" opacity="0.25" />
    <rect x="19" y="34" width="8" height="1.5" rx="0.75" />
  </svg>
)
