import { type ChildProcess, execFileSync } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { cpSync, existsSync, mkdtempSync, renameSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { setTimeout as pause } from 'node:timers/promises'
import type { Session } from '@ravvel/contract/account'
import type { DictationResult } from '@ravvel/contract/dictation'
import WebSocket from 'ws'
import { spawnBeside, until } from '../companions/helper/testing'
import type { Fault } from '../companions/service/faults'
import { MODELS } from '../companions/service/models/table.mjs'
import { writeVoices } from '../companions/service/speaking/testing/voices'
import { writeModel } from '../companions/service/speech/testing/model'
import { writePrintModel } from '../companions/service/speech/testing/voice-prints'
import { Mozilla } from '../companions/service/translation/testing/mozilla'
import { ROOT } from './control'

/** The built local service in a process of its own, where it understands speech. */
export class SpeakingService {
  private readonly folder = mkdtempSync(join(tmpdir(), 'ravvel-speech-'))
  readonly dataFile = join(this.folder, 'service.sqlite')
  private process!: ChildProcess
  /** It stays the same when the service starts again. */
  address = ''
  /** The mails that it would send, among others. */
  readonly printed: string[] = []

  private constructor(
    private readonly model: string | undefined,
    /** Where it finds models that translate. */
    readonly mozilla: Mozilla,
  ) {}

  private get modelFolder(): string {
    return this.model ?? join(this.folder, 'model')
  }

  /** Where models would lie that were fetched. */
  private get fetched(): string {
    return join(this.folder, 'fetched')
  }

  /** Without a model of its own, it is given one by a test. */
  static async start(model?: string): Promise<SpeakingService> {
    const service = new SpeakingService(model, await Mozilla.start())
    await service.start()
    return service
  }

  async start(): Promise<void> {
    const port = new URL(this.address || 'http://localhost:0').port || '0'
    const env = {
      ...process.env,
      RAVVEL_SERVICE_DATA: this.dataFile,
      RAVVEL_SERVICE_TEST: '1',
      RAVVEL_SPEECH_MODEL: this.modelFolder,
      RAVVEL_MODELS: this.fetched,
      RAVVEL_TRANSLATION_SERVER: this.mozilla.address,
    }
    const child = spawnBeside(process.execPath, [join(ROOT, 'out/service/index.cjs'), '--port', port], {
      env,
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    this.process = child
    const lines = createInterface({ input: child.stdout! })
    this.address = await new Promise((resolve, reject) => {
      lines.on('line', (line) => {
        this.printed.push(line)
        const [, address] = /listening on (\S+)/.exec(line) ?? []
        if (address) resolve(address)
      })
      lines.on('close', () => reject(new Error('The local service ended')))
    })
  }

  /** Holds the process that the service has started for such work, as soon as it is there; answers what lets it go on. */
  async hold(role: string): Promise<() => void> {
    const pid = await until(`a process for ${role}`, () =>
      Number(execFileSync('pgrep', ['-P', String(this.process.pid), '-f', '--', role])),
    )
    process.kill(pid, 'SIGSTOP')
    return () => process.kill(pid, 'SIGCONT')
  }

  /** Ends it; killed, it is gone from one moment to the next, with every connection. */
  async stop(signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): Promise<void> {
    const ended = new Promise((resolve) => this.process.on('exit', resolve))
    this.process.kill(signal)
    await ended
  }

  ask(signature: string, body?: unknown, headers: Record<string, string> = {}): Promise<Response> {
    const [method = '', path] = signature.split(' ')
    return fetch(this.address + path, { method, headers, body: JSON.stringify(body) })
  }

  /** Gives it a speech model while it runs, which knows two words in each of these languages. */
  learn(words: Parameters<typeof writeModel>[1]): void {
    writeModel(`${this.modelFolder}.part`, words)
    renameSync(`${this.modelFolder}.part`, this.modelFolder)
  }

  /** Gives it natural voices while it runs; whoever shall understand them must know their two tones. */
  gainVoices(): string {
    const folder = join(this.fetched, MODELS.voices.name)
    writeVoices(`${folder}.part`)
    renameSync(`${folder}.part`, folder)
    return folder
  }

  /** Lets it know people by their voices from now on, by the tests' model or by one that was fetched. */
  learnVoices(model?: string): void {
    const { name, files } = MODELS.voicePrints
    const folder = join(this.fetched, name)
    if (model) cpSync(model, folder, { recursive: true })
    else writePrintModel(join(folder, files[0]!.name))
  }

  /** Waits until it has fetched the model that translates in this direction. */
  hasModel(direction: string): Promise<boolean> {
    return until(`a model for ${direction}`, () => {
      if (!existsSync(join(this.fetched, 'translation', direction))) throw new Error('it is not there')
      return true
    })
  }

  async forget(): Promise<void> {
    await this.stop()
    rmSync(this.modelFolder, { recursive: true })
    await this.start()
  }

  /** What it hears in a WAV file. */
  async understand(file: Buffer): Promise<string> {
    const form = new FormData()
    const audio = { format: 'wav', sampleRateHz: 16_000, durationMs: 5000 }
    form.set('metadata', JSON.stringify({ requestId: randomUUID(), language: 'en', audio }))
    form.set('audio', new Blob([new Uint8Array(file)]), 'audio.wav')
    const headers = await this.somebody()
    const answer = await fetch(`${this.address}/v1/dictations`, { method: 'POST', headers, body: form })
    const { raw = '' } = (await answer.json()) as Partial<DictationResult>
    return raw
  }

  /** How many milliseconds after their end live samples are text. They are sent as fast as somebody speaks. */
  async wait(samples: Buffer): Promise<number> {
    const address = `${this.address.replace('http', 'ws')}/v1/dictation/stream`
    const socket = new WebSocket(address, { headers: await this.somebody() })
    await once(socket, 'open')
    const over = once(socket, 'close')
    socket.on('message', (data) => JSON.parse(data.toString()).type === 'final' && socket.close())
    const tell = (message: object) => socket.send(JSON.stringify(message))
    tell({ type: 'start', sessionId: randomUUID(), encoding: 'pcm16' })
    const began = performance.now()
    for (let at = 0; at < samples.length; at += 3200) {
      await pause(began + at / 32 - performance.now())
      socket.send(samples.subarray(at, at + 3200))
    }
    const ended = performance.now()
    tell({ type: 'endStream' })
    await over
    return performance.now() - ended
  }

  private async somebody(): Promise<{ Authorization: string }> {
    const session = await this.ask('POST /test/sign-in', { email: 'listener@example.com' })
    const { accessToken } = (await session.json()) as Session
    return { Authorization: `Bearer ${accessToken}` }
  }

  /** What befalls the next calls. */
  async fault(fault: Partial<Fault>): Promise<void> {
    const headers = { 'content-type': 'application/json' }
    await fetch(`${this.address}/test/faults`, { method: 'POST', headers, body: JSON.stringify(fault) })
  }

  async close(): Promise<void> {
    await this.stop()
    this.mozilla.close()
    rmSync(this.folder, { recursive: true, force: true })
  }
}
