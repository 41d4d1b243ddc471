import { refuse } from '../refusal'
import { work } from '../worker'
import type { Said, Sentence, SpokenWord } from './speaker'

/** What a library makes of a sentence: 16-bit samples, mono. */
export interface Sound {
  samples: Uint8Array
  rate: number
  words: SpokenWord[]
}

interface Library {
  say(text: string, speaker: string): Sound
}

/** Loaded here alone, so that the service starts where a library can't. */
const LIBRARIES: Record<Sentence['library'], () => Promise<Library>> = {
  flite: async () => new (await import('./flite')).Flite(),
  espeak: async () => new (await import('./espeak')).Espeak(),
}

/** The life of a speaking process. */
export function speak(): void {
  const encoder = import('./mp3')
  const open = async (library: Sentence['library']) => {
    try {
      const { Mp3, MP3_BYTES_PER_MS, MP3_DELAY_MS } = await encoder
      const [mp3, voice] = [new Mp3(), await LIBRARIES[library]()]
      return (text: string, speaker: string): Said => {
        const { samples, rate, words } = voice.say(text, speaker)
        const sound = mp3.encoded(samples, rate)
        const heard = words.map((word) => ({
          ...word,
          fromMs: word.fromMs + MP3_DELAY_MS,
          toMs: word.toMs + MP3_DELAY_MS,
        }))
        return { mp3: sound, ms: sound.length / MP3_BYTES_PER_MS, words: heard }
      }
    } catch (error) {
      const why = error instanceof Error ? error.message : String(error)
      return refuse(
        'not_configured',
        `Nothing can be read aloud here: ${why}. Install Debian’s packages flite, espeak-ng and ffmpeg.`,
      )
    }
  }
  const voices = new Map<Sentence['library'], ReturnType<typeof open>>()
  work<Sentence, Said>(async ({ text, library, speaker }) => {
    const voice = voices.get(library) ?? open(library)
    voices.set(library, voice)
    return (await voice)(text, speaker)
  })
}
