import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { WorkspaceOp } from '../../../shared/records/workspace'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { DialogNote } from './dialog-note'
import type { Act } from './use-workspace'
import { useWorkspaceAction } from './use-workspace-action'

interface Props {
  title: string
  /** What will happen. */
  sentence: string
  field: string
  expected: string
  button: string
  operation: (typed: string) => WorkspaceOp
  act: Act
  onClose: () => void
  onDone: () => void
}

const same = (a: string, b: string) => a.trim().toLowerCase() === b.trim().toLowerCase()

/** What can't be taken back is typed out first. */
export function TypeToConfirmDialog(props: Props) {
  const { title, sentence, field, expected, button, operation, act, onClose, onDone } = props
  const [typed, setTyped] = useState('')
  const { busy, error, clearError, run } = useWorkspaceAction(act, onDone)
  const ready = same(typed, expected)
  const submit = () => {
    if (ready && !busy) run(operation(typed.trim()))
  }
  return (
    <Dialog
      title={title}
      test="ws-confirm"
      onClose={onClose}
      onSubmit={submit}
      cancel={t('common.cancel')}
      footer={
        <Button look="danger" test="ws-confirm-go" disabled={!ready} busy={busy} onClick={submit}>
          {button}
        </Button>
      }
    >
      <p>{sentence}</p>
      <Field
        label={field}
        value={typed}
        onChange={(text) => {
          setTyped(text)
          clearError()
        }}
        test="ws-confirm-field"
      />
      <DialogNote error={error} />
    </Dialog>
  )
}
