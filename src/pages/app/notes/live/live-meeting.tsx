import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { MarkdownEditor } from '../editor/markdown-editor'
import { NoteFrame } from '../note-frame'
import type { OpenNote } from '../open-note'

/** A meeting while it is recorded, or paused. */
export function LiveMeeting({ open }: { open: OpenNote }) {
  const { text, attempt } = open
  return (
    <NoteFrame open={open} full canvas={false}>
      <MarkdownEditor value={text.value} onChange={text.change} onBlur={text.save} testId="note-editor" />
      <Button test="live-stop" onClick={() => attempt(ravvel.notes.stop(), t('notes.error.stopRecording'))}>
        {t('notes.live.stopAndWriteUp')}
      </Button>
    </NoteFrame>
  )
}
