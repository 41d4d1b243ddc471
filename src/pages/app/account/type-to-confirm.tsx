import { isTyped } from '@ravvel/contract/confirm'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { DialogNote } from './dialog-note'
import { useWorkspaceAction } from './use-workspace-action'

interface Props<Extra> {
  title: string
  /** What will happen. */
  sentence: string
  field: string
  /** What has to be typed: any one of these, in upper or lower case. */
  expected: readonly string[]
  button: string
  /** What the button says meanwhile. */
  busyButton?: string
  /** The words on the button that leaves everything as it is. */
  cancel?: string
  /** Something else has to be done first: the sentence says what. */
  blocked?: boolean
  act: (typed: string) => Promise<Result<Extra>>
  failure?: string
  onClose: () => void
  onDone: (answer: { ok: true } & Extra) => void
  /** How the test ids of the field and the button begin. */
  test?: string
  dialogTest?: string
}

/** What can't be taken back is typed out first. */
export function TypeToConfirmDialog<Extra>(props: Props<Extra>) {
  const { title, sentence, field, expected, button, busyButton = button, cancel, blocked = false } = props
  const { act, failure, onClose, onDone, test = 'ws-confirm', dialogTest = test } = props
  const [typed, setTyped] = useState('')
  const { busy, error, clearError, run } = useWorkspaceAction(act, onDone, failure)
  const ready = !blocked && expected.some((it) => isTyped(typed, it))
  const submit = () => {
    if (ready && !busy) run(typed.trim())
  }
  return (
    <Dialog
      title={title}
      test={dialogTest}
      onClose={onClose}
      onSubmit={submit}
      cancel={cancel ?? t('common.cancel')}
      footer={
        <Button look="danger" test={`${test}-go`} disabled={!ready} busy={busy} onClick={submit}>
          {busy ? busyButton : button}
        </Button>
      }
    >
      <p data-test={blocked ? `${test}-blocked` : undefined}>{sentence}</p>
      <Field
        label={field}
        value={typed}
        onChange={(text) => {
          setTyped(text)
          clearError()
        }}
        test={`${test}-field`}
      />
      <DialogNote error={error} />
    </Dialog>
  )
}
