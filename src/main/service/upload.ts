import { readFile } from 'node:fs/promises'
import type { ZodType } from 'zod'
import { type ServiceAccess, ServiceClient } from './client'
import { dictationFailures, ServiceFailed } from './failure'

export interface RecordingUpload<T> {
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
export async function uploadRecording<T>(service: ServiceAccess, upload: RecordingUpload<T>): Promise<T> {
  const { path, metadata, file, timeoutMs, signal, answer, onSend } = upload
  const [name, type] = audioPart(file)
  const body = async () => {
    const form = new FormData()
    form.set('metadata', JSON.stringify(metadata()))
    const audio = await readFile(file)
    onSend?.(audio.byteLength)
    form.set('audio', new Blob([audio], { type }), name)
    return form
  }
  const client = new ServiceClient(service, service.auth, dictationFailures)
  try {
    return await client.json({ method: 'POST', path, body, timeoutMs, signal }, answer)
  } catch (error) {
    if (error instanceof ServiceFailed && error.status === 410) service.auth.gone()
    throw error
  }
}

/** The kind of audio that a recording's file name stands for. */
export const isM4a = (file: string): boolean => /\.m4a$/i.test(file)

export const audioType = (file: string): string => (isM4a(file) ? 'audio/mp4' : 'audio/wav')

const audioPart = (file: string): [name: string, type: string] => [
  isM4a(file) ? 'audio.m4a' : 'audio.wav',
  audioType(file),
]
