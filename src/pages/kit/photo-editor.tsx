/*
 * Shows a picture and lets people replace or remove it. A file comes in through the file chooser
 * or by dropping it, is checked for type and size, and then goes to the crop dialog, whose bytes
 * are uploaded. Uploading and removing share one path that handles the busy state, the error and
 * the new picture. That new picture is kept locally, ahead of the props, until the parent passes
 * different ones.
 */
import './photo-editor.css'
import { type DragEvent, type ReactNode, useEffect, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { Photo, PhotoAnswer, PhotoTarget } from '../../shared/records/account'
import { Avatar, type AvatarShape } from './avatar'
import { ravvel } from './bridge'
import { Button } from './controls'
import { CropDialog } from './crop-dialog'

interface Props extends Photo {
  target: PhotoTarget
  name: string | null
  email?: string | null
  size?: number
  editable?: boolean
  onChanged?: (photo: Photo) => void
  /** How the test ids of its buttons begin. */
  test?: string
  /** Whose picture it is, in words beside it. */
  children?: ReactNode
}

const TYPES = ['image/jpeg', 'image/png', 'image/webp', 'image/heic', 'image/heif']
/**
 * Names are a second way in, for files whose type the browser leaves empty: `IMG.HEIC` without a
 * type passes by its ending.
 */
const NAMES = /\.(jpe?g|png|webp|hei[cf])$/i
/**
 * 31,457,280 bytes; a file of exactly this size is still accepted.
 */
const MAX_BYTES = 30 * 1024 * 1024

/** The picture of a person or a workspace, with what it takes to give it another one. */
export function PhotoEditor(props: Props) {
  const { target, name, email, size = 72, editable = true, onChanged, photo, photoUrl } = props
  const { test = 'photo', children } = props
  const shape: AvatarShape = target.kind === 'me' ? 'circle' : 'rounded'
  // What the last successful change answered. It wins over the props, so the new picture shows
  // even before the parent has it.
  const [fresh, setFresh] = useState<Photo | null>(null)
  const [picked, setPicked] = useState<File | null>(null)
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  const [over, setOver] = useState(false)
  const chooser = useRef<HTMLInputElement>(null)

  // New props are taken as the newer truth and drop the local answer. If the parent ignores
  // `onChanged` and its props stay the same, the local answer goes on showing.
  useEffect(() => setFresh(null), [photo, photoUrl])
  const shown = fresh ?? { photo, photoUrl }
  const hasPhoto = Boolean(shown.photo ?? shown.photoUrl)

  function pick(file: File | undefined) {
    if (!file) return
    const problem = problemWith(file)
    // A null clears the error of an earlier attempt, so a good file after a bad one starts without
    // a message.
    setError(problem)
    if (!problem) setPicked(file)
  }

  async function change(request: () => Promise<PhotoAnswer>, failure: string) {
    setBusy(true)
    setError(null)
    // A rejected request becomes an ordinary failed answer with the caller's text, while a refusal
    // brings its own message. Either way the function ends before `setFresh`, and the picture
    // shown so far stays.
    const answer = await request().catch(() => ({ ok: false as const, message: failure }))
    setBusy(false)
    if (!answer.ok) return setError(answer.message)
    const next = { photo: answer.photo, photoUrl: answer.photoUrl }
    setFresh(next)
    onChanged?.(next)
  }

  const upload = (bytes: Uint8Array, type: string) => {
    // The crop dialog closes before the upload begins, so progress and errors show in the editor
    // itself. After a failure the file has to be picked again.
    setPicked(null)
    return change(() => ravvel.photo.set(target, bytes, type), t('workspace.photo.error.uploadFailed'))
  }

  const drop = {
    onDragOver: (event: DragEvent) => {
      // Without this the browser doesn't allow a drop here; the one in `onDrop` keeps it from
      // opening the file itself.
      event.preventDefault()
      setOver(true)
    },
    // This also fires when the pointer moves onto a child element, but the next `dragover` turns
    // the mark on again.
    onDragLeave: () => setOver(false),
    onDrop: (event: DragEvent) => {
      event.preventDefault()
      setOver(false)
      // Of several files dropped together only the first is taken.
      pick(event.dataTransfer.files[0])
    },
  }

  // The drop handlers are attached only while editing is allowed and nothing is being saved;
  // spreading `false` adds no props.
  return (
    <div className="photo-editor" data-over={over || undefined} {...(editable && !busy && drop)}>
      <Avatar {...shown} size={size} name={name} email={email} shape={shape} busy={busy} />
      <div className="photo-editor-side">
        {children && <div className="photo-editor-words">{children}</div>}
        {editable && (
          <>
            <div className="photo-editor-buttons">
              <Button small disabled={busy} test={`${test}-pick`} onClick={() => chooser.current?.click()}>
                {t(hasPhoto ? 'workspace.photo.change' : 'workspace.photo.upload')}
              </Button>
              {hasPhoto && (
                <Button
                  small
                  look="quiet"
                  disabled={busy}
                  test={`${test}-remove`}
                  onClick={() =>
                    change(() => ravvel.photo.remove(target), t('workspace.photo.error.removeFailed'))
                  }
                >
                  {t('workspace.photo.remove')}
                </Button>
              )}
            </div>
            {error ? (
              <p className="photo-editor-help" role="alert" data-error>
                {error}
              </p>
            ) : (
              <p className="photo-editor-help">
                {t(
                  over
                    ? 'workspace.photo.dropHere'
                    : busy
                      ? 'workspace.photo.saving'
                      : 'workspace.photo.help',
                )}
              </p>
            )}
            <input
              ref={chooser}
              type="file"
              hidden
              accept={[...TYPES, '.heic', '.heif'].join()}
              aria-label={t('workspace.photo.upload')}
              onChange={(event) => {
                pick(event.target.files?.[0])
                // An input reports no change when the same file is chosen twice in a row. Emptying
                // it lets people pick that file again after an error or a cancelled crop.
                event.target.value = ''
              }}
            />
          </>
        )}
      </div>
      {picked && (
        <CropDialog
          file={picked}
          shape={shape}
          onSave={upload}
          onClose={() => setPicked(null)}
          onUnreadable={() => {
            // Taking the file away closes the dialog, and the reason then appears under the
            // buttons.
            setPicked(null)
            setError(t('workspace.photo.error.unreadable'))
          }}
        />
      )}
    </div>
  )
}

function problemWith(file: Pick<File, 'name' | 'type' | 'size'>): string | null {
  // A file is refused only if both its type and its name fail, so either one is enough.
  if (!TYPES.includes(file.type) && !NAMES.test(file.name)) return t('workspace.photo.error.invalidType')
  if (file.size > MAX_BYTES) return t('workspace.photo.error.tooLargePick')
  return null
}
