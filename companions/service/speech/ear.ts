import { BREATH_MS, BYTES_PER_MS, loudnessOf, quietestMs, type Speech, speechIn, WINDOW_MS } from './pauses'
import type { Heard, Phrase } from './phrases'
import { sentencesIn, type Written } from './sentences'
import { mayGoOn, together } from './together'

const SLICE_MS = 100

/**
 * A piece ends at a pause: after so much speech at one of 0.4 s, later at any. The longer it is, the better it is
 * understood, and the fewer sentences end where their speaker only thinks; but the longer that takes. A model that is
 * given more than half a minute repeats itself for ever.
 */
const LONG_MS = 7000
const LONGER_MS = 11_000
const LONGEST_MS = 16_000
const LONG_PAUSE_MS = 400
/** The first words of a quiet voice are kept until it is sure that somebody speaks. */
const SOFT_MS = 3000
/** Whoever is quiet for so long may have finished. */
const QUIET_MS = 120

/** The model was made for speech with a little silence around it; a second of it costs every tenth word. */
const AROUND_MS = 240
const LONGER_AROUND_MS = 440
/** A few words need more of it. */
const SHORT_MS = 3000
const BETWEEN_MS = 300
const LONGER_BETWEEN_MS = 500
/** So much of it is what was recorded there: soft ends of words are hard to tell from silence. */
const EDGE_MS = 160

/** The model ends each piece with a stop. So much from both sides of a cut, read together, tells whether it belongs there. */
const BEFORE_CUT_MS = 3000
const AFTER_CUT_MS = 1500

/** A part of a recording, and where in it somebody speaks. */
interface Piece {
  sound: Buffer
  loudness: number[]
  speech: Speech[]
  startMs: number
}

/** What is made of the open piece: of the speech up to some moment, when so much had been heard. */
interface Reading {
  heardMs: number
  spokenUntilMs: number
  said: Promise<Phrase[]>
}

/**
 * Hears a recording with a model that takes whole pieces: cuts it at pauses, and reads ahead in each of them, so that
 * nothing is left to do when the person stops.
 */
export class Ear {
  private sound = Buffer.alloc(0)
  private loudness: number[] = []
  /** Where the open piece begins. */
  private startMs = 0
  private readonly pieces: Promise<Phrase[]>[] = []
  private readonly settled: Phrase[][] = []
  /** What was understood on both sides of the cut before a piece, where a sentence may go on over it. */
  private readonly across: string[] = []
  /** The last words before the open piece, and what was understood there. */
  private before: Buffer = Buffer.alloc(0)
  private acrossLast: Promise<string> | null = null
  private last: Reading | null = null
  private isReading = false
  private changing = ''

  constructor(
    private readonly read: (samples: Buffer) => Promise<string>,
    /** Whoever waits for the text so far. */
    private readonly onHeard?: (heard: Heard) => void,
    private readonly answerPauseMs = Number.POSITIVE_INFINITY,
  ) {}

  hear(samples: Uint8Array): void {
    this.sound = Buffer.concat([this.sound, samples])
    for (let slice = this.nextSlice(); slice.length > 0; slice = this.nextSlice()) {
      this.loudness.push(...slice)
      this.endPiece()
    }
    this.readAhead()
  }

  async finish(): Promise<Phrase[]> {
    const speech = speechIn(this.loudness)
    if (speech.length > 0) this.cut(this.heardMs, speech)
    const phrases = together(await Promise.all(this.pieces), this.across, this.answerPauseMs)
    return phrases.map((phrase, index) => {
      const next = phrases[index + 1]
      return next ? { ...phrase, pauseMs: Math.max(0, next.startMs! - phrase.endMs!) } : phrase
    })
  }

  /** How much of the open piece is here. */
  private get heardMs(): number {
    return this.loudness.length * WINDOW_MS
  }

  private nextSlice(): number[] {
    const from = this.heardMs * BYTES_PER_MS
    return loudnessOf(this.sound.subarray(from, from + SLICE_MS * BYTES_PER_MS))
  }

  private endPiece(): void {
    const speech = speechIn(this.loudness)
    const last = speech.at(-1)
    if (!last) {
      this.forget(this.heardMs - SOFT_MS)
      return
    }
    const spokenMs = spokenMsIn(speech)
    const quietMs = this.heardMs - last.toMs
    // Nobody who waits for their text shall wait for this, too.
    if (this.onHeard && this.pieces.length > 0 && spokenMs >= AFTER_CUT_MS)
      this.acrossLast ??= this.read(this.aroundCut(speech))
    const isLong = spokenMs >= LONG_MS && quietMs >= (spokenMs >= LONGER_MS ? BREATH_MS : LONG_PAUSE_MS)
    if (isLong || quietMs >= this.answerPauseMs) this.cut(last.toMs + quietMs / 2, speech)
    else if (spokenMs >= LONGEST_MS) {
      const atMs = quietestMs(this.loudness, this.heardMs - LONG_MS, this.heardMs)
      this.cut(atMs, speechIn(this.loudness.slice(0, atMs / WINDOW_MS)))
    }
  }

  private cut(atMs: number, speech: Speech[]): void {
    const { last, pieces, settled, across, acrossLast } = this
    const isRead = last && speech.at(-1)!.toMs <= last.heardMs && last.spokenUntilMs <= atMs
    const said = isRead ? last.said : this.understood(this.open(speech))
    const around = this.aroundCut(speech)
    const index = pieces.length
    const piece = said.then(async (phrases) => {
      if (index > 0 && mayGoOn(phrases)) across[index] = await (acrossLast ?? this.read(around))
      return phrases
    })
    pieces.push(piece)
    void piece.then((phrases) => {
      settled[index] = phrases
      this.tell()
    })
    const { toMs } = speech.at(-1)!
    this.before = gathered(this.sound, within(speech, toMs - BEFORE_CUT_MS, toMs), BETWEEN_MS, AROUND_MS)
    this.acrossLast = null
    this.last = null
    this.changing = ''
    this.forget(atMs)
  }

  private aroundCut(speech: Speech[]): Buffer {
    const { fromMs } = speech[0]!
    const after = within(speech, fromMs, fromMs + AFTER_CUT_MS)
    return Buffer.concat([this.before, gathered(this.sound, after, BETWEEN_MS, AROUND_MS)])
  }

  private forget(untilMs: number): void {
    const windows = Math.floor(untilMs / WINDOW_MS)
    if (windows <= 0) return
    this.sound = this.sound.subarray(windows * WINDOW_MS * BYTES_PER_MS)
    this.loudness = this.loudness.slice(windows)
    this.startMs += windows * WINDOW_MS
  }

  private open(speech: Speech[]): Piece {
    const { sound, loudness, startMs } = this
    return { sound, loudness, speech, startMs }
  }

  /** Reads the open piece whenever its speaker has paused; one time after the other. */
  private readAhead(): void {
    if (!this.onHeard || this.isReading) return
    const speech = speechIn(this.loudness)
    const spokenUntilMs = speech.at(-1)?.toMs ?? 0
    if (spokenUntilMs <= (this.last?.heardMs ?? 0) || this.heardMs - spokenUntilMs < QUIET_MS) return
    const reading = { heardMs: this.heardMs, spokenUntilMs, said: this.understood(this.open(speech)) }
    this.last = reading
    this.isReading = true
    void reading.said.then((phrases) => {
      this.isReading = false
      if (this.last === reading) {
        this.changing = phrases.map(({ text }) => text).join(' ')
        this.tell()
      }
      this.readAhead()
    })
  }

  /** What was cut off and isn't settled yet would be missing, so that the text waits for it. */
  private tell(): void {
    if (Object.keys(this.settled).length === this.pieces.length)
      this.onHeard?.({ phrases: together(this.settled, this.across), changing: this.changing })
  }

  /** Typing or a breath before the first word can leave a whole piece without any: then each half is read alone. */
  private async understood(piece: Piece, tries = HALVED): Promise<Phrase[]> {
    const { speech, startMs } = piece
    const text = await this.textOf(piece)
    if (text || tries === 0) return phrasesIn(text, speech, startMs)
    return together(await Promise.all(halvesOf(piece).map((half) => this.understood(half, tries - 1))))
  }

  /** Without words or marks, a text is asked for once more: with longer silences, they mostly come. */
  private async textOf({ sound, speech }: Piece): Promise<string> {
    const aroundMs = spokenMsIn(speech) < SHORT_MS ? LONGER_AROUND_MS : AROUND_MS
    const text = await this.read(gathered(sound, speech, BETWEEN_MS, aroundMs))
    if (MARK.test(text) || (text && text.split(' ').length < FEW_WORDS)) return text
    return (await this.read(gathered(sound, speech, LONGER_BETWEEN_MS, LONGER_AROUND_MS))) || text
  }
}

/** How often that is done. */
const HALVED = 2
/** What is shorter is a step or a knock, which a model may take for a word. */
const WORD_MS = 300

/** A piece in two, cut in its longest pause; without one, where it is quietest. */
function halvesOf({ sound, loudness, speech, startMs }: Piece): Piece[] {
  const [pause] = pausesIn(speech).toSorted((a, b) => b.toMs - b.fromMs - (a.toMs - a.fromMs))
  const [fromMs, toMs] = [speech[0]!.fromMs, speech.at(-1)!.toMs]
  const edgeMs = (toMs - fromMs) / 4
  const atMs = pause ? (pause.fromMs + pause.toMs) / 2 : quietestMs(loudness, fromMs + edgeMs, toMs - edgeMs)
  const part = (fromMs: number, toMs: number): Piece => ({
    sound: sound.subarray(fromMs * BYTES_PER_MS, toMs * BYTES_PER_MS),
    loudness: loudness.slice(fromMs / WINDOW_MS, toMs / WINDOW_MS),
    speech: within(speech, fromMs, toMs).map((it) => ({
      fromMs: it.fromMs - fromMs,
      toMs: it.toMs - fromMs,
    })),
    startMs: startMs + fromMs,
  })
  return [part(0, atMs), part(atMs, loudness.length * WINDOW_MS)].filter(
    (half) => spokenMsIn(half.speech) >= WORD_MS,
  )
}

const MARK = /[.,?!]/
const FEW_WORDS = 7

/** The speech alone, with little of the silence between. */
function gathered(sound: Buffer, speech: Speech[], betweenMs: number, aroundMs: number): Buffer {
  const wholeMs = Math.floor(sound.length / BYTES_PER_MS)
  const parts = speech.map(({ fromMs, toMs }, index) => {
    const [before, after] = [speech[index - 1], speech[index + 1]]
    const start =
      fromMs - (before ? Math.min(betweenMs, fromMs - before.toMs) / 2 : Math.min(EDGE_MS, fromMs))
    const end =
      toMs + (after ? Math.min(betweenMs, after.fromMs - toMs) / 2 : Math.min(EDGE_MS, wholeMs - toMs))
    return sound.subarray(start * BYTES_PER_MS, end * BYTES_PER_MS)
  })
  const silence = (recordedMs: number) =>
    Buffer.alloc((aroundMs - Math.min(EDGE_MS, recordedMs)) * BYTES_PER_MS)
  return Buffer.concat([silence(speech[0]!.fromMs), ...parts, silence(wholeMs - speech.at(-1)!.toMs)])
}

const spokenMsIn = (speech: Speech[]): number =>
  speech.reduce((sum, { fromMs, toMs }) => sum + toMs - fromMs, 0)

const within = (speech: Speech[], fromMs: number, toMs: number): Speech[] =>
  speech
    .map((it) => ({ fromMs: Math.max(it.fromMs, fromMs), toMs: Math.min(it.toMs, toMs) }))
    .filter((it) => it.toMs > it.fromMs)

const pausesIn = (speech: Speech[]): Speech[] =>
  speech.slice(1).map(({ fromMs }, index) => ({ fromMs: speech[index]!.toMs, toMs: fromMs }))

/** The model forgets capitals after a pause: in "It rained. we stayed" and "No i forgot", but not in "9 a.m. today". */
const FORGOTTEN = /(?<=\p{L}{2}[.?!] )\p{Ll}|\bi\b(?!\.\p{L})/gu
const capital = (letter: string) => letter.toUpperCase()

/** A phrase for each sentence. A piece tells no times, so each word has its share, and sentences begin after pauses. */
function phrasesIn(text: string, speech: Speech[], startMs: number): Phrase[] {
  const phrases = sentencesIn(shared(text.replace(FORGOTTEN, capital), speech))
  const pauses = pausesIn(speech)
  const shares = phrases.map(({ startMs }) => startMs!)
  const distance = (atMs: number, { fromMs, toMs }: Speech) =>
    Math.min(Math.abs(fromMs - atMs), Math.abs(toMs - atMs))
  phrases.forEach((phrase, index) => {
    const before = phrases[index - 1]
    const toMine = (pause: Speech) => distance(shares[index]!, pause)
    const nearest = pauses.toSorted((a, b) => toMine(a) - toMine(b))[0]
    if (!before || !nearest || toMine(nearest) > NEAR_MS) return
    // Only one sentence begins there.
    if (shares.slice(1).some((atMs) => distance(atMs, nearest) < toMine(nearest))) return
    before.endMs = nearest.fromMs
    phrase.startMs = nearest.toMs
  })
  const last = phrases.at(-1)
  if (last) last.endMs = speech.at(-1)!.toMs
  return phrases.map((phrase) => ({
    ...phrase,
    startMs: startMs + phrase.startMs!,
    endMs: startMs + phrase.endMs!,
    language: 'en',
  }))
}

const NEAR_MS = 800

/** The words of a text with the time that each may have, by its place. */
function shared(text: string, speech: Speech[]): Written {
  const spokenMs = spokenMsIn(speech)
  const tokens = text.trim().match(/\s*\S+/g) ?? []
  let length = 0
  const timestamps = tokens.map((token) => {
    let restMs = (spokenMs * length) / text.length
    length += token.length
    for (const { fromMs, toMs } of speech) {
      if (restMs < toMs - fromMs) return (fromMs + restMs) / 1000
      restMs -= toMs - fromMs
    }
    return speech.at(-1)!.toMs / 1000
  })
  return { tokens, timestamps }
}
