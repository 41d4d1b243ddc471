import type { EnhancedLine, EnhanceTemplateId } from '@ravvel/contract/notes'
import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n'
import type { EnhanceEvent } from '../../../../shared/records/notes'
import { ravvel } from '../../../kit/bridge'
import { useLive } from '../../../kit/live'
import type { OpenNote } from '../open-note'

/** Which of the two the page shows: what the person wrote, or what was made of the meeting. */
export type NoteViewMode = 'raw' | 'enhanced'

export interface WriteUp {
  mode: NoteViewMode
  setMode: (mode: NoteViewMode) => void
  /** How a new one comes along, while it does. */
  stream: EnhanceEvent | null
  /** Why the last one failed. */
  error: string | null
  /** Those that stream in, or the stored ones. */
  lines: EnhancedLine[]
  template: EnhanceTemplateId
  /** Writes the meeting up once more. Absent for somebody else's note. */
  enhance?: (template: EnhanceTemplateId) => void
}

/** The write-up of the open note, and the next one while it is being made. */
export function useWriteUp({ note, mine, say, attempt }: OpenNote): WriteUp {
  const { id, enhancedLines, template = 'auto' } = note
  const [mode, setMode] = useState<NoteViewMode>('enhanced')
  const { value: event, take } = useLive<EnhanceEvent | null>(() => ravvel.notes.writeUp(id), {
    pushes: (tell) => ravvel.notes.onEnhanceEvent((it) => it.id === id && tell(it)),
  })
  // The last event's lines stand until the note brings them, so that no older ones show between.
  useEffect(() => {
    if (event?.done && event.error === null) take(null)
  }, [enhancedLines])
  const stream = event && !event.done ? event : null
  return {
    mode,
    setMode,
    stream,
    error: event?.error ?? null,
    lines: event?.lines ?? enhancedLines ?? [],
    template: stream?.template ?? template,
    ...(mine && {
      enhance(wanted) {
        setMode('enhanced')
        say(null)
        attempt(ravvel.notes.enhance(id, wanted), t('notes.enhance.error.failed'))
      },
    }),
  }
}
