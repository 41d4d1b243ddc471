/*
 * Each case hands the parser a whole answer and compares the complete list of blocks, so their
 * order, grouping and trimming all count, as does the fallback to a paragraph for half-written
 * marks.
 */
import { expect, test } from 'vitest'
import { parseChatMarkdown } from './parse'

test.each([
  [
    '# Plan\r\n1) Ask\r\n7. Tell\n\nTwo\n lines',
    [
      { kind: 'heading', text: 'Plan' },
      { kind: 'numbers', items: ['Ask', 'Tell'] },
      { kind: 'paragraph', lines: ['Two', ' lines'] },
    ],
  ],
  [
    '- one\n• two\n\n* three',
    [
      { kind: 'bullets', items: ['one', 'two'] },
      { kind: 'bullets', items: ['three'] },
    ],
  ],
  ['```ts\n- a\n\n b', [{ kind: 'code', lang: 'ts', code: '- a\n\n b' }]],
  [
    '```\nx\n``` \n##### five',
    [
      { kind: 'code', lang: '', code: 'x' },
      { kind: 'paragraph', lines: ['##### five'] },
    ],
  ],
  // Nothing that a model may write by mistake stops the parser.
  ['- ', [{ kind: 'paragraph', lines: ['- '] }]],
  [
    'a\n```c #\n3. \n# ',
    [
      { kind: 'paragraph', lines: ['a'] },
      { kind: 'paragraph', lines: ['```c #', '3. ', '# '] },
    ],
  ],
])('%j', (text, blocks) => {
  expect(parseChatMarkdown(text)).toEqual(blocks)
})

test('a very long answer is read at once', () => {
  const begin = process.cpuUsage()
  // The last line break leaves an empty line behind, which makes no block, so the 50,000 items
  // stay one list.
  expect(parseChatMarkdown('- a\n'.repeat(50_000))).toHaveLength(1)
  // CPU time comes in microseconds; unlike clock time it leaves out waiting.
  expect(process.cpuUsage(begin).user / 1000).toBeLessThan(500)
})
