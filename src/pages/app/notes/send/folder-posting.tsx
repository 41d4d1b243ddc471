/*
 * Lets a person choose, change or stop the one place where a folder's new notes are posted. The
 * dialog lists the tools and marks the current one; choosing a tool swaps the whole dialog for a
 * TargetPicker, and closing that, or saving in it, leads back. The stored setting is read through
 * `useLive`: it is read again after the picker, whereas stopping puts the known result straight
 * into it. Refusals come as answers with `ok: false` and a message, which the picker or this
 * dialog shows.
 */
import './send.css'
import type { ConnectionProvider } from '@ravvel/contract/notes'
import { useState } from 'react'
import { t } from '../../../../shared/i18n'
import type { NoteFolder } from '../../../../shared/records/notes'
import { ravvel } from '../../../kit/bridge'
import { Button } from '../../../kit/controls'
import { Dialog } from '../../../kit/dialog'
import { Icon } from '../../../kit/icons'
import { useLive } from '../../../kit/live'
import { PROVIDERS } from './providers'
import { TargetPicker } from './target-picker'

interface Props {
  folder: Pick<NoteFolder, 'id' | 'name'>
  onClose: () => void
}

/** Where new notes of a folder are posted by themselves. */
export function FolderPostingDialog({ folder, onClose }: Props) {
  // The folder's id is the key of the live value, so another folder doesn't go on with this one's
  // answer.
  const stored = useLive(() => ravvel.notes.folderSend(folder.id), {}, folder.id)
  // Null shows the dialog; a provider shows the picker for it.
  const [picking, setPicking] = useState<ConnectionProvider | null>(null)
  const [refusal, setRefusal] = useState<string | null>(null)
  // Null stands for three cases: not loaded yet, failed to load, and no place chosen. The list of
  // tools therefore checks `stored.value?.ok` itself and stays away in the first two.
  const send = stored.value?.ok ? stored.value.send : null
  // A refusal to stop goes before a failure to load; while loading there is neither.
  const error = refusal ?? (stored.value?.ok === false ? stored.value.message : null)

  /** The tool may have been disconnected, and the folder's place in it with it. */
  function back() {
    stored.again()
    setPicking(null)
  }

  if (picking) {
    return (
      <TargetPicker
        provider={picking}
        title={t('notes.autopost.pickTitle', { provider: PROVIDERS[picking] })}
        purpose={t('notes.autopost.desc', { folder: folder.name })}
        explain={() => t('notes.autopost.goes', { folder: folder.name })}
        action={t('notes.autopost.save')}
        onSend={async ({ id, name }) => {
          // Saving replaces the folder's earlier place, even one in another tool. The answer goes
          // back to the picker in either case, and only a good one closes it, so after a refusal
          // the person can pick again.
          const answer = await ravvel.notes.setFolderSend(folder.id, { provider: picking, id, name })
          if (answer.ok) back()
          return answer
        }}
        onClose={back}
      />
    )
  }

  async function stop() {
    // Null in place of a target switches the posting off.
    const answer = await ravvel.notes.setFolderSend(folder.id, null)
    // A success also clears the refusal of an earlier try.
    setRefusal(answer.ok ? null : answer.message)
    // The outcome is known, so it is shown without reading the setting again; the stop button and
    // the check mark go with it. After a refusal the stored place stays on display.
    if (answer.ok) stored.take({ ok: true, send: null })
  }

  return (
    <Dialog
      title={t('notes.autopost.title', { folder: folder.name })}
      test="folder-autopost"
      onClose={onClose}
      footer={
        <>
          {send && (
            <Button test="folder-autopost-stop" onClick={stop}>
              {t('notes.autopost.stop')}
            </Button>
          )}
          <Button look="primary" onClick={onClose}>
            {t('common.done')}
          </Button>
        </>
      }
    >
      <p>
        {send
          ? t('notes.autopost.descOn', {
              folder: folder.name,
              target: send.targetName,
              provider: PROVIDERS[send.provider],
            })
          : t('notes.autopost.desc', { folder: folder.name })}
      </p>
      {stored.value?.ok && (
        <div className="send-list" data-test="folder-autopost-list">
          {(Object.keys(PROVIDERS) as ConnectionProvider[]).map((provider) => {
            // With no place chosen, `send?.provider` is undefined and no row is marked. At most
            // one row can be on, and pressing it opens its picker to change the place.
            const isOn = provider === send?.provider
            return (
              <button
                key={provider}
                type="button"
                className="send-row"
                aria-pressed={isOn}
                data-test={`folder-autopost-${provider}`}
                onClick={() => setPicking(provider)}
              >
                <span>{PROVIDERS[provider]}</span>
                <small>{isOn ? send?.targetName : t('notes.autopost.choose')}</small>
                {isOn && <Icon name="check" />}
                <Icon name="chevronRight" />
              </button>
            )
          })}
        </div>
      )}
      <p className="dialog-help">{t('notes.autopost.what')}</p>
      {error && (
        <p className="dialog-error" role="alert" data-test="folder-autopost-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}
