import { writeSync } from 'node:fs'
import { Store } from '../index'

/** Writes for as long as somebody reads, and tells of each write once it was answered, of deletions also before. The test kills this process in the middle. */
const handle = Store.open(process.argv[2]!)
const scope = handle.localScope()
const tell = (line: object) => writeSync(1, `${JSON.stringify(line)}\n`)

const note = handle.addNote(scope, { kind: 'voice', title: 'n', bodyText: '', transcript: '' })
for (let n = 0; ; n++) {
  const text = `text ${n} ${'word '.repeat(n % 50)}`
  const { id } = handle.addDictation(scope, { rawText: text, formattedText: text, durationMs: n })
  tell({ added: id })
  if (n % 5 === 0) {
    tell({ deleting: id })
    handle.deleteDictation(String(id))
    tell({ deleted: id })
  }
  handle.updateNote(String(note.id), { bodyText: text })
  tell({ note: note.id, text })
}
