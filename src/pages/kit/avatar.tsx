/*
 * Shows a picture over initials, which stay in place while it loads and when it fails. The address
 * comes from `photo`, a base under which several sizes and formats are stored, or else from
 * `photoUrl`, used as it is. The outcome of loading is kept together with its address, and the
 * rendering derives its state from the two. The initials follow the shape: one character for a
 * rounded picture, up to two words for a circle.
 */
import './avatar.css'
import { useState } from 'react'
import { localeTag } from '../../shared/i18n'
import type { Photo } from '../../shared/records/account'
import { Spinner } from './controls'

export type AvatarShape = 'circle' | 'rounded'

interface Props extends Partial<Photo> {
  size: number
  name: string | null
  email?: string | null
  shape?: AvatarShape
  busy?: boolean
}

/** A person (circle) or a workspace (rounded): the photo once it has loaded, the initials until then. */
export function Avatar({ size, name, email, shape = 'circle', photo, photoUrl, busy = false }: Props) {
  const address = photo ?? photoUrl ?? null
  const [seen, setSeen] = useState<{ address: string | null; state: 'shown' | 'failed' } | null>(null)
  // An outcome for an earlier address doesn't count, so a new picture begins as 'loading' without
  // an effect to reset the state.
  const state = seen?.address === address ? seen.state : 'loading'
  const letters = initials(name, email, shape)

  return (
    <span
      className="avatar"
      data-photo={!address || state === 'failed' ? 'none' : state}
      aria-hidden="true"
      style={{
        width: size,
        height: size,
        borderRadius: shape === 'circle' ? '50%' : size * 0.22,
        fontSize: Math.max(8, size * (Array.from(letters).length > 1 ? 0.38 : 0.46)),
      }}
    >
      {letters}
      {address && state !== 'failed' && (
        <picture key={address}>
          {photo && <source type="image/avif" srcSet={addresses(photo, size, 'avif')} />}
          {photo && <source type="image/webp" srcSet={addresses(photo, size, 'webp')} />}
          <img
            src={photo ? `${photo}/${storedSize(size)}.jpg` : address}
            srcSet={photo ? addresses(photo, size, 'jpg') : undefined}
            alt=""
            draggable={false}
            onLoad={() => setSeen({ address, state: 'shown' })}
            onError={() => setSeen({ address, state: 'failed' })}
          />
        </picture>
      )}
      {busy && (
        <span className="avatar-busy">
          <Spinner size={Math.max(12, size * 0.3)} />
        </span>
      )}
    </span>
  )
}

/**
 * Must stay ascending, because `storedSize` takes the first that is large enough.
 */
const STORED_SIZES = [64, 128, 256, 512]

/**
 * Rounds up to avoid enlarging: 40 takes 64, and 600 falls back to 512.
 */
const storedSize = (size: number) => STORED_SIZES.find((it) => it >= size) ?? 512

/** One address, or one for each density of screen where the stored sizes differ. */
function addresses(base: string, size: number, type: string): string {
  // Size 40 gives 64 for normal and 128 for dense screens. Size 30 needs 64 for both, so a single
  // address without densities is enough.
  const [once, twice] = [storedSize(size), storedSize(size * 2)]
  const single = `${base}/${once}.${type}`
  return once === twice ? single : `${single} 1x, ${base}/${twice}.${type} 2x`
}

/**
 * For a circle, symbols before each word are stripped and words left empty are dropped. 'north
 * star team' gives N and T, the first and last word. The email is used only if no word remains,
 * and '?' if that is missing too.
 */
export function initials(name: string | null, email: string | null | undefined, shape: AvatarShape): string {
  if (shape === 'rounded') return firstCharacter(name?.trim()) || '?'
  const words = (name ?? '')
    .trim()
    .split(/\s+/)
    .map((word) => word.replace(/^[^\p{L}\p{N}]+/u, ''))
    .filter(Boolean)
  const chosen = words.length > 1 ? [words[0], words.at(-1)] : [words[0] ?? email]
  return chosen.map(firstCharacter).join('') || '?'
}

function firstCharacter(text: string | null | undefined): string {
  // Splits by what a reader sees as one character, so a joined emoji stays whole. Empty text has
  // no segment and gives an empty string.
  const [first] = new Intl.Segmenter(localeTag()).segment(text ?? '')
  return first?.segment.toLocaleUpperCase(localeTag()) ?? ''
}
