/*
 * Shows a chosen photo in a square where it can be dragged and zoomed, then hands the square part
 * over as JPEG bytes. The file is decoded to a bitmap first, and until that is there dragging,
 * zooming and saving do nothing. The crop state is the one source for both the preview and the
 * saved picture; each change to it passes through the helpers that keep the photo covering the
 * square.
 */
import { type PointerEvent, useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../shared/i18n'
import type { AvatarShape } from './avatar'
import { Button } from './controls'
import { CENTERED, CROP_SIDE, clampCrop, coverScale, cropSource, MAX_ZOOM, zoomTo } from './crop'
import { Dialog } from './dialog'

interface Props {
  file: File
  shape: AvatarShape
  onSave: (bytes: Uint8Array, type: string) => void
  onClose: () => void
  onUnreadable: () => void
}

/**
 * One wheel event multiplies or divides the zoom by this, whatever the size of its delta:
 * scrolling up from 1 gives 1.08.
 */
const WHEEL_STEP = 1.08

export function CropDialog({ file, shape, onSave, onClose, onUnreadable }: Props) {
  const image = useImage(file, onSave, onUnreadable)
  const [crop, setCrop] = useState(CENTERED)
  const [saving, setSaving] = useState(false)
  const canvas = useRef<HTMLCanvasElement>(null)
  // Where the pointer was at the last event. A ref, since a change to it alone needs no new
  // render.
  const dragged = useRef({ x: 0, y: 0 })

  useEffect(() => {
    const picture = canvas.current?.getContext('2d')
    if (!picture || !image) return
    const sharpness = window.devicePixelRatio
    const scale = coverScale(image) * crop.zoom
    const [width, height] = [image.width * scale, image.height * scale]
    // The canvas has more pixels than its size on the page when the device ratio is above 1. This
    // lets the drawing below count in page pixels, and it replaces the previous transform, so
    // repeated runs don't add up.
    picture.setTransform(sharpness, 0, 0, sharpness, 0, 0)
    picture.clearRect(0, 0, CROP_SIDE, CROP_SIDE)
    // A 4000 by 3000 photo at zoom 1 is drawn about 373 by 280, so it starts near -47 across and 0
    // down, plus the drag.
    picture.drawImage(
      image,
      (CROP_SIDE - width) / 2 + crop.x,
      (CROP_SIDE - height) / 2 + crop.y,
      width,
      height,
    )
  }, [image, crop])

  const zoom = (wanted: number) => image && setCrop((it) => zoomTo(image, it, wanted))

  async function save() {
    // The dialog's submit calls this as well as the button, so the button's own disabled and busy
    // states are not enough.
    if (!image || saving) return
    setSaving(true)
    const { x, y, side, output } = cropSource(image, crop)
    const square = new OffscreenCanvas(output, output)
    const picture = square.getContext('2d')!
    picture.imageSmoothingQuality = 'high'
    // JPEG has no transparency; without this, clear parts of a photo would come out black.
    picture.fillStyle = '#ffffff'
    picture.fillRect(0, 0, output, output)
    picture.drawImage(image, x, y, side, side, 0, 0, output, output)
    const blob = await square.convertToBlob({ type: 'image/jpeg', quality: 0.85 })
    onSave(new Uint8Array(await blob.arrayBuffer()), 'image/jpeg')
  }

  return (
    <Dialog
      title={t('workspace.photo.crop.title')}
      width={400}
      test="crop-dialog"
      onClose={onClose}
      onSubmit={save}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" test="crop-save" disabled={!image} busy={saving} onClick={save}>
          {t(saving ? 'workspace.photo.saving' : 'workspace.photo.crop.save')}
        </Button>
      }
    >
      <div
        className="crop-area"
        style={{ width: CROP_SIDE, height: CROP_SIDE }}
        onPointerDown={(event: PointerEvent) => {
          // With the capture, moves keep arriving when the pointer leaves the area, and the move
          // handler can tell a drag from mere hovering.
          event.currentTarget.setPointerCapture(event.pointerId)
          dragged.current = { x: event.clientX, y: event.clientY }
        }}
        onPointerMove={(event: PointerEvent) => {
          if (!image || !event.currentTarget.hasPointerCapture(event.pointerId)) return
          // Taken out before the ref is overwritten, because the state updater below may run later
          // and would then find the new position and a distance of zero.
          const { x, y } = dragged.current
          dragged.current = { x: event.clientX, y: event.clientY }
          setCrop((it) =>
            clampCrop(image, { ...it, x: it.x + event.clientX - x, y: it.y + event.clientY - y }),
          )
        }}
        onWheel={(event) => zoom(crop.zoom * WHEEL_STEP ** -Math.sign(event.deltaY))}
      >
        <canvas
          ref={canvas}
          width={CROP_SIDE * window.devicePixelRatio}
          height={CROP_SIDE * window.devicePixelRatio}
          style={{ width: CROP_SIDE, height: CROP_SIDE }}
        />
        <div className="crop-mask" style={{ borderRadius: shape === 'circle' ? '50%' : '22%' }} />
      </div>
      <label className="crop-zoom">
        {t('workspace.photo.crop.zoom')}
        <input
          type="range"
          min={1}
          max={MAX_ZOOM}
          step={0.01}
          value={crop.zoom}
          disabled={!image}
          onChange={(event) => zoom(Number(event.target.value))}
        />
      </label>
      <p className="photo-editor-help">
        {image
          ? t(shape === 'circle' ? 'workspace.photo.crop.helpCircle' : 'workspace.photo.crop.helpRounded')
          : t('workspace.photo.crop.loading')}
      </p>
    </Dialog>
  )
}

/** A HEIC photo that this page can't decode goes to the service as it is; that one can. */
function useImage(file: File, onRaw: Props['onSave'], onUnreadable: () => void): ImageBitmap | null {
  const [image, setImage] = useState<ImageBitmap | null>(null)
  // As an effect event it sees the latest callbacks without being a dependency, so new functions
  // from the parent don't decode the file again.
  const unreadable = useEffectEvent(async () => {
    // The name counts too, since a browser may leave the type empty for a format it doesn't know.
    const heic = /^image\/hei[cf]$/.test(file.type) || /\.hei[cf]$/i.test(file.name)
    if (!heic) return onUnreadable()
    onRaw(new Uint8Array(await file.arrayBuffer()), file.type || 'image/heic')
  })

  useEffect(() => {
    let gone = false
    async function decode() {
      const decoded = await createImageBitmap(file).catch(() => null)
      // A result that comes after closing or a change of file is dropped: its bitmap is freed at
      // once, and a failure is not reported.
      if (gone) decoded?.close()
      else if (decoded) setImage(decoded)
      else unreadable()
    }
    decode()
    return () => {
      gone = true
    }
  }, [file])
  return image
}
