/*
 * Lets the person leaf through the share cards and send the chosen one as a PNG to the clipboard,
 * a file or a social network. The `card` state drives the preview, the step line, the file name
 * and the rendering, and it changes only through pick, whether by thumbnail, arrow button or arrow
 * key. The three kinds of action all run through withPicture, which renders the PNG, hands it to
 * the bridge and puts the answer in the notice. While one of them runs, `busy` holds back the
 * others.
 */
import './share.css'
import { useEffect, useEffectEvent, useState } from 'react'
import { t } from '../../../../shared/i18n'
import type { InsightsView } from '../../../../shared/records/home'
import { ravvel } from '../../../kit/bridge'
import { Button, IconButton } from '../../../kit/controls'
import { Dialog } from '../../../kit/dialog'
import { useFading } from '../../../kit/use-fading'
import { SHARE_CARD_IDS, type ShareCardId } from './cards'
import { renderShareCardPng } from './draw'
import { InsightCard, InsightThumbArt } from './preview'

type Network = 'x' | 'linkedin'

const COPIED_MS = 2400

/** Pictures of the person's figures, to copy, to save and to post. */
export function ShareDialog({ view, onClose }: { view: InsightsView; onClose: () => void }) {
  const [card, setCard] = useState<ShareCardId>('highlights')
  const [notice, setNotice] = useState('')
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  const [busy, setBusy] = useState(false)
  // Position of the card in SHARE_CARD_IDS. The step line shows it plus one, and turn counts from
  // it.
  const index = SHARE_CARD_IDS.indexOf(card)

  // The notice and the copied mark speak of the card that was on show, so both are cleared when
  // another is picked.
  function pick(next: ShareCardId) {
    showCopied(null)
    setNotice('')
    setCard(next)
  }
  // Adding the length before the remainder keeps the index from going negative, as -1 % 6 is -1 in
  // JavaScript. With six cards, going back from 0 gives (0 - 1 + 6) % 6 = 5, and going on from 5
  // gives 0.
  const turn = (by: number) =>
    pick(SHARE_CARD_IDS[(index + by + SHARE_CARD_IDS.length) % SHARE_CARD_IDS.length]!)
  useTurning(turn)

  /** `act` answers what to say; nothing changes when it answers null. */
  const withPicture = (act: (png: string) => Promise<string | null>, failure: string) => async () => {
    // withPicture only builds a handler; the work starts when that handler is called. It uses the
    // view and card of the render it was made in.
    if (busy) return
    setBusy(true)
    // The catch stands after `then`, so it covers a failed rendering as well as a rejected bridge
    // call. Both turn into the failure text, which is why the line that clears `busy` is still
    // reached after an error.
    const said = await renderShareCardPng(view, card)
      .then(act)
      .catch(() => failure)
    if (said !== null) setNotice(said)
    setBusy(false)
  }

  // Serves two paths: an answer that isn't ok, and an error thrown on the way.
  const copyFailed = t('home.share.notice.copyFailed')
  const copy = withPicture(async (png) => {
    const { ok } = await ravvel.insights.copyImage(png)
    if (!ok) return copyFailed
    // The mark changes the button's icon and label. It is separate from the notice, which stays
    // until something replaces or clears it.
    showCopied(true)
    return t('home.share.notice.copied')
  }, copyFailed)

  const saveFailed = t('home.share.notice.saveFailed')
  const save = withPicture(async (png) => {
    // The card id goes into the name, so the words card is offered as ravvel-insights-words.png.
    const answer = await ravvel.insights.saveImage(png, `ravvel-insights-${card}.png`)
    // Uses `||` and not `??`, so an empty message also falls back to the general text.
    if (!answer.ok) return answer.message || saveFailed
    // An answer can be ok without anything having been saved. That gives null, which leaves the
    // notice as it was.
    return answer.saved ? t('home.share.notice.saved') : null
  }, saveFailed)

  // Called while rendering, once for each network, and returns the click handler. An answer that
  // isn't ok gives its own message or socialFailed; a thrown error gives shareFailed.
  const post = (network: Network) =>
    withPicture(async (png) => {
      const answer = await ravvel.insights.shareSocial(network, png)
      if (!answer.ok) return answer.message || t('home.share.notice.socialFailed')
      return postedNotice(network, answer.copied)
    }, t('home.share.notice.shareFailed'))

  return (
    <Dialog
      title={t('home.share.modal.title')}
      width={868}
      test="insights-share-modal"
      cross="share-close"
      onClose={onClose}
    >
      <div className="share">
        <p className="share-step">
          {t('home.share.modal.subtitle', {
            title: t(`home.share.card.${card}.title`),
            current: index + 1,
            total: SHARE_CARD_IDS.length,
          })}
        </p>
        <nav className="share-rail" aria-label={t('home.share.modal.railAria')} data-test="share-rail">
          {SHARE_CARD_IDS.map((id) => (
            <button
              key={id}
              type="button"
              className="share-thumb"
              data-test={`share-thumb-${id}`}
              data-on={id === card || undefined}
              aria-current={id === card || undefined}
              onClick={() => pick(id)}
            >
              <InsightThumbArt id={id} />
              {t(`home.share.card.${id}.short`)}
            </button>
          ))}
        </nav>
        <div className="share-stage">
          <IconButton
            icon="chevronLeft"
            label={t('home.share.modal.prevCard')}
            test="share-prev"
            onClick={() => turn(-1)}
          />
          <InsightCard view={view} id={card} />
          <IconButton
            icon="chevronRight"
            label={t('home.share.modal.nextCard')}
            test="share-next"
            onClick={() => turn(1)}
          />
        </div>
        <div className="share-dock">
          <Button
            look="primary"
            icon={copied ? 'check' : 'copy'}
            data-done={copied ?? undefined}
            test="share-copy"
            disabled={busy}
            onClick={copy}
          >
            {copied ? t('common.copied') : t('home.share.modal.copyImage')}
          </Button>
          <IconButton
            icon="download"
            label={t('home.share.modal.downloadPng')}
            test="share-download"
            disabled={busy}
            onClick={save}
          />
          {(['x', 'linkedin'] as const).map((network) => (
            <button
              key={network}
              type="button"
              className="icon-button"
              title={LABELS[network]()}
              aria-label={LABELS[network]()}
              data-test={`share-${network}`}
              disabled={busy}
              onClick={post(network)}
            >
              <NetworkLogo network={network} />
            </button>
          ))}
        </div>
        <p className="share-notice" role="status" data-test="share-notice">
          {notice}
        </p>
      </div>
    </Dialog>
  )
}

/**
 * Functions rather than strings, so that t runs at each render and not once when the module loads,
 * which would fix the language of that moment.
 */
const LABELS = {
  x: () => t('home.share.modal.postOnX'),
  linkedin: () => t('home.share.modal.shareOnLinkedIn'),
}

/**
 * `copied` decides what the person has to do next: with the picture on the clipboard the notice
 * names the paste shortcut for this platform, otherwise it only says that the network was opened.
 */
function postedNotice(network: Network, copied: boolean): string {
  const shortcut = ravvel.platform === 'darwin' ? '⌘V' : 'Ctrl+V'
  if (network === 'x')
    return copied ? t('home.share.notice.pasteX', { shortcut }) : t('home.share.notice.openedX')
  return copied ? t('home.share.notice.pasteLinkedIn', { shortcut }) : t('home.share.notice.openedLinkedIn')
}

/**
 * Up and left go back, down and right go on. A key that isn't listed gives undefined, and the
 * handler leaves it alone.
 */
const TURNS: Record<string, number> = { ArrowLeft: -1, ArrowUp: -1, ArrowRight: 1, ArrowDown: 1 }

/**
 * The listener sits on the window, so the arrows work wherever the focus is, for as long as the
 * dialog is mounted.
 */
function useTurning(turn: (by: number) => void): void {
  // An effect event sees the newest `turn` each time it runs. If the listener closed over `turn`
  // directly, it would go on counting from the card of the first render.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const by = TURNS[event.key]
    if (!by) return
    // Keeps the arrows from also scrolling the page or the dialog.
    event.preventDefault()
    turn(by)
  })
  // The empty list adds the listener once and removes it on unmount, with no need to attach it
  // again for each card.
  useEffect(() => {
    const listen = (event: KeyboardEvent) => onKey(event)
    window.addEventListener('keydown', listen)
    return () => window.removeEventListener('keydown', listen)
  }, [])
}

/**
 * Outlines for the 24 by 24 view box of NetworkLogo. Its evenodd rule cuts the inner outlines out
 * as holes, so the paths must be drawn with that rule.
 */
const LOGOS: Record<Network, string> = {
  x: 'M3 3h5.2l4.4 6 5.1-6h2.6l-6.5 7.7L21 21h-5.2l-4.8-6.5L5.5 21H2.9l7-8.2Zm3.6 1.8 9.9 14.4h1.2L7.8 4.8Z',
  linkedin:
    'M4.5 3h15A1.5 1.5 0 0 1 21 4.5v15a1.5 1.5 0 0 1-1.5 1.5h-15A1.5 1.5 0 0 1 3 19.5v-15A1.5 1.5 0 0 1 4.5 3Zm1.7 7v8h2.600v-8Zm1.300-3.900a1.5 1.5 0 1 0 0 3 1.5 1.5 0 0 0 0-3ZM10.7 10v8h2.600v-4.300c0-1.100.6-1.7 1.5-1.7s1.300.6 1.300 1.7V18h2.600v-4.900c0-2.200-1.200-3.300-2.900-3.300-1.200 0-2 .5-2.5 1.300V10Z',
}

const NetworkLogo = ({ network }: { network: Network }) => (
  <svg width="15" height="15" viewBox="0 0 24 24" fill="currentColor" fillRule="evenodd" aria-hidden="true">
    <path d={LOGOS[network]} />
  </svg>
)
