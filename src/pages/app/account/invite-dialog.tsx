/*
 * Asks for a list of email addresses and sends invitations to a workspace. The typed text lives in
 * a draft, is parsed anew on each render, and enables sending only when it parses and the person
 * may invite. Sending goes through useWorkspaceAction, which supplies the busy state and the
 * error; an answer drops the draft and goes to onSent with the addresses.
 */
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { addressesIn } from './addresses'
import { DialogNote } from './dialog-note'
import { useWorkspaceAction } from './use-workspace-action'

interface Props<Extra> {
  workspace: string
  /** Set when it is the last step of making the workspace, which can be skipped. */
  step?: string
  /** Whether the person may invite here. */
  allowed: boolean
  send: (emails: string[]) => Promise<Result<Extra>>
  failure?: string
  onSent: (emails: string[], answer: { ok: true } & Extra) => void
  onClose: () => void
}

export function InviteDialog<Extra>(props: Props<Extra>) {
  const { workspace, step, allowed, send, failure, onSent, onClose } = props
  const draft = useDraft(`invite to ${workspace}`, '')
  const emails = addressesIn(draft.value)
  const { busy, error, clearError, run } = useWorkspaceAction(
    send,
    (answer) => {
      // emails was parsed before this, so dropping the draft doesn't empty the list that is passed
      // on.
      draft.drop()
      onSent(emails ?? [], answer)
    },
    failure,
  )
  const ready = allowed && emails !== null

  const submit = () => {
    // Submitting the dialog leads here as well as the button does, so the conditions that hold the
    // button back are checked again.
    if (ready && !busy) run(emails)
  }

  return (
    <Dialog
      title={t('workspace.invite.title', { name: workspace })}
      step={step}
      test="ws-invite-dialog"
      draft={draft}
      onClose={onClose}
      onSubmit={submit}
      footer={
        <>
          <Button
            test="ws-skip"
            disabled={busy}
            onClick={() => {
              draft.drop()
              onClose()
            }}
          >
            {t(step ? 'shell.switcher.skip' : 'common.cancel')}
          </Button>
          <Button look="primary" test="ws-send" disabled={!ready} busy={busy} onClick={submit}>
            {t(busy ? 'workspace.invite.sending' : 'workspace.invite.send')}
          </Button>
        </>
      }
    >
      <Field
        multiline
        label={t('workspace.invite.emailsLabel')}
        placeholder={t('workspace.invite.emailsPlaceholder')}
        value={draft.value}
        disabled={!allowed || busy}
        onChange={(typed) => {
          // An error stands in place of the help line, so typing clears it to bring the help back.
          draft.write(typed)
          clearError()
        }}
        test="ws-emails"
      />
      <DialogNote error={error}>{allowed ? help(emails, step) : t('workspace.invite.notAllowed')}</DialogNote>
    </Dialog>
  )
}

function help(emails: string[] | null, step: string | undefined): string {
  if (emails) return t('workspace.invite.help.default')
  return t(step ? 'workspace.invite.help.newWorkspace' : 'workspace.invite.help.empty')
}
