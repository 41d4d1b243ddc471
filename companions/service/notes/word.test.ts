/*
 * Checks the Word export by unzipping the result, once by calling wordFile directly and once
 * through the route with a note long enough for the separate process.
 */
import { strFromU8, unzipSync } from 'fflate'
import { expect, it } from 'vitest'
import { SpeakingService } from '../../../tests/service'
import { WRITE_WORD, wordFile } from './word'

it('writes a note as a Word document', async () => {
  // Holds a real control character, and a quote nested 10,000 deep that must not break the
  // writing.
  const markdown = `# Launch & <more>

A **bold** word, a [link](https://example.com/?a=1&b=2) and a \u0001control.

- one
  - two
1. first
- [x] done

> quoted

\`\`\`
code <b>
\`\`\`
${'> '.repeat(10_000)}deep`
  const parts = unzipSync(await wordFile('Launch & <more>', markdown))
  const xml = strFromU8(parts['word/document.xml']!)
  // The first heading equals the title, so the title isn't written a second time.
  expect(xml.match(/Launch &amp; &lt;more&gt;/g)).toHaveLength(1)
  for (const part of ['<w:b/>', 'r:id=', '☒ ', 'code &lt;b&gt;', 'a control.', 'deep'])
    expect(xml).toContain(part)
  expect(xml).not.toMatch(/&(?!(?:amp|lt|gt|quot|apos);)/)
})

it('answers others while a long one is written', async () => {
  const service = await SpeakingService.start()
  const session = await service.ask('POST /test/sign-in', { email: 'anna@example.com' })
  const { accessToken } = (await session.json()) as { accessToken: string }
  const headers = { Authorization: `Bearer ${accessToken}` }
  // 8 × 4000 = 32,000 characters, above the 20,000 that are written in the service itself.
  const long = { title: 'Long', markdown: '**a** b '.repeat(4000) }
  const writing = service.ask('POST /v1/export/note.docx', long, headers)
  const goOn = await service.hold(WRITE_WORD)
  expect((await service.ask('GET /health')).ok).toBe(true)
  goOn()
  const written = new Uint8Array(await (await writing).arrayBuffer())
  expect(Object.keys(unzipSync(written))).toContain('word/document.xml')
  await service.close()
})
