import { readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Where Debian's package `pocketsphinx-testdata` puts what people have read aloud. */
const FOLDER = '/usr/share/pocketsphinx/test/data'

/** Recordings of people with their words: sentences of a novel, and playing cards. */
export const PEOPLE: { file: string; words: string }[] = [
  ['librivox', 'transcription'],
  ['cards', 'cards.transcription'],
].flatMap(([folder = '', transcription = '']) =>
  [...textOf(join(FOLDER, folder, transcription)).matchAll(/<s> (.+?) +<\/s> +\((.+)\)/g)].map(
    ([, words = '', name]) => ({ words, file: join(FOLDER, folder, `${name}.wav`) }),
  ),
)

/** The package is missing where nobody could install it. */
function textOf(path: string): string {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return ''
  }
}
