import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { gunzipSync } from 'node:zlib'
import { samplesOfWav } from '@ravvel/contract/wav'

export interface Said {
  words: string
  file: string
}

/** Where Debian's package `pocketsphinx-testdata` puts what people have read aloud. */
const FOLDER = '/usr/share/pocketsphinx/test/data'

/** Recordings of people with their words: sentences of a novel, and playing cards. */
export const PEOPLE: Said[] = [
  ['librivox', 'transcription'],
  ['cards', 'cards.transcription'],
].flatMap(([folder = '', transcription = '']) =>
  [...textOf(join(FOLDER, folder, transcription)).matchAll(/<s> (.+?) +<\/s> +\((.+)\)/g)].map(
    ([, words = '', name]) => ({ words, file: join(FOLDER, folder, `${name}.wav`) }),
  ),
)

/** Where `asterisk-core-sounds-en-g722` puts what a telephone says, and the words of it. */
const PROMPTS = '/usr/share/asterisk/sounds/en_US_f_Allison'
const WORDS = '/usr/share/doc/asterisk-core-sounds-en/core-sounds-en.txt.gz'
/** One in so many keeps a run short. */
const SAMPLE = 4

/** Sentences of a person on the telephone. Nothing is fitted to these either. */
export const ANNOUNCED: Said[] = [
  ...textOf(WORDS).matchAll(/^([\w/-]+): ((?:[^\s\d([]+ +){4,}[^\n\d([]+)$/gm),
]
  .map(([, name, words = '']) => ({ words, file: join(PROMPTS, `${name}.g722`) }))
  .filter(({ file }, index) => index % SAMPLE === 0 && existsSync(file))

export const samplesIn = (file: string): Int16Array =>
  samplesOfWav(
    file.endsWith('.wav')
      ? readFileSync(file)
      : execFileSync('ffmpeg', ['-v', 'error', '-f', 'g722', '-i', file, '-f', 'wav', '-']),
  )

/** The packages are missing where nobody could install them. */
function textOf(path: string): string {
  try {
    const file = readFileSync(path)
    return (path.endsWith('.gz') ? gunzipSync(file) : file).toString('utf8')
  } catch {
    return ''
  }
}
