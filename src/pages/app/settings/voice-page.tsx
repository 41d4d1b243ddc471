/*
 * Lets the person choose the reading voice and places the card for downloads below it. The list
 * and the current choice are read as one live value; a choice made here or reported by a settings
 * change only replaces `current` in it, so the list isn't loaded again.
 */
import { useEffect, useEffectEvent } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { useLive } from '../../kit/live'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { VoiceLibrary } from '../listen/voice-library'
import { ListenDownloadsCard } from './listen-downloads'

/** The voice that Listen reads with, and what it keeps for listening offline. */
export function VoicePage() {
  return (
    <>
      <Voices />
      <ListenDownloadsCard />
    </>
  )
}

function Voices() {
  const { value, error, again, take } = useLive(async () => {
    const answer = await ravvel.listen.voices()
    // An empty list is turned into an error, so it leads to the same retry row as a failed read.
    if (!answer?.voices.length) throw new Error('There are no voices')
    return answer
  })
  const mark = useEffectEvent((current: string | null) => {
    // Skips a null voice and one that is already current, such as the echo of a choice made here.
    if (value && current && current !== value.current) take({ ...value, current })
  })
  // Another window, or another computer, may choose one, too.
  useEffect(() => ravvel.settings.onChanged(({ voice }) => mark(voice)), [])

  if (value)
    return (
      <VoiceLibrary
        voices={value.voices}
        defaults={value.defaults}
        selectedId={value.current}
        onSelect={({ id }) => {
          // The choice shows before it is stored; if storing fails, the read that follows brings
          // back the stored one.
          take({ ...value, current: id })
          ravvel.listen.setVoice(id).catch(again)
        }}
      />
    )
  // With neither a value nor an error yet, nothing is drawn.
  return (
    error && (
      <SettingGroup test="voice-empty">
        <SettingRow title={t('settings.voice.loadFailedTitle')} sub={t('settings.voice.loadFailedSub')}>
          <Button small test="voice-retry" onClick={again}>
            {t('common.retry')}
          </Button>
        </SettingRow>
      </SettingGroup>
    )
  )
}
