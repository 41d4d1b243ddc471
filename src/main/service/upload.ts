import { readFile } from 'node:fs/promises'
import type { ZodType } from 'zod'
import type { ServiceAuth } from './auth'
import { ServiceFailed } from './failure'
import { askService, type Fetch, readJson, serviceRoot } from './request'

export interface RecordingUpload<T> {
  serviceUrl: string
  auth: ServiceAuth
  fetch: Fetch
  path: string
  /** Asked afresh for every attempt. */
  metadata: () => object
  file: string
  timeoutMs: number
  signal?: AbortSignal
  answer: ZodType<T>
  /** Told the file's size each time it is sent. */
  onSend?: (bytes: number) => void
}

/** Posts a recording with its metadata in one form and answers the service's record. */
export async function uploadRecording<T>(upload: RecordingUpload<T>): Promise<T> {
  const [name, type] = audioPart(upload.file)
  const form = async () => {
    const metadata = JSON.stringify(upload.metadata())
    const audio = await readFile(upload.file)
    upload.onSend?.(audio.byteLength)
    const body = new FormData()
    body.set('metadata', metadata)
    body.set('audio', new Blob([audio], { type }), name)
    return body
  }
  try {
    const url = `${serviceRoot(upload.serviceUrl)}${upload.path}`
    const answer = upload.answer.safeParse(
      await askService({ ...upload, url, method: 'POST', body: form, read: readJson }),
    )
    if (answer.success) return answer.data
  } catch (error) {
    if (error instanceof ServiceFailed && error.status === 410) upload.auth.gone()
    throw error
  }
  throw new ServiceFailed('service', 'The service answered an unknown shape')
}

/** The kind of audio that a recording's file name stands for. */
export const isM4a = (file: string): boolean => /\.m4a$/i.test(file)

export const audioType = (file: string): string => (isM4a(file) ? 'audio/mp4' : 'audio/wav')

const audioPart = (file: string): [name: string, type: string] => [
  isM4a(file) ? 'audio.m4a' : 'audio.wav',
  audioType(file),
]
