/*
 * Feeds made-up tones and silence through the speech meter, the segmenter, the sound clock, both
 * recorders and the WAV files, and checks times and levels in what comes out. No sound device is
 * needed: fake ones hand their listener to the test, which then plays the part of the microphone.
 * One meeting test runs in real time, the other on fake timers. Recordings go to temporary folders
 * that are removed after each group.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { SAMPLE_RATE, SpeechMeter } from '@ravvel/contract/speech'
import { lanesOfWav } from '@ravvel/contract/wav'
import { afterAll, describe, expect, it, onTestFinished, vi } from 'vitest'
import { type CaptureListener, COMPUTER_SOUND, type Sound } from '../system'
import { Cues } from './cues'
import { MeetingRecorder } from './meeting'
import { Recorder } from './recorder'
import { Segmenter } from './segments'
import { SoundClock } from './sound-clock'
import { readSpeech, WavFile, writeWav } from './wav'

/** A tone of so many seconds, as loud as so many dB below full scale. */
function tone(seconds: number, db: number): Int16Array {
  // The level is meant as RMS, and a sine peaks at √2 times that: -20 dB gives 32768 × 0.1 ×
  // 1.414, about 4634. Above about -3 dB the peak would no longer fit into 16 bits.
  const height = 32_768 * 10 ** (db / 20) * Math.SQRT2
  return Int16Array.from({ length: seconds * SAMPLE_RATE }, (_, index) =>
    Math.round(height * Math.sin(index / 3)),
  )
}

const silence = (seconds: number) => new Int16Array(seconds * SAMPLE_RATE)

const joined = (...parts: Int16Array[]) => Int16Array.from(parts.flatMap((part) => [...part]))

describe('what counts as speech', () => {
  const speechIn = (samples: Int16Array) => {
    const meter = new SpeechMeter()
    meter.hear(samples)
    return { ms: meter.speechMs, ...meter.take() }
  }

  it('is any 20 ms at -50 dB, wherever they begin', () => {
    // The tone lasts from 507 to 528 ms, so it fills no whole block of a 20 ms grid that starts at
    // 0.
    expect(speechIn(joined(silence(0.507), tone(0.021, -49), silence(0.5))).ms).toBeGreaterThan(0)
    expect(speechIn(tone(3, -51))).toMatchObject({ ms: 0, speech: false })
    expect(speechIn(silence(1))).toEqual({ ms: 0, speech: false, db: -120 })
  })

  it('is measured as it is heard', () => {
    // The level is that of the tone alone; averaged over all four seconds it would be about 3 dB
    // lower.
    const { ms, db } = speechIn(joined(silence(1), tone(2, -20), silence(1)))
    expect(db).toBeCloseTo(-20, 0)
    expect(Math.abs(ms - 2000)).toBeLessThan(25)
  })
})

describe('segments', () => {
  const cutsOf = (samples: Int16Array, maxSeconds?: number) => {
    const segmenter = new Segmenter(maxSeconds)
    const cuts = []
    // Pieces of 333 samples arrive out of step with the tones, as sound from a device may.
    for (let at = 0; at < samples.length; at += 333)
      cuts.push(...segmenter.add(samples.subarray(at, at + 333)))
    return [...cuts, ...segmenter.finish()].map((cut) => ({
      from: cut.startMs / 1000,
      to: cut.startMs / 1000 + cut.samples.length / SAMPLE_RATE,
    }))
  }

  it('end in the first pause after six seconds and lose nothing', () => {
    // The pause lies between 6.6 and 7.1 s, so the first cut has to end inside it, and the second
    // runs to the end at 10.1 s.
    const [first, second, ...rest] = cutsOf(joined(tone(6.6, -20), silence(0.5), tone(3, -20)))
    expect(rest).toEqual([])
    expect(first!.from).toBe(0)
    expect(first!.to).toBeGreaterThan(6.6)
    expect(first!.to).toBeLessThan(7.1)
    expect(second!.from).toBeCloseTo(first!.to, 2)
    expect(second!.to).toBeCloseTo(10.1, 2)
  })

  it('end at the quietest moment when there is no pause', () => {
    // The stretch from 7 to 7.3 s is quieter but still well above the -50 dB of speech, so it is
    // no pause.
    const [first] = cutsOf(joined(tone(7, -20), tone(0.3, -35), tone(5, -20)))
    expect(first!.to).toBeGreaterThan(7)
    expect(first!.to).toBeLessThan(7.3)
  })

  it('leave silence out', () => {
    expect(cutsOf(silence(30))).toEqual([])
    const cuts = cutsOf(joined(tone(1, -20), silence(20), tone(1, -20)))
    expect(cuts).toHaveLength(2)
    // The start of a cut counts the silence left out before it: 1 + 20 + 1 seconds.
    expect(cuts[1]!.to).toBeCloseTo(22, 2)
  })
})

it('knows when sound was heard that had to wait', () => {
  const clock = new SoundClock()
  // Each piece holds 20 ms, so the one arriving at 1020 was heard from 1000 on. The last three
  // come in a burst after a delay and still follow one another by 20 ms, from 1040.
  const arrivals = [1020, 1041, 2500, 2501, 2502]
  const heard = arrivals.map((at) => Math.round(clock.next(SAMPLE_RATE / 50, at)))
  expect(heard).toEqual([1000, 1020, 1040, 1060, 1080])
})

describe('a dictation', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-dictation-'))
  afterAll(() => rmSync(folder, { recursive: true }))

  it('ends with a tone when nothing is recorded any more, unless it began without one', async () => {
    const told: string[] = []
    let ears!: CaptureListener
    // Notes tones and the closing of the device in the order they happen.
    const sound = {
      capture: (device: string | null, listener: CaptureListener) => {
        ears = listener
        return { device, isBluetooth: false, stop: async () => void told.push('closed') }
      },
      play: () => void told.push('tone'),
    } as Partial<Sound> as Sound
    const cues = new Cues(sound)
    const recorder = new Recorder({
      sound,
      say: () => {},
      chosenDevice: () => null,
      startCue: () => cues.play('start'),
      endCue: () => cues.playEnd(),
    })
    const record = async (wanted: { startCue?: boolean; maxSeconds?: number }) => {
      told.length = 0
      const started = recorder.start({ path: join(folder, 'said.wav'), ...wanted })
      // Sound is given before start is awaited, so start has to open the device before it first
      // waits for anything.
      ears.samples(tone(1, -20), 0)
      await started
      // With a limit of one second, the tone alone has to end the recording.
      if (!wanted.maxSeconds) await recorder.stop(0)
      return told.join(' ')
    }
    // The device closes before the second tone, which therefore cannot be recorded.
    expect(await record({})).toBe('tone closed tone')
    expect(await record({ maxSeconds: 1 })).toBe('tone closed tone')
    expect(await record({ startCue: false })).toBe('closed')
    cues.setEnabled(false)
    expect(await record({})).toBe('closed')
  })
})

describe('a meeting', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-meeting-'))
  afterAll(() => rmSync(folder, { recursive: true }))

  it('keeps what was said when the helper has to go', async () => {
    const micSourceFile = join(folder, 'said.wav')
    writeWav(micSourceFile, tone(5, -20))
    const recorder = new MeetingRecorder({ sound: {} as Sound, say: () => {}, chosenDevice: () => null })
    // The sound is an empty object, as the speech comes from a file.
    await recorder.start({ dir: folder, micSourceFile })
    await pause(900)
    await recorder.close()
    await pause(250)
    const samples = readSpeech(join(folder, 'm0.wav'))
    expect(samples.length / SAMPLE_RATE).toBeGreaterThan(0.85)
    // A file filled up with silence would pass the check of its length.
    expect(samples.every((sample) => sample === 0)).toBe(false)
  })

  // The other side is held up from 3 to 7 s, so what it says at 4 and 6 s may land late and is
  // only counted. In the longer case the beginning at 8 s is left open too, and from 12 s on it
  // has to be on time.
  it.each([
    ['is on time again soon', 20, [0, 2, 12, 14, 16, 18]],
    ['loses nothing when it ends before', 8, [0, 2]],
  ])('whose other side was held up for four seconds %s', async (_name, seconds, onTime) => {
    // The clock behind performance is faked along with the timers, so both advance together by the
    // steps below.
    vi.useFakeTimers({
      toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout', 'performance'],
    })
    onTestFinished(() => void vi.useRealTimers())
    const ears = new Map<string | null, CaptureListener>()
    const capture = (device: string | null, listener: CaptureListener) => {
      ears.set(device, listener)
      return { device, isBluetooth: false, stop: async () => {} }
    }
    const sound = { capture, isBuiltIn: async () => true } as Partial<Sound> as Sound
    const recorder = new MeetingRecorder({ sound, say: () => {}, chosenDevice: () => null })
    const started = recorder.start({ dir: folder, prefix: 'late', segmentSeconds: 60, system: true })
    // Both sides speak for a second, and are quiet for another.
    const said = joined(...Array.from({ length: seconds / 2 }, () => [tone(1, -20), silence(1)]).flat())
    const step = SAMPLE_RATE / 50
    let held = 0
    // Lets start get as far as opening both devices, whose listeners are needed in the loop.
    await vi.advanceTimersByTimeAsync(0)
    for (let at = 0; at < said.length; at += step) {
      const isHeldUp = at >= 3 * SAMPLE_RATE && at < 7 * SAMPLE_RATE
      ears.get(null)!.samples(said.subarray(at, at + step), 0)
      // The first piece after the delay brings everything since the third second at once, a little
      // over four seconds of sound.
      if (!isHeldUp) ears.get(COMPUTER_SOUND)!.samples(said.subarray(held, at + step), 0)
      if (!isHeldUp) held = at + step
      await vi.advanceTimersByTimeAsync(20)
    }
    await started
    await recorder.stop()
    const [mine, theirs] = lanesOfWav(readFileSync(join(folder, 'late0.wav')), 2).map(beginnings)
    expect(mine).toEqual(Array.from({ length: seconds / 2 }, (_, at) => 2 * at))
    // No beginning may be lost, and no gap may split one stretch of speech into two.
    expect(theirs).toHaveLength(seconds / 2)
    expect(theirs).toEqual(expect.arrayContaining(onTime))
  })
})

/** At which seconds somebody begins to speak after a silence. */
function beginnings(samples: Int16Array): number[] {
  // A loud sine also passes through zero, so a single sample tells nothing; 100 samples cover
  // about five of its periods.
  const isLoud = (at: number) => samples.subarray(at, at + 100).some((it) => Math.abs(it) > 1000)
  const step = SAMPLE_RATE / 100
  const places = Array.from({ length: samples.length / step }, (_, index) => index * step)
  // A place counts when it is loud and the one 10 ms before is not, or when it is the very first.
  // Times are rounded to half seconds, so 2.01 s becomes 2.
  return places
    .filter((at) => isLoud(at) && !(at >= step && isLoud(at - step)))
    .map((at) => Math.round((2 * at) / SAMPLE_RATE) / 2)
}

describe('recordings on disk', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-wav-'))
  afterAll(() => rmSync(folder, { recursive: true }))

  it('can be read at every moment, also when nobody closes them', () => {
    const path = join(folder, 'open.wav')
    const file = new WavFile(path)
    file.write(tone(0.5, -20))
    file.write(tone(0.5, -20))
    expect(readSpeech(path)).toEqual(joined(tone(0.5, -20), tone(0.5, -20)))
    // One second of 16-bit samples takes two bytes each, after a header of 44 bytes.
    expect(readFileSync(path).length).toBe(44 + 2 * SAMPLE_RATE)
    file.close()
  })

  it('are heard as one channel', () => {
    const path = join(folder, 'stereo.wav')
    const file = new WavFile(path, 2)
    // The samples of both channels alternate; reading keeps the first channel and drops the nines
    // of the second.
    file.write(Int16Array.from([1, 9, 2, 9, 3, 9]))
    file.close()
    expect([...readSpeech(path)]).toEqual([1, 2, 3])
  })
})
