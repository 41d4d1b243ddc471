import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { Readable } from 'node:stream'
import { messageOf } from '../message-of'
import type { ServiceAuth } from './auth'
import { type Fetch, readJson, refusalReason, serviceRoot } from './request'
import { audioType } from './upload'
import { wait } from './wait'

const MAX_RETRIES = 2
const DEFAULT_RETRY_DELAY_MS = 500
const DEFAULT_TIMEOUT_MS = 60_000

export interface RawAudioUpload {
  serviceUrl: string
  auth: Omit<ServiceAuth, 'gone'>
  /** The id that the service knows the dictation by. */
  dictationId: string
  audioPath: string
  startedAt?: Date | number | string
  fetch?: Fetch
  retryDelayMs?: number
  timeoutMs?: number
  log?: (line: string) => void
}

/** Gives a saved recording to the service; answers whether it was kept for improving it. Never fails. */
export async function uploadRawDictationAudio(upload: RawAudioUpload): Promise<boolean> {
  try {
    return await sendRecording(upload)
  } catch (error) {
    upload.log?.(`raw audio upload ${upload.dictationId} error: ${messageOf(error)}`)
    return false
  }
}

async function sendRecording(upload: RawAudioUpload): Promise<boolean> {
  const { auth, dictationId, retryDelayMs = DEFAULT_RETRY_DELAY_MS } = upload
  const give = (up: string) => {
    upload.log?.(`raw audio upload ${dictationId} ${up}`)
    return false
  }
  const file = await stat(upload.audioPath).catch(() => null)
  if (!file?.isFile() || file.size === 0) return false

  let hasRecovered = false
  for (let attempt = 0; ; attempt += 1) {
    // Asked again each time: the person may have changed the choice meanwhile.
    if (auth.noLog()) return false
    const credentials = await auth.headers()
    if (!hasBearer(credentials)) return false

    const answer = await put(upload, file.size, credentials).catch((error) => ({ failed: messageOf(error) }))
    if ('failed' in answer) {
      if (attempt >= MAX_RETRIES) return give(`failed after retries: ${answer.failed}`)
    } else if (answer.ok) {
      return ((await readJson(answer)) as { logged?: unknown } | null)?.logged !== false
    } else if (answer.status === 401 && !hasRecovered) {
      hasRecovered = true
      if (!(await auth.recover(refusalReason(await readJson(answer))))) return give('rejected (401)')
      attempt -= 1
      continue
    } else {
      await answer.body?.cancel()
      const mayPass = answer.status >= 500 || answer.status === 429
      if (!mayPass || attempt >= MAX_RETRIES) return give(`failed (HTTP ${answer.status})`)
    }
    await wait(retryDelayMs * 2 ** attempt)
  }
}

/** Streams the recording from disk. */
async function put(
  upload: RawAudioUpload,
  size: number,
  credentials: Record<string, string>,
): Promise<Response> {
  const {
    serviceUrl,
    dictationId,
    audioPath,
    fetch: fetchImpl = fetch,
    timeoutMs = DEFAULT_TIMEOUT_MS,
  } = upload
  const startedAt = formatStartedAt(upload.startedAt)
  const recording = createReadStream(audioPath)
  try {
    return await fetchImpl(
      `${serviceRoot(serviceUrl)}/v1/dictations/${encodeURIComponent(dictationId)}/raw-audio`,
      {
        method: 'PUT',
        headers: {
          ...credentials,
          'Content-Type': audioType(audioPath),
          'Content-Length': String(size),
          ...(startedAt && { 'X-Ravvel-Started-At': startedAt }),
        },
        body: Readable.toWeb(recording),
        duplex: 'half',
        signal: AbortSignal.timeout(timeoutMs),
      },
    )
  } finally {
    recording.destroy()
  }
}

/** Only a signed-in person's audio is sent, never that of a device alone. */
const hasBearer = (headers: Record<string, string>): boolean =>
  Object.entries(headers).some(
    ([name, value]) => name.toLowerCase() === 'authorization' && /^bearer\s+\S/i.test(value),
  )

function formatStartedAt(startedAt: Date | number | string | undefined): string | undefined {
  if (typeof startedAt === 'string') return startedAt.trim() || undefined
  const ms = Number(startedAt)
  const time = new Date(ms)
  return ms > 0 && !Number.isNaN(time.getTime()) ? time.toISOString() : undefined
}
