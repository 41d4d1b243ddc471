/*
 * Reads sentences aloud as MP3, with the times of their words. Each sentence names its library,
 * which is opened when first asked for and then kept; `said` adds the length and moves the times
 * by the encoder's silence.
 */
import { refuse } from '../refusal'
import { work } from '../worker'
import { type Encode, type Library, type Said, said } from './library'
import type { Sentence } from './speaker'

/** Loaded here alone, so that the service starts where a library can't. */
const LIBRARIES: Record<Sentence['library'], () => Promise<Library>> = {
  flite: async () => new (await import('./flite')).Flite(),
  espeak: async () => new (await import('./espeak')).Espeak(),
}

/** What speaks, and what makes an MP3 of that. */
async function openLibrary(library: Sentence['library']): Promise<[Library, Encode]> {
  // Here one voice stands in for both libraries, whichever the sentence names.
  if (process.platform === 'win32') {
    const { encodePlainly, WindowsVoice } = await import('./windows')
    return [new WindowsVoice(), encodePlainly]
  }
  const encoder = new (await import('./mp3')).Mp3()
  return [await LIBRARIES[library](), (...samples) => encoder.encoded(...samples)]
}

/** The life of a speaking process. */
export function speak(): void {
  const open = async (library: Sentence['library']) => {
    // Guards the opening alone: the function it returns runs later, so what `say` throws isn't
    // turned into this refusal.
    try {
      const [voice, encode] = await openLibrary(library)
      return (text: string, speaker: string): Said => said(voice.say(text, speaker, encode))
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
    // The promise is kept before anything is awaited, so sentences that come while a library opens
    // share it.
    const voice = voices.get(library) ?? open(library)
    voices.set(library, voice)
    return (await voice)(text, speaker)
  })
}
