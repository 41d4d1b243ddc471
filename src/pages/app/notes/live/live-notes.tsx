import { t } from '../../../../shared/i18n'
import { Button } from '../../../kit/controls'
import { ProblemBanner } from '../note/problem'
import type { OpenNote } from '../open-note'
import { useRecording } from './recording-state'

/** What hinders the recording. */
export const LaneProblem = ({ open }: { open: OpenNote }) => (
  <ProblemBanner text={useRecording(open.note.id, (it) => it.lane)} />
)

/** Goes on with the notes from anywhere on their page. */
export const WriteOn = () => (
  <Button
    small
    look="quiet"
    className="button write-on"
    test="panel-type-hint"
    onClick={() => document.querySelector<HTMLElement>('.note-typed [contenteditable]')?.focus()}
  >
    {t('notes.editor.placeholder')}
  </Button>
)
