import './add-dialog.css'
import { LISTEN_MAX_FILE_MB } from '@ravvel/contract/listen-books'
import { type DragEvent, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { extractWebHost, looksLikeLink } from '../../../shared/listen/links'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { Icon } from '../../kit/icons'
import { useFading } from '../../kit/use-fading'
import { ListenArt } from './art'

interface Props {
  onClose: () => void
  onAdded: () => void
  /** Something wasn't added, and the dialog is gone by now. */
  onLeft: (error: string) => void
  /** Where the person's mails go to be read aloud. */
  inbox: string | null
}

const FILE_TYPES =
  '.epub,.mobi,.azw3,.azw,.kf8,.pdf,.docx,.odt,.rtf,.txt,.md,.markdown,.html,.htm,.jpg,.jpeg,.png,.webp,.heic,application/epub+zip,application/pdf,image/*'
const PREVIEW_AFTER_MS = 300
const COPIED_MS = 1600

/** One field takes a link or the text itself; files are dropped or chosen. */
export function ListenAddDialog({ onClose, onAdded, onLeft, inbox }: Props) {
  const draft = useDraft('add to Listen', '')
  const text = draft.value
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const host = useLinkHost(text)
  const isBlank = text.trim() === ''

  const isOpen = useRef(true)
  // An answer may come right after the dialog has gone, before its other effects have ended.
  useLayoutEffect(
    () => () => {
      isOpen.current = false
    },
    [],
  )

  async function add(answer: () => Promise<Result<{ id: string }>>, failure: string) {
    if (busy) return
    setBusy(true)
    setError(null)
    const added = await answer().catch(() => ({ ok: false, message: failure }) as const)
    setBusy(false)
    const problem = added.ok ? !added.id && t('listen.add.error.generic') : added.message
    if (!isOpen.current) return problem && onLeft(problem)
    if (problem) setError(problem)
    else onAdded()
  }
  async function sendText() {
    const answer = await ravvel.listen.addLinkOrText(text)
    // Whoever has typed something else since still needs that.
    if (answer.ok && answer.id && draft.value === text) draft.drop()
    return answer
  }
  const addText = () => {
    if (!isBlank) add(sendText, t('listen.add.error.connection'))
  }

  return (
    <Dialog
      title={t('listen.add.title')}
      test="listen-add-dialog"
      cancel={t('common.cancel')}
      draft={draft}
      onClose={onClose}
      onSubmit={addText}
      footer={
        <Button look="primary" test="listen-add-go" disabled={isBlank && !busy} busy={busy} onClick={addText}>
          {t(busy ? 'listen.add.adding' : 'listen.add.submit')}
        </Button>
      }
    >
      <Field
        label={t('listen.add.fieldLabel')}
        placeholder={t('listen.add.placeholder')}
        value={text}
        onChange={(typed) => {
          setError(null)
          draft.write(typed)
        }}
        multiline
        autoFocus
        test="listen-add-field"
      />
      {host && (
        <p className="listen-preview" data-test="listen-link-preview">
          <ListenArt kind="article" host={host} size={28} />
          <strong>{host}</strong>
          <small>{t('listen.add.webArticle')}</small>
        </p>
      )}
      <FileDrop busy={busy} onFile={(file) => add(() => addFile(file), t('listen.add.error.fileRead'))} />
      <p className="dialog-help" data-test="listen-formats">
        {t('listen.add.formats')}
      </p>
      {inbox && <InboxAddress address={inbox} />}
      {error && (
        <p className="dialog-error" role="alert" data-test="listen-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}

/** One that is too large is refused before it is read: it would be in the memory several times. */
export async function addFile(file: File): Promise<Result<{ id: string }>> {
  if (file.size > LISTEN_MAX_FILE_MB * 1024 * 1024)
    return { ok: false, message: t('listen.add.error.tooLarge', { mb: String(LISTEN_MAX_FILE_MB) }) }
  return ravvel.listen.addFile(file.name, new Uint8Array(await file.arrayBuffer()))
}

/** The website of a link. It shows once the typing pauses, and goes with the link. */
function useLinkHost(text: string): string | null {
  const host = looksLikeLink(text) ? extractWebHost(text) : null
  const [shown, setShown] = useState(host)
  useEffect(() => {
    // React takes a state that is set at every letter for an endless loop, and loses the fiftieth.
    if (host === shown) return
    if (!host) return setShown(null)
    const timer = setTimeout(() => setShown(host), PREVIEW_AFTER_MS)
    return () => clearTimeout(timer)
  }, [host, shown, text])
  return host && shown
}

function FileDrop({ busy, onFile }: { busy: boolean; onFile: (file: File) => void }) {
  const chooser = useRef<HTMLInputElement>(null)
  const { over, ...drop } = useFileDrop(onFile)
  return (
    <div className="listen-add-drop" data-over={over || undefined} data-test="listen-drop" {...drop}>
      <Icon name="file" size={18} />
      <span>{t('listen.add.dropHint')}</span>
      <Button small disabled={busy} onClick={() => chooser.current?.click()}>
        {t('listen.add.chooseFile')}
      </Button>
      <input
        ref={chooser}
        type="file"
        accept={FILE_TYPES}
        hidden
        data-test="listen-file"
        onChange={({ target }) => {
          const chosen = target.files?.[0]
          if (chosen) onFile(chosen)
          // So that the same file can be chosen again.
          target.value = ''
        }}
      />
    </div>
  )
}

/** Lets an element take a file that is dragged onto it. */
export function useFileDrop(onFile: (file: File) => void) {
  const [over, setOver] = useState(false)
  const drag = (inside: boolean) => (event: DragEvent) => {
    if (!event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    setOver(inside)
  }
  const onDragLeave = (event: DragEvent) => {
    // Leaving one of its parts for another isn't leaving.
    if (!event.currentTarget.contains(event.relatedTarget as Node | null)) setOver(false)
  }
  const onDrop = (event: DragEvent) => {
    drag(false)(event)
    const dropped = event.dataTransfer.files[0]
    if (dropped) onFile(dropped)
  }
  return { over, onDragOver: drag(true), onDragLeave, onDrop }
}

function InboxAddress({ address }: { address: string }) {
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  const copy = () =>
    ravvel.history.copy(address).then(
      () => showCopied(true),
      () => {},
    )
  return (
    <div className="listen-inbox" data-test="listen-inbox">
      <p>
        {t('listen.inbox.label')}{' '}
        <code className="selectable" data-test="listen-inbox-address">
          {address}
        </code>
      </p>
      <Button small test="listen-inbox-copy" onClick={copy}>
        {t(copied ? 'common.copied' : 'listen.inbox.copy')}
      </Button>
    </div>
  )
}

let known: { person: string; address: string } | null = null

/** Each person's address stays the same, so the service is asked for it once. */
export async function inboxAddress(person: string): Promise<string | null> {
  if (known?.person === person) return known.address
  const address = await ravvel.listen.inbox()
  if (address) known = { person, address }
  return address
}
