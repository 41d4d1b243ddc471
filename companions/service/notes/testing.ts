/*
 * Starts a service for tests of meetings and plays a person's devices towards it. A line of talk
 * goes through `say`, which picks the side and makes a sound of fitting length, and `send`, which
 * queues the words and uploads the sound as a chunk. The stub recogniser then takes those words
 * from the queue instead of listening. The queue and the lists of mails, posts and locales are
 * shared between the stubs and the Meetings object, so they must be changed in place and never
 * replaced.
 */
import { randomUUID } from 'node:crypto'
import { CHUNK_START_HEADER, type ChunkResult, type Meeting, type Speaker } from '@ravvel/contract/notes'
import { type PushResponse, SYNC_PATHS } from '@ravvel/contract/sync'
import { Clock } from '@ravvel/database/clock'
import { type Someone, TestService } from '../accounts/testing'
import type { ServiceOptions } from '../server'
import { PAUSE_MS } from '../speech/pauses'
import type { Phrase } from '../speech/phrases'
import type { Recogniser } from '../speech/recogniser'

const RATE = 16_000
const SENTENCE_MS = 2000

/** A 16-bit WAV file with both channels of a meeting. */
export function wav(you: Int16Array, them: Int16Array): Buffer {
  // Four bytes for each moment: a 16-bit sample of `you`, then one of `them`. Both arrays need the
  // same length.
  const data = Buffer.alloc(you.length * 4)
  you.forEach((sample, at) => {
    data.writeInt16LE(sample, at * 4)
    data.writeInt16LE(them[at]!, at * 4 + 2)
  })
  const header = Buffer.alloc(44)
  header.write('RIFF')
  // The size leaves out the first eight bytes of the file: 44 - 8 = 36, and the samples.
  header.writeUInt32LE(36 + data.length, 4)
  header.write('WAVEfmt ', 8)
  // The format block: its length of 16 bytes, 1 for plain PCM, two channels, the rate, the bytes
  // per second (16,000 × 4 = 64,000), the bytes per moment and the bits per sample.
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(2, 22)
  header.writeUInt32LE(RATE, 24)
  header.writeUInt32LE(RATE * 4, 28)
  header.writeUInt16LE(4, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(data.length, 40)
  return Buffer.concat([header, data])
}

const silence = (ms: number) => new Int16Array((ms * RATE) / 1000)
/**
 * A square wave that turns every 20 samples, so 40 make a period and the tone has 16,000 / 40 =
 * 400 Hz.
 */
const noise = (ms: number) => silence(ms).map((_, at) => (at % 40 < 20 ? 6000 : -6000))

/** Noise, and a pause after it. */
export function sound(noiseMs: number, pauseMs = 0): Int16Array {
  const all = silence(noiseMs + pauseMs)
  all.set(noise(noiseMs))
  return all
}

/**
 * Two sentences make 2 × 2000 ms of noise and 1000 ms of silence, 5000 ms in all.
 */
const voice = (sentences: number) => sound(sentences * SENTENCE_MS, 1000)

interface Chunk {
  id: string
  index: number
  startMs: number
  speaker?: Speaker
  sound: Int16Array
  text?: string
}

/** A service that hears whatever the test says next, and a person with their meetings. */
export class Meetings {
  /**
   * The arrow puts off reading `service` until the clock asks for the time, as the field may be
   * set up before the constructor has assigned it.
   */
  private readonly clock = new Clock('test', () => this.service.now())

  private constructor(
    readonly service: TestService,
    readonly mails: [address: string, text: string][],
    readonly posts: [place: string, text: string][],
    private readonly next: string[],
    /** As what each recording was heard. */
    readonly locales: (string | undefined)[],
  ) {}

  static async start(more: Partial<ServiceOptions> = {}): Promise<Meetings> {
    const next: string[] = []
    const mails: [string, string][] = []
    const locales: (string | undefined)[] = []
    const understand = async (_: Buffer, { locale }: { locale?: string }): Promise<Phrase[]> => {
      locales.push(locale)
      // 'One. Two.' becomes two phrases, from 0 to 2000 ms and from 2000 to 4000 ms. An empty
      // queue gives one phrase without text.
      return (next.shift() ?? '').split(/(?<=[.?!]) /).map((text, at) => ({
        text,
        language: 'en',
        pauseMs: PAUSE_MS,
        startMs: at * SENTENCE_MS,
        endMs: (at + 1) * SENTENCE_MS,
      }))
    }
    const recogniser = {
      understand,
      languages: ['en'],
      expect() {},
      warm() {},
      close() {},
    } as unknown as Recogniser
    const mail = (address: string, text: string) => void mails.push([address, text])
    const posts: [string, string][] = []
    const post = (place: string, text: string) => void posts.push([place, text])
    // `more` comes last, so a test can bring its own recogniser; `next` and `locales` are then
    // left unused by it.
    const service = await TestService.start({ recogniser, mail, post, ...more })
    return new Meetings(service, mails, posts, next, locales)
  }

  /** Records a talk; "> " begins what the other side says. Answers the note's id. */
  async record(who: Someone, talk: string[], more: object = {}): Promise<string> {
    const id = randomUUID()
    await who.call('POST /v1/notes', { id, startedAt: this.service.now(), ...more })
    let startMs = 0
    for (const [index, line] of talk.entries()) {
      // The next chunk starts where the service says that this one ended, so chunks have to be
      // sent in order.
      const { durationMs } = await this.say(who, id, index, startMs, line)
      startMs += durationMs
    }
    return id
  }

  say(who: Someone, id: string, index: number, startMs: number, line: string): Promise<ChunkResult> {
    const speaker: Speaker = line.startsWith('> ') ? 'Them' : 'You'
    const text = line.replace(/^> /, '')
    // Splits just as the stub does, so that the noise lasts as long as the phrases claim.
    const sound = voice(text.split(/(?<=[.?!]) /).length)
    return this.send(who, { id, index, startMs, speaker, sound, text })
  }

  /** What is understood next. A chunk that came before is never heard, and leaves its words behind. */
  hears(text: string): void {
    // Empties the array and refills it in one step; the stub holds the same array, so a new one
    // would never be heard.
    this.next.splice(0, this.next.length, text)
  }

  /** Sends one chunk in which one side is heard. `text` is what the service will understand. */
  send(who: Someone, { id, index, startMs, speaker = 'You', sound, text = '' }: Chunk): Promise<ChunkResult> {
    this.hears(text)
    // The other side's channel has to be there too, equally long but silent.
    const quiet = new Int16Array(sound.length)
    return who.call(
      `PUT /v1/notes/${id}/chunks/${index}`,
      speaker === 'You' ? wav(sound, quiet) : wav(quiet, sound),
      { 'Content-Type': 'audio/wav', [CHUNK_START_HEADER]: String(startMs) },
    )
  }

  /** Records a talk and has it written up. */
  async written(
    who: Someone,
    talk: string[],
    more: { title?: string; typedNotes?: string } = {},
    begun: object = {},
  ): Promise<Meeting> {
    const id = await this.record(who, talk, begun)
    // `more` is spread last, so typed notes given by the test replace the empty ones.
    const body = { chunkCount: talk.length, typedNotes: '', endedAt: this.service.now(), ...more }
    return who.call(`POST /v1/notes/${id}/finish`, body)
  }

  /** Puts a row where the person's own devices would; one with a time of deletion is gone. */
  async push(
    who: Someone,
    entity: 'folder' | 'note' | 'setting' | 'listen_item',
    id: string,
    columns: { deleted_at?: number } & Record<string, unknown>,
    workspaceId = who.session.workspaceId,
  ): Promise<void> {
    const at = this.service.now()
    const hlc = this.clock.next()
    // `columns` may override any default, even the owner. The row and the change around it carry
    // the same `hlc`.
    const row = {
      id,
      owner_id: who.id,
      created_at: at,
      updated_at: at,
      deleted_at: null,
      hlc,
      visibility: 'private',
      ...columns,
    }
    const op = columns.deleted_at ? 'delete' : 'upsert'
    const answer = await who.call<PushResponse>(`POST ${SYNC_PATHS.push}`, {
      changes: [{ entity, id, workspaceId, op, hlc, row }],
    })
    // A change can be turned down in an answer that otherwise succeeds, so this throws, or a test
    // would go on without its row.
    if (answer.results[0]!.status !== 'applied') throw new Error(JSON.stringify(answer))
  }
}
