/*
 * Draws a voice's initials in a tinted circle-sized box and lays its picture over them,
 * remembering for the current address whether loading worked.
 */
import './voices.css'
import type { ListenVoice } from '@ravvel/contract/listen'
import { useState } from 'react'
import { avatarTint, voiceInitials } from './voices'

/** A voice's portrait: its initials, covered by its picture once that has come. */
export function VoiceFace({ voice, size = 32 }: { voice: ListenVoice; size?: number }) {
  const { id, name, avatarSmallUrl, avatarUrl } = voice
  // The small picture is preferred, and an address that isn't http or https is passed over. With
  // neither, the initials stay.
  const address = [avatarSmallUrl, avatarUrl].find((it) => /^https?:\/\//i.test(it ?? ''))
  const [outcome, setOutcome] = useState<{ address: string; failed: boolean } | null>(null)
  // An outcome counts just for the address it was noted for, so a failed picture doesn't hide that
  // of the next voice.
  const known = outcome?.address === address ? outcome : null
  return (
    <span
      className="voice-face"
      data-tint={avatarTint(id)}
      data-test={`voice-face-${id}`}
      style={{ width: size, height: size, fontSize: Math.max(7, Math.round(size * 0.36)) }}
      aria-hidden="true"
    >
      {voiceInitials(name)}
      {address && !known?.failed && (
        <img
          src={address}
          alt=""
          loading="lazy"
          decoding="async"
          draggable={false}
          data-loaded={known ? true : undefined}
          onLoad={() => setOutcome({ address, failed: false })}
          onError={() => setOutcome({ address, failed: true })}
        />
      )}
    </span>
  )
}
