/*
 * Takes in a large file piece by piece and hands it on as one. Starting an upload makes a
 * temporary folder and tells the number of parts; each part is then written to a file named by its
 * number, and completing joins them in order for addFile. Open uploads are known only in memory,
 * and their folders go when they are completed, given up, found too old or when the service
 * closes.
 */
import { randomUUID } from 'node:crypto'
import { createReadStream, createWriteStream, rmSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import {
  CompleteListenUpload,
  LISTEN_MAX_FILE_MB,
  ListenFileDraft,
  ListenUpload,
  StartListenUpload,
} from '@ravvel/contract/listen-books'
import * as z from 'zod'
import { refuse } from '../refusal'
import type { Call, SignedIn } from '../router'
import type { Service } from '../service'

const PART_BYTES = 8 * 1024 * 1024
const DAY_MS = 24 * 60 * 60_000

interface Upload {
  uploadId: string
  personId: string
  folder: string
  parts: number
  startedAt: number
}

type AddFile = (
  call: Call<unknown, string, SignedIn>,
  write: (path: string) => Promise<void>,
  name: string,
) => Promise<ListenFileDraft>

/** Large files, which come in parts. */
export function uploads({ now, onClose, route }: Service, addFile: AddFile): void {
  const open = new Map<string, Upload>()
  onClose(() => {
    for (const { folder } of open.values()) rmSync(folder, { recursive: true, force: true })
  })

  function uploadFor(
    { params, caller }: Pick<Call<unknown, 'id', SignedIn>, 'params' | 'caller'>,
    uploadId: string | null,
  ) {
    const upload = open.get(params.id)
    // The upload's id, its second id and the person all have to match. A wrong one gets the same
    // answer as an upload that is over.
    const isTheirs = upload?.personId === caller.person.id && upload.uploadId === uploadId
    return isTheirs ? upload : refuse('not_found', 'This upload has ended')
  }

  async function end(id: string): Promise<void> {
    const upload = open.get(id)
    // Leaves the map before the folder is removed, so no request that comes meanwhile finds an
    // upload whose files are vanishing.
    open.delete(id)
    if (upload) await rm(upload.folder, { recursive: true, force: true })
  }

  route(
    'POST /v1/listen/uploads',
    { body: StartListenUpload, answer: ListenUpload },
    async ({ body: { size }, caller }) => {
      if (size > LISTEN_MAX_FILE_MB * 1024 * 1024)
        refuse('payload_too_large', `This file is over ${LISTEN_MAX_FILE_MB} MB, more than Listen reads.`, {
          reason: 'too_large',
        })
      // No timer clears up: uploads older than a day end when somebody starts a new one.
      for (const [id, { startedAt }] of open) if (now() - startedAt > DAY_MS) await end(id)
      const [id, uploadId] = [randomUUID(), randomUUID()]
      // The last part may be shorter: 20 MB make three parts, and 16 MB exactly two.
      const parts = Math.ceil(size / PART_BYTES)
      const folder = await mkdtemp(join(tmpdir(), 'ravvel-upload-'))
      open.set(id, { uploadId, personId: caller.person.id, folder, parts, startedAt: now() })
      return { id, uploadId, partBytes: PART_BYTES, parts }
    },
  )

  const Part = z.object({ partNumber: z.int().positive(), etag: z.string() })
  route('PUT /v1/listen/uploads/:id/parts/:number', { answer: Part }, async (call) => {
    const { folder, parts } = uploadFor(call, call.query.get('uploadId'))
    const partNumber = Number(call.params.number)
    // Only whole numbers from 1 to the number of parts pass, so the file name below can't lead out
    // of the folder.
    if (!Number.isInteger(partNumber) || partNumber < 1 || partNumber > parts)
      refuse('bad_request', 'This upload has no such part')
    // A part that is sent again replaces the earlier one, so a device may simply retry.
    await writeFile(join(folder, String(partNumber)), await call.bytes(PART_BYTES), { mode: 0o600 })
    return { partNumber, etag: String(partNumber) }
  })

  route('DELETE /v1/listen/uploads/:id', {}, async (call) => {
    uploadFor(call, call.query.get('uploadId'))
    await end(call.params.id)
  })

  route(
    'POST /v1/listen/uploads/:id/complete',
    { body: CompleteListenUpload, answer: ListenFileDraft },
    async (call) => {
      const { folder, parts } = uploadFor(call, call.body.uploadId)
      // A number that is listed twice counts once: 1, 2, 2 are too few for three parts.
      const numbers = new Set(call.body.parts.map(({ partNumber }) => partNumber))
      if (numbers.size !== parts) refuse('bad_request', 'Some parts are missing')
      const write = async (path: string) => {
        // Each part is appended only after the one before is written; side by side their bytes
        // would mix.
        for (let part = 1; part <= parts; part++)
          await pipeline(
            createReadStream(join(folder, String(part))),
            createWriteStream(path, { flags: 'a' }),
          )
      }
      try {
        // The await matters: without it the folder would be removed while its parts are still
        // being joined. After a failure the upload is over as well, and has to start anew.
        return await addFile(call, write, call.body.name)
      } finally {
        await end(call.params.id)
      }
    },
  )
}
