/*
 * Takes in one photo per owner, brings it into a form to keep, and serves it under an address made
 * from its contents. An upload is read, recognised, measured and freed of notes or converted
 * before it is hashed, so the hash belongs to the stored bytes and not to those that were sent.
 * Changing and removing both end in the same lookup, so their answer tells what the table holds
 * afterwards.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PhotoChanged } from '@ravvel/contract/account'
import { run } from '../reading/programs'
import { refuse } from '../refusal'
import { bytes } from '../router'
import type { Area, Service } from '../service'
import { isTooLarge, pictureIn, withoutNotes } from './pictures'

const MAX_BYTES = 10 * 1024 * 1024
const MIN_PIXELS = 64

/** Photos of people and workspaces. Every size is the same file, and browsers scale it. */
export const photos: Area = (service) => {
  const { db, migrate, route } = service
  migrate('photos', [
    `CREATE TABLE photo (
      -- A person or a workspace.
      owner_id TEXT PRIMARY KEY,
      hash TEXT NOT NULL,
      type TEXT NOT NULL,
      base64 TEXT NOT NULL,
      updated_at INTEGER NOT NULL
    );
    CREATE INDEX photo_by_hash ON photo (hash);`,
  ])

  // This `bytes` is the request's own reader, which takes a limit, and hides the imported function
  // that the last route answers with.
  route('PUT /v1/me/photo', { answer: PhotoChanged }, ({ caller, bytes }) =>
    changePhoto(service, caller.person.id, bytes),
  )
  route('DELETE /v1/me/photo', { answer: PhotoChanged }, ({ caller }) =>
    removePhoto(service, caller.person.id),
  )

  // Pictures are loaded without credentials; who knows the hash has seen the photo.
  route('GET /photos/:hash/:file', { auth: 'anyone' }, ({ params }) => {
    const photo =
      db.get<{ type: string; base64: string }>(
        'SELECT type, base64 FROM photo WHERE hash = ?',
        params.hash,
      ) ?? refuse('not_found', 'No such photo')
    // Different contents get a different hash, so a browser may keep the answer for a year. The
    // `file` part of the address isn't looked at.
    return bytes(Buffer.from(photo.base64, 'base64'), photo.type, {
      'Cache-Control': 'public, max-age=31536000, immutable',
    })
  })
}

export async function changePhoto(
  service: Service,
  ownerId: string,
  read: (limit: number) => Promise<Buffer>,
): Promise<PhotoChanged> {
  const file = await read(MAX_BYTES).catch(() =>
    refuse('payload_too_large', 'The photo is over 10 MB', { reason: 'photo_too_large' }),
  )
  const { type, size } =
    pictureIn(file) ?? refuse('unsupported_format', 'That is no photo', { reason: 'photo_type' })
  // Checked before any converter runs. 12000 × 10000 is exactly 120,000,000 pixels and passes; one
  // more row is refused as damaged.
  if (!size || isTooLarge(size)) return refuseDamaged()
  if (Math.min(size.width, size.height) < MIN_PIXELS)
    refuse('bad_request', 'The photo is too small', { reason: 'photo_too_small' })
  const photo =
    type === 'image/heic'
      ? { type: 'image/jpeg', file: await asJpeg(file) }
      : { type, file: type === 'image/jpeg' ? withoutNotes(file) : file }
  const hash = createHash('sha256').update(photo.file).digest('hex').slice(0, 40)
  const values = [ownerId, hash, photo.type, photo.file.toString('base64'), service.now()]
  // No columns are named, so the values must keep the order of the table. The owner is the key, so
  // a new photo replaces the former one.
  service.db.run('INSERT OR REPLACE INTO photo VALUES (?, ?, ?, ?, ?)', ...values)
  return photoOf(service, ownerId)
}

const refuseDamaged = (): never => refuse('bad_request', 'The photo is damaged', { reason: 'photo_invalid' })

/** What leaves out where a photo was taken, and makes it no larger than anybody draws it. */
const PLAIN = ['-map_metadata', '-1', '-vf', "scale='min(1024,iw)':-2", '-q:v', '3']

/** No page draws what an iPhone takes. */
async function asJpeg(heic: Buffer): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'ravvel-photo-'))
  const [taken, upright, small] = ['heic', 'png', 'jpg'].map((type) => join(folder, `photo.${type}`))
  try {
    await writeFile(taken!, heic)
    await run('heif-convert', [taken!, upright!], 'libheif-examples')
    await run('ffmpeg', ['-v', 'error', '-nostdin', '-i', upright!, ...PLAIN, small!], 'ffmpeg')
    // The `await` matters: without it, `finally` would delete the folder while the file is still
    // being read. When no JPEG was written, the picture counts as damaged.
    return await readFile(small!).catch(refuseDamaged)
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

export function removePhoto(service: Service, ownerId: string): PhotoChanged {
  // Without a photo this deletes nothing, and the answer is the same two nulls.
  service.db.run('DELETE FROM photo WHERE owner_id = ?', ownerId)
  return photoOf(service, ownerId)
}

export function photoOf({ db, address }: Service, ownerId: string): PhotoChanged {
  const photo = db.get<{ hash: string; updated_at: number }>(
    'SELECT hash, updated_at FROM photo WHERE owner_id = ?',
    ownerId,
  )
  if (!photo) return { photoUrl: null, photo: null }
  const base = `${address()}/photos/${photo.hash}`
  return { photoUrl: `${base}/256.jpg`, photo: { base, source: 'upload', updatedAt: photo.updated_at } }
}
