/*
 * Turns the sound on a websocket into text while the person still speaks. A start message makes
 * the one turn a socket may have; binary frames then go through a decoder, where one is needed,
 * into the listening, whose callback sends partials and feeds the writing. At endStream the
 * decoder, the listening and the writing are finished in that order, and the final goes out.
 * Messages leave through `say`, which falls silent once the dictation is over, so a client gets no
 * more than one final or error.
 */
import { MAX_SESSION_MS } from '@ravvel/contract/segments'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import {
  type StreamClientMessage as Message,
  StreamClientMessage,
  type StreamContext,
  StreamFinal,
  type StreamServerMessage,
  type StreamStart,
} from '@ravvel/contract/stream'
import { refusalFrom, refuse, tooLong } from '../refusal'
import { type Caller, parsed } from '../router'
import type { Service } from '../service'
import { LiveDecoder } from '../speech/audio'
import { codeOf } from '../speech/model'
import { BYTES_PER_MS } from '../speech/pauses'
import type { Heard, Listening } from '../speech/phrases'
import { joined, languageOf, rawOf } from '../text/format'
import { asPart } from '../text/part'
import { Writing } from './writing'

const ACK_MS = 1000

/** Dictations that are understood while the person speaks. */
export function liveStream(service: Service): void {
  service.socket('GET /v1/dictation/stream', { auth: 'device' }, (socket, { caller }) => {
    service.recogniser.warm()
    let turn: Turn | undefined
    /** After a final, an error, a cancel or the close, nothing counts any more in either direction. */
    let over = false
    const say = (message: StreamServerMessage) => {
      if (!over) socket.send(JSON.stringify(message))
    }
    // The last message must go out before `over` is set, since `say` drops what comes later. The
    // close of the socket calls this again after a final, so stopping a turn has to bear
    // repetition.
    const end = (last?: StreamServerMessage) => {
      if (last) say(last)
      over = true
      turn?.stop()
    }
    const fail = (error: unknown) => {
      if (over) return
      const { code, message, reason } = refusalFrom(error, 'Live dictation')
      end({ type: 'error', code, message, ...(reason && { reason }) })
    }

    // Keyed by message type, so a new type in the contract does not compile until it has an entry
    // here.
    const take: { [T in Message['type']]: (message: Extract<Message, { type: T }>) => void | Promise<void> } =
      {
        start: (message) => {
          if (turn) refuse('conflict', 'This dictation has begun already')
          service.recogniser.expect(message)
          turn = new Turn(service, caller, message, say, fail)
        },
        // Only `finish` reads the context, so the latest update before it counts.
        context_update: ({ context }) => {
          if (turn) turn.around = context
        },
        endStream: async ({ durationMs }) => {
          if (!turn) refuse('bad_request', 'Start first')
          else end(await turn.finish(durationMs))
        },
        cancel: () => end(),
      }

    socket.on('message', async (data: Buffer, isBinary) => {
      if (over) return
      try {
        // Sound that arrives before the start is dropped, as there is no turn to hear it.
        if (isBinary) turn?.hear(data)
        else {
          const message = parsed(StreamClientMessage, data.toString('utf8'))
          await take[message.type](message as never)
        }
      } catch (error) {
        fail(error)
      }
    })
    socket.on('close', () => end())
  })
}

/** One dictation on a socket. */
class Turn {
  private readonly listening: Listening
  private readonly decoder: LiveDecoder | null
  private readonly writing: Writing
  /** What stands around the cursor. */
  around: StreamContext
  private receivedMs = 0
  private ackedMs = 0

  constructor(
    private readonly service: Service,
    caller: Caller,
    private readonly start: StreamStart,
    private readonly say: (message: StreamServerMessage) => void,
    private readonly fail: (error: unknown) => void,
  ) {
    this.around = start.context ?? {}
    this.writing = new Writing(service, caller, start)
    // The writing is made first because the callback reaches it, and the decoder last because its
    // samples go to the listening.
    this.listening = service.recogniser.listen((heard) => this.tellPartial(heard), start)
    this.decoder = decoderFor(start, (samples) => this.hearSamples(samples))
    say({ type: 'ready', sessionId: start.sessionId, asrMode: 'stream-buffer' })
  }

  hear(sound: Buffer): void {
    if (this.decoder) this.decoder.write(sound)
    else this.hearSamples(sound)
  }

  /**
   * The decoder finishes before the listening, as its samples reach the listening through
   * `hearSamples`. With a clock of 1000 at the call, 1300 after recognition and 1800 at the end,
   * the timings are 300, 500 and 800.
   */
  async finish(durationMs = this.receivedMs): Promise<StreamFinal> {
    const { now } = this.service
    const ended = now()
    await this.decoder?.finish()
    const phrases = await this.listening.finish()
    const recognised = now()
    const text = await this.writing.finish(phrases, durationMs)
    const typed = text.translatedTo ?? languageOf(phrases)
    const formatted = asPart(text.formatted, this.around, codeOf(typed) === 'en')
    return StreamFinal.parse({
      type: 'final',
      sessionId: this.start.sessionId,
      ...text,
      formatted,
      // No style begins a part of a sentence with a capital again.
      ownStyle: text.ownStyle || formatted !== text.formatted || undefined,
      durationMs: Math.round(durationMs),
      timings: {
        asrFinalizeMs: recognised - ended,
        formattingMs: now() - recognised,
        totalMs: now() - ended,
      },
    })
  }

  stop(): void {
    this.decoder?.stop()
    this.listening.stop()
    this.writing.stop()
  }

  private hearSamples(samples: Buffer): void {
    // Counts decoded samples, not the bytes on the socket, so compressed sound is measured by its
    // playing time.
    this.receivedMs += samples.length / BYTES_PER_MS
    if (this.receivedMs > MAX_SESSION_MS) this.fail(tooLong())
    this.listening.hear(samples)
    // Pieces of 400 ms are acknowledged at 1200 and then at 2400, because at 2000 only 800 ms are
    // new.
    if (this.receivedMs - this.ackedMs < ACK_MS) return
    this.ackedMs = this.receivedMs
    this.say({ type: 'ack', audioReceivedMs: Math.round(this.receivedMs) })
  }

  private tellPartial(heard: Heard): void {
    const { phrases, changing } = heard
    this.writing.hear(heard)
    const settled = rawOf(phrases)
    const text = joined([settled, changing])
    this.say({ type: 'partial', text, finalText: settled, nonFinalText: changing })
  }
}

/**
 * Null means that the sound already is what the recogniser takes: raw samples at SAMPLE_RATE.
 * Other raw rates are described to the decoder as 16-bit little-endian mono; for Ogg the stated
 * rate is not used.
 */
function decoderFor({ encoding, sampleRateHz }: StreamStart, onSamples: (samples: Buffer) => void) {
  if (encoding === 'ogg_opus') return new LiveDecoder(['-f', 'ogg'], onSamples)
  const raw = ['-f', 's16le', '-ar', String(sampleRateHz), '-ac', '1']
  return sampleRateHz === SAMPLE_RATE ? null : new LiveDecoder(raw, onSamples)
}
