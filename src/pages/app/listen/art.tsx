/*
 * Draws the picture that stands for a listening item and the badge that tells how far its download
 * has come. ListenArt derives an address from its props, shows a sign while the picture loads, and
 * swaps it for the image once the browser reports success. A failed load leaves the sign in place.
 * DownloadBadge keeps no state: it turns the download record it is given into a check, a pause
 * sign or a progress ring.
 */
import './art.css'
import type { ListenKind } from '@ravvel/contract/listen'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { extractWebHost } from '../../../shared/listen/links'
import type { ListenDownloadState } from '../../../shared/records/listen'
import { Icon, type IconName } from '../../kit/icons'

export const LISTEN_KIND_ICONS: Readonly<Record<ListenKind, IconName>> = {
  article: 'globe',
  pdf: 'file',
  document: 'file',
  text: 'textSelect',
  note: 'notes',
  book: 'book',
}

interface ArtProps {
  kind: ListenKind
  /** For stored books and files, which have a picture of their own. */
  bookId?: string | null
  sourceUrl?: string | null
  host?: string | null
  size?: number
}

/** A book's cover, a document's first page or a website's icon; until it has come, and without one, a sign for it. */
export function ListenArt({ kind, bookId, sourceUrl, host, size = 36 }: ArtProps) {
  // A stored picture goes before a website's icon, so a bookId rules the site out. The source
  // address is tried before the bare host.
  const site = kind === 'article' && !bookId ? (extractWebHost(sourceUrl) ?? extractWebHost(host)) : null
  const address = pictureAddress(bookId, site)
  // The address is kept with the result, so a result for an earlier picture no longer matches
  // after the props change. The state then falls back to 'loading' without an effect to reset it.
  const [outcome, setOutcome] = useState<{ address: string; state: 'ok' | 'fail' } | null>(null)
  const state = !address ? 'fail' : outcome?.address === address ? outcome.state : 'loading'
  // The image that calls these handlers is rendered just when there is an address, which is why
  // the assertion holds.
  const ends = (state: 'ok' | 'fail') => () => setOutcome({ address: address!, state })
  // The first letter or digit of the host, so example.org gives E. A host with neither gives an
  // empty string, and the icon of the kind is drawn instead.
  const initial = state === 'fail' && site ? (/[a-z0-9]/.exec(site)?.[0].toUpperCase() ?? '') : ''
  return (
    <span
      className="listen-art"
      data-kind={bookId ? (kind === 'book' ? 'cover' : 'page') : site ? 'site' : 'icon'}
      data-state={state}
      data-crop={kind === 'book' ? 'top-third' : 'center'}
      style={{ width: size, height: size, fontSize: Math.max(10, Math.round(size * 0.42)) }}
      aria-hidden="true"
    >
      {state !== 'ok' && (initial || <Icon name={LISTEN_KIND_ICONS[kind]} size={Math.round(size * 0.46)} />)}
      {address && state !== 'fail' && (
        <img
          src={address}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          onLoad={ends('ok')}
          onError={ends('fail')}
        />
      )}
    </span>
  )
}

function pictureAddress(bookId: string | null | undefined, site: string | null): string | null {
  if (bookId) return `ravvel-listen://thumb/${bookId}`
  return site && `ravvel-listen://favicon?host=${encodeURIComponent(site)}`
}

/** Why a download stands still. */
export const pauseReason = ({ reason }: Extract<ListenDownloadState, { state: 'paused' }>): string =>
  t(reason === 'limit' ? 'listen.download.limit' : 'listen.download.paused')

const RING = 5.5
/**
 * The ring's circumference, about 34.6. At 25 percent the dash is about 8.6 long, and the gap of a
 * full circumference keeps a second dash from showing.
 */
const AROUND = 2 * Math.PI * RING

export function DownloadBadge({ download }: { download: ListenDownloadState | null | undefined }) {
  if (!download) return null
  if (download.state === 'downloaded') {
    const title = t(download.device ? 'listen.download.device' : 'listen.download.downloaded')
    return (
      <span
        className="download-badge"
        role="img"
        aria-label={title}
        title={title}
        data-test="listen-downloaded"
      >
        <Icon name="check" size={13} />
      </span>
    )
  }
  if (download.state === 'paused') {
    const title = pauseReason(download)
    return (
      <span
        className="download-badge"
        role="img"
        aria-label={title}
        title={title}
        data-test="listen-download-paused"
      >
        <Icon name="pause" size={13} />
      </span>
    )
  }
  // The returns above have ruled out the other states, so the record has a percent here.
  const { percent } = download
  const title = t('listen.download.downloading', { percent })
  return (
    <span
      className="download-badge"
      role="progressbar"
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-label={title}
      title={title}
      data-test="listen-downloading"
    >
      <svg width={14} height={14} viewBox="0 0 14 14" aria-hidden="true">
        <circle cx={7} cy={7} r={RING} />
        <circle
          cx={7}
          cy={7}
          r={RING}
          transform="rotate(-90 7 7)"
          // A download that has only begun shows, too.
          strokeDasharray={`${(AROUND * Math.max(4, percent)) / 100} ${AROUND}`}
        />
      </svg>
    </span>
  )
}
