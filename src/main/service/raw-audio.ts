import { openAsBlob } from 'node:fs'
import { stat } from 'node:fs/promises'
import { AccountFailure } from '@ravvel/contract/errors'
import { messageOf } from '../message-of'
import { personOnly } from './auth'
import { isEmpty, type ServiceAccess, ServiceClient } from './client'
import { audioType } from './upload'
import { wait } from './wait'

const MAX_RETRIES = 2
const DEFAULT_RETRY_DELAY_MS = 500
const TIMEOUT_MS = 60_000

export interface RawAudioUpload {
  /** The id that the service knows the dictation by. */
  dictationId: string
  audioPath: string
  /** Whether the person lets the service learn from their dictations; they may have chosen on another computer. */
  isShared(): Promise<boolean>
  startedAt?: Date | number | string
  retryDelayMs?: number
  log?: (line: string) => void
}

/** Gives a saved recording to the service; answers whether it was kept for improving it. Never fails. */
export async function uploadRawDictationAudio(
  service: ServiceAccess,
  upload: RawAudioUpload,
): Promise<boolean> {
  const { dictationId, audioPath, isShared, retryDelayMs = DEFAULT_RETRY_DELAY_MS, log } = upload
  // What can't be known counts as a no.
  if (!(await isShared().catch(() => false))) return false
  const file = await stat(audioPath).catch(() => null)
  if (!file?.isFile() || file.size === 0) return false

  for (let attempt = 0; ; attempt += 1) {
    try {
      return await send(service, upload)
    } catch (error) {
      if (error instanceof NotWanted) return false
      if (!mayPass(error) || attempt >= MAX_RETRIES) {
        log?.(`raw audio upload ${dictationId} ${endOf(error)}`)
        return false
      }
    }
    await wait(retryDelayMs * 2 ** attempt)
  }
}

/** Nobody is signed in, or they share none of their recordings. */
class NotWanted extends Error {}

const mayPass = (error: unknown): boolean =>
  error instanceof AccountFailure && (error.status === 0 || error.status === 429 || error.status >= 500)

function endOf(error: unknown): string {
  if (!(error instanceof AccountFailure)) return `error: ${messageOf(error)}`
  if (error.status === 0) return `failed after retries: ${error.message}`
  return error.status === 401 ? 'rejected (401)' : `failed (HTTP ${error.status})`
}

async function send(service: ServiceAccess, upload: RawAudioUpload): Promise<boolean> {
  const { dictationId, audioPath } = upload
  const startedAt = formatStartedAt(upload.startedAt)
  const type = audioType(audioPath)
  // Only a signed-in person's audio is sent, never that of a device alone.
  const auth = personOnly(service.auth)
  if (isEmpty(await auth.headers())) throw new NotWanted()
  const client = new ServiceClient(service, auth)
  const answer = await client.json<{ logged?: unknown } | null>({
    method: 'PUT',
    path: `/v1/dictations/${encodeURIComponent(dictationId)}/raw-audio`,
    headers: { 'content-type': type, ...(startedAt && { 'x-ravvel-started-at': startedAt }) },
    body() {
      // Asked again each time: the person may have changed the choice meanwhile.
      if (service.auth.noLog()) throw new NotWanted()
      // The network reads it from the disk, piece by piece, and knows its length.
      return openAsBlob(audioPath, { type })
    },
    timeoutMs: TIMEOUT_MS,
  })
  return answer?.logged !== false
}

function formatStartedAt(startedAt: Date | number | string | undefined): string | undefined {
  if (typeof startedAt === 'string') return startedAt.trim() || undefined
  const ms = Number(startedAt)
  const time = new Date(ms)
  return ms > 0 && !Number.isNaN(time.getTime()) ? time.toISOString() : undefined
}
