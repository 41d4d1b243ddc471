/*
 * Offers the mobile application's download link in three ways that don't depend on one another.
 * Sending goes through the bridge, and a success is reported to the parent, which hands the
 * address back as sentTo and so turns the button into a banner. Progress and errors stay in the
 * dialog's own state and are gone when it unmounts.
 */
import './mobile.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { Icon } from '../../kit/icons'
import { useFading } from '../../kit/use-fading'
import { DOWNLOAD_LINK, DOWNLOAD_LINK_SHORT } from './mobile-companion'
import { qrPath } from './qr-path'

interface Props {
  /**
   * Used for the button's label alone; sending doesn't pass it on.
   */
  email: string | null
  /**
   * Held by the parent, so it can outlast the dialog; null or empty shows the first button instead
   * of the banner.
   */
  sentTo: string | null
  onSent: (address: string) => void
  onClose: () => void
}

/** The way to the mobile application: a code to scan, the link by mail, or the link itself. */
export function GetMobileDialog({ email, sentTo, onSent, onClose }: Props) {
  const [sending, setSending] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [copied, showCopied] = useFading(COPIED_MS)

  async function send() {
    if (sending) return
    setSending(true)
    setError(null)
    // A rejected call becomes null and takes the same path as a refused one. Without the catch,
    // sending would stay true and both buttons would remain disabled.
    const answer = await ravvel.account.sendDownloadLink('mobile').catch(() => null)
    setSending(false)
    // The address comes from the answer, as it may differ from the email shown. An empty error
    // text also gives way to the general message.
    if (answer?.ok) onSent(answer.emailedTo)
    else setError(answer?.error || t('home.mobile.modal.sendFailed'))
  }

  return (
    <Dialog
      title={t('home.mobile.title')}
      width={420}
      test="get-mobile-modal"
      cross="get-mobile-close"
      onClose={onClose}
    >
      <div className="get-mobile">
        <p>{t('home.mobile.subtitle')}</p>
        <QrCode />
        <small>{t('home.mobile.modal.qrCaption')}</small>
        {sentTo ? (
          <div className="get-mobile-sent" role="status" data-test="get-mobile-sent-banner">
            <Icon name="check" />
            <span className="get-mobile-text">{t('home.mobile.modal.linkSentTo', { email: sentTo })}</span>
            <Button small disabled={sending} test="get-mobile-resend-btn" onClick={send}>
              {sending ? t('home.mobile.modal.sending') : t('home.mobile.modal.resend')}
            </Button>
          </div>
        ) : (
          <Button look="primary" icon="mail" disabled={sending} test="get-mobile-email-btn" onClick={send}>
            {sending
              ? t('home.mobile.modal.sendingLink')
              : email
                ? t('home.mobile.modal.emailLinkTo', { email })
                : t('home.mobile.modal.emailMeLink')}
          </Button>
        )}
        {error && (
          <p className="get-mobile-error" role="alert" data-test="get-mobile-error">
            {error}
          </p>
        )}
        <div className="get-mobile-link" data-test="get-mobile-link-row">
          <span className="get-mobile-text" data-link>
            {DOWNLOAD_LINK_SHORT}
          </span>
          <Button
            small
            icon={copied ? 'check' : 'copy'}
            test="get-mobile-copy-btn"
            onClick={() => ravvel.history.copy(DOWNLOAD_LINK).then(showCopied, () => {})}
          >
            {copied ? t('common.copied') : t('common.copy')}
          </Button>
        </div>
      </div>
    </Dialog>
  )
}

/**
 * GetMobileDialog reads this when it renders, after the module has run, so standing below it is
 * fine; at module level above, it couldn't be read yet.
 */
const COPIED_MS = 1800
function QrCode() {
  // The initialiser function computes the path once per mount, not on every render.
  const [code] = useState(() => qrPath(DOWNLOAD_LINK))
  // Without a code, the mail button and the written link still work.
  if (!code) return null
  // The view box uses the code's own units, so it scales without new paths. Both colours are
  // fixed, which keeps the code dark on white in any theme.
  return (
    <svg
      className="get-mobile-qr"
      viewBox={`0 0 ${code.total} ${code.total}`}
      role="img"
      aria-label={t('home.mobile.modal.qrAria')}
      data-test="get-mobile-qr"
      shapeRendering="crispEdges"
    >
      <rect width={code.total} height={code.total} rx="1.6" fill="#fff" />
      <path d={code.path} fill="#0a0a0a" />
    </svg>
  )
}
