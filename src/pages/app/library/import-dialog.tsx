/*
 * Reads entries from a file and from pasted text, shows what is new, and sends that to the library
 * in one request. File and paste feed one computed list, which leaves out repeats and what the
 * library already has; the preview, the submit button and the request use that same list. Once an
 * answer or a failure is there, the outcome takes the place of the form, and the dialog has
 * nothing left to do but close. What the entries are, and how two are compared, comes from the
 * kind.
 */
import { textOf } from '@ravvel/contract/text-file'
import { type DragEvent, useMemo, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { ImportMode } from '../../../shared/library'
import type { LibraryView, ListedEntry, ListOutcome } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { Icon } from '../../kit/icons'
import { ShareWithTeamRow } from './share-row'
import { isTeam } from './use-library'

export interface ImportKind<Item extends ListedEntry> {
  test: string
  what: 'dictionary' | 'snippets'
  /**
   * The second argument is paste for the text field, csv for a file with that ending, and text for
   * other files.
   */
  parse: (text: string, from: ImportMode) => Item[]
  /** Two entries with the same key are one. */
  keyOf: (item: Item) => string
  /**
   * Keys of what the library holds, in the form that keyOf gives, or known entries would pass as
   * new.
   */
  known: (view: LibraryView) => string[]
  /** How a new entry shows before it is imported. */
  chip?: (item: Item) => string
  texts: () => {
    title: string
    hint: string
    pasteLabel: string
    pastePlaceholder: string
    noValid: string
    preview: (count: number, duplicates: number) => string
    submit: (count: number) => string
    summary: (count: number) => string
    failed: (count: number, error: string) => string
  }
}

interface Props<Item extends ListedEntry> {
  kind: ImportKind<Item>
  view: LibraryView
  shareAtFirst: boolean
  onInvite: () => void
  onClose: () => void
}

interface Outcome extends ListOutcome {
  duplicates: number
}

/**
 * 3,145,728 bytes; a file of just that size is still taken.
 */
const LARGEST_FILE = 3 * 1024 * 1024
const MOST_CHIPS = 6

/** Brings in a list from a file, from the clipboard, or from both. */
export function ImportDialog<Item extends ListedEntry>({
  kind,
  view,
  shareAtFirst,
  onInvite,
  onClose,
}: Props<Item>) {
  const [file, setFile] = useState<{ name: string; items: Item[] } | null>(null)
  // Pasted text lives in a draft, with a name for each kind, such as "import dictionary"; the file
  // is plain state of this dialog.
  const draft = useDraft(`import ${kind.what}`, '')
  const pasted = draft.value
  const [shared, setShared] = useState(isTeam(view) && shareAtFirst)
  const [error, setError] = useState<string | null>(null)
  const [running, setRunning] = useState(false)
  const [outcome, setOutcome] = useState<Outcome | null>(null)
  const texts = kind.texts()

  const { fresh, duplicates } = useMemo(() => {
    // The first of equal entries stays, and the file comes before the paste. If keys ignore case,
    // with Anna and anna in the file, Priya pasted and priya known, found holds 2 and added 1, so
    // duplicates is 1: a repeat within the input is not counted, just what the library has.
    const found = new Map<string, Item>()
    for (const item of [...(file?.items ?? []), ...kind.parse(pasted, 'paste')]) {
      const key = kind.keyOf(item)
      if (!found.has(key)) found.set(key, item)
    }
    const known = new Set(kind.known(view))
    const added = [...found].filter(([key]) => !known.has(key)).map(([, item]) => item)
    return { fresh: added, duplicates: found.size - added.length }
  }, [file, pasted, kind, view])

  // Error and file are cleared first, so a file that is too large or unreadable does not leave the
  // one before it in the list.
  async function take(chosen: File) {
    setError(null)
    setFile(null)
    if (chosen.size > LARGEST_FILE) return setError(t('library.import.error.tooLarge'))
    try {
      const text = textOf(new Uint8Array(await chosen.arrayBuffer()))
      // A dropped file does not pass the chooser's accept list, so any other ending is read as
      // text.
      const items = kind.parse(text, /\.csv$/i.test(chosen.name) ? 'csv' : 'text')
      // A file without entries is still kept, so its name shows beside the error and it can be
      // removed.
      setFile({ name: chosen.name, items })
      if (items.length === 0) setError(texts.noValid)
    } catch {
      setError(t('library.import.error.read'))
    }
  }

  async function run() {
    // Guards against a second request, as the dialog's submit comes here as well as the button.
    if (running || outcome || fresh.length === 0) return
    setRunning(true)
    // Asks for the team again, since shared was set earlier and the view may have changed since.
    const visibility = isTeam(view) && shared ? 'shared' : 'private'
    // A rejected request counts as every entry failed, so it ends in the same summary as an
    // answer.
    const lost = { imported: 0, failed: fresh.length, error: t('library.import.error.requestFailed') }
    const result = await ravvel.library.import(fresh, visibility).catch(() => lost)
    setRunning(false)
    // Keeps the number from before the import: were the view to gain the new entries, the memo
    // would count them as duplicates.
    setOutcome({ ...result, duplicates })
    // After a partial failure the pasted text stays in the draft.
    if (result.failed === 0) draft.drop()
  }

  const footer = outcome ? (
    <Button look="primary" test="import-done" onClick={onClose}>
      {t('common.done')}
    </Button>
  ) : (
    <Button look="primary" test="import-submit" disabled={fresh.length === 0} busy={running} onClick={run}>
      {running ? t('library.import.importing') : texts.submit(fresh.length)}
    </Button>
  )
  return (
    <Dialog
      title={texts.title}
      width={520}
      test={kind.test}
      onClose={onClose}
      onSubmit={outcome ? onClose : run}
      draft={draft}
      cancel={outcome ? undefined : t('common.cancel')}
      footer={footer}
    >
      {outcome ? (
        <Summary outcome={outcome} texts={texts} />
      ) : (
        <>
          <ImportDropZone
            file={file?.name ?? null}
            hint={texts.hint}
            error={error}
            onFile={take}
            onRemove={() => {
              setFile(null)
              setError(null)
            }}
          />
          <Field
            multiline
            label={texts.pasteLabel}
            placeholder={texts.pastePlaceholder}
            value={pasted}
            onChange={draft.write}
            test="import-paste"
          />
          {fresh.length + duplicates > 0 && (
            <div className="import-preview" data-test="import-preview">
              <p>{texts.preview(fresh.length, duplicates)}</p>
              {kind.chip && fresh.length > 0 && (
                <div className="library-chips">
                  {fresh.slice(0, MOST_CHIPS).map((item) => (
                    <span key={kind.keyOf(item)} className="library-chip">
                      {kind.chip!(item)}
                    </span>
                  ))}
                  {fresh.length > MOST_CHIPS && (
                    <span>{t('library.import.moreCount', { count: fresh.length - MOST_CHIPS })}</span>
                  )}
                </div>
              )}
            </div>
          )}
          <div className="option-rows">
            <ShareWithTeamRow
              what={kind.what}
              workspace={view.workspace}
              on={shared}
              onChange={setShared}
              onInvite={() => {
                onClose()
                onInvite()
              }}
            />
          </div>
        </>
      )}
    </Dialog>
  )
}

function Summary({
  outcome: { imported, failed, duplicates, error },
  texts,
}: {
  outcome: Outcome
  texts: ReturnType<ImportKind<ListedEntry>['texts']>
}) {
  return (
    <div role="status">
      <p data-test="import-summary">{texts.summary(imported)}</p>
      {duplicates > 0 && (
        <p data-test="import-duplicates">{t('library.import.duplicatesSkipped', { count: duplicates })}</p>
      )}
      {failed > 0 && (
        <p className="dialog-error" data-test="import-failed">
          {texts.failed(failed, error)}
        </p>
      )}
    </div>
  )
}

interface DropZoneProps {
  file: string | null
  hint: string
  error: string | null
  onFile: (file: File) => void
  onRemove: () => void
}

function ImportDropZone({ file, hint, error, onFile, onRemove }: DropZoneProps) {
  const chooser = useRef<HTMLInputElement>(null)
  const [over, setOver] = useState(false)
  // Browsers allow a drop here only if dragover is prevented, and preventing the drop itself keeps
  // them from opening the file.
  const drag = (inside: boolean) => (event: DragEvent) => {
    event.preventDefault()
    setOver(inside)
  }
  return (
    <div>
      <div className="drop-zone" data-over={over || undefined}>
        <button
          type="button"
          data-test="import-dropzone"
          onClick={() => chooser.current?.click()}
          onDragOver={drag(true)}
          onDragLeave={drag(false)}
          onDrop={(event) => {
            drag(false)(event)
            // Of several dropped files, the first is taken.
            const dropped = event.dataTransfer.files[0]
            if (dropped) onFile(dropped)
          }}
        >
          <Icon name="download" />
          <span>{file ?? t('library.import.dropPrompt')}</span>
          {!file && <small>{hint}</small>}
        </button>
        {file && (
          <Button small onClick={onRemove}>
            {t('library.import.removeFile')}
          </Button>
        )}
      </div>
      <input
        ref={chooser}
        type="file"
        accept=".csv,.txt"
        hidden
        data-test="import-file-input"
        onChange={(event) => {
          // Must be read before value is cleared, which empties the file list; a choice without a
          // file gives undefined.
          const chosen = event.target.files?.[0]
          if (chosen) onFile(chosen)
          // So that the same file can be chosen again.
          event.target.value = ''
        }}
      />
      {error && (
        <p className="dialog-error" role="alert">
          {error}
        </p>
      )}
    </div>
  )
}
