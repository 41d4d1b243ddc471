import { strFromU8, unzipSync } from 'fflate'
import { expect, it } from 'vitest'
import { wordFile } from './word'

it('writes a note as a Word document', async () => {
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
  expect(xml.match(/Launch &amp; &lt;more&gt;/g)).toHaveLength(1)
  for (const part of ['<w:b/>', 'r:id=', '☒ ', 'code &lt;b&gt;', 'a control.', 'deep'])
    expect(xml).toContain(part)
  expect(xml).not.toMatch(/&(?!(?:amp|lt|gt|quot|apos);)/)
})
