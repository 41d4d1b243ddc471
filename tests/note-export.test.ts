/*
 * Writes one long note, exports it as Markdown, PDF and Word, and copies it to the clipboard.
 * Besides the results it checks what stays behind: no extra window and no HTML file in the data
 * folder.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { LocalNote } from '../src/shared/records/notes'
import type { Result } from '../src/shared/records/result'
import { startApp } from './control'
import { SpeakingService } from './service'

it('a note becomes a file of every kind, and leaves none behind', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-note-export-'))
  const service = await SpeakingService.start()
  // The path ends in `.txt`, but the files are expected as `Plan.md`, `Plan.pdf` and `Plan.docx`:
  // the format replaces the ending.
  const env = { RAVVEL_EXPORT_PATH: join(folder, 'Plan.txt') }
  const app = await startApp({ fake: false, settings: { serviceUrl: service.address }, env })
  try {
    await app.openApp('home')
    const ask = <T>(call: string, ...args: unknown[]) =>
      app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
    // Longer than any address could be.
    const typed = `# Plan\n\n- [x] 会議 **now**\n\n${'<script>alert(1)</script> and so on. '.repeat(5000)}`
    // The repeated sentence has 37 characters, so 5000 of them make 185,000; the slice keeps the
    // first 49,000, heading included.
    const { id } = (await ask<LocalNote | null>('notes.createQuickNote', { typed: typed.slice(0, 49_000) }))!

    const windows = () => app.inMain<number>('return electron.BrowserWindow.getAllWindows().length')
    const before = await windows()
    // Each format is known by its first bytes; a Word document is a ZIP archive, which begins with
    // PK. Reading as latin1 turns each byte into one character, so binary files compare correctly.
    for (const [format, start] of Object.entries({ md: '# Plan', pdf: '%PDF-', docx: 'PK' })) {
      const answer = await ask<Result<{ path: string }>>('notes.exportNote', id, format)
      expect(answer).toEqual({ ok: true, path: join(folder, `Plan.${format}`) })
      expect(readFileSync(join(folder, `Plan.${format}`), 'latin1').slice(0, start.length)).toBe(start)
    }
    // A window opened for an export must be closed again by now.
    expect(await windows()).toBe(before)
    expect(readdirSync(app.dataDir).filter((name) => name.endsWith('.html'))).toEqual([])

    await ask('notes.copyEnhanced', id)
    expect(await app.inMain('return (await electron.clipboard.read())[0].types')).toEqual([
      'text/plain',
      'text/html',
    ])
    // The text holds `5\*3`, an escaped star. As plain text it loses the backslash and the bold
    // marks but keeps the dash of the list.
    await ask('notes.copyText', '- 5\\*3 **now**')
    expect(await app.inMain('return electron.clipboard.readText()')).toBe('- 5*3 now')
  } finally {
    await app.quit()
    await service.close()
    rmSync(folder, { recursive: true, force: true })
  }
})
