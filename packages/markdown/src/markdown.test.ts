/*
 * Tests the package through its public functions: reading Markdown, writing it as HTML, Markdown
 * and plain text, and guessing whether pasted text is Markdown or code. The reading tests go
 * through html, so one expected string covers parser and writer together. Besides the tables of
 * cases, a run of random texts checks that what was written reads the same again, and the last
 * table limits the processor time for extreme repetition.
 */
import { expect, it } from 'vitest'
import { Chance } from '../../../scripts/random-runs'
import {
  type Block,
  docToMarkdown,
  docToText,
  looksLikeCode,
  looksLikeMarkdown,
  markdownToDoc,
  markdownToHtml,
  type parseInline,
  stripMarkdown,
} from '.'

/** Read-only HTML says in one line what a document holds. Lists and quotes all run as their text does. */
const html = (markdown: string) =>
  markdownToHtml(markdown, { interactive: false }).replace(/<(ul|ol|blockquote) dir="auto"/g, '<$1')
/**
 * The attributes must stand exactly as inlineHtml writes them, since whole strings are compared.
 */
const link = (href: string, label = href) =>
  `<a href="${href}" target="_blank" rel="noopener noreferrer nofollow">${label}</a>`

// Single line breaks survive as <br>, headings below the third level become h3, and a change from
// "-" to "*" doesn't begin a new list, as both signs make the same kind.
it.each([
  ['', '<p></p>'],
  ['#### Plan', '<h3>Plan</h3>'],
  ['#Plan', '<p>#Plan</p>'],
  ['one\ntwo', '<p>one<br>two</p>'],
  ['one\r\n\r\n\r\ntwo', '<p>one</p><p>two</p>'],
  ['one\n\n\n\ntwo', '<p>one</p><p></p><p>two</p>'],
  ['\n\none\n\n', '<p></p><p>one</p>'],
  ['- - -', '<hr>'],
  [
    '> one\n>\n> > two\nthree',
    '<blockquote><p>one</p><blockquote><p>two</p></blockquote></blockquote><p>three</p>',
  ],
  [
    '~~~ts\n  a < b\n```\n~~~~ \nend',
    '<pre><code class="language-ts">  a &lt; b\n```</code></pre><p>end</p>',
  ],
  ['2024. Good\n7) Better', '<ol start="2024"><li><p>Good</p></li><li><p>Better</p></li></ol>'],
  ['- one\n\n- two', '<ul><li><p>one</p></li></ul><ul><li><p>two</p></li></ul>'],
  [
    '- one\n\tmore\n\n  last\n  1. in\n* two',
    '<ul><li><p>one<br>more</p><p>last</p><ol><li><p>in</p></li></ol></li><li><p>two</p></li></ul>',
  ],
  [
    '- [X] done\n  - [ ] open',
    '<ul data-type="taskList"><li data-type="taskItem" data-checked="true"><label><input type="checkbox" checked="checked" disabled><span></span></label><div><p>done</p><ul data-type="taskList"><li data-type="taskItem" data-checked="false"><label><input type="checkbox" disabled><span></span></label><div><p>open</p></div></li></ul></div></li></ul>',
  ],
])('reads the blocks of %j', (markdown, expected) => expect(html(markdown)).toBe(expected))

// Each piece of text is wrapped by itself, so "**bold *both***" gives two strong elements side by
// side rather than one around an em. Code drops the marks around it, and inside a link it is the
// code mark that goes.
it.each([
  ['**bold *both***', '<strong>bold </strong><strong><em>both</em></strong>'],
  ['*a **b***', '<em>a </em><strong><em>b</em></strong>'],
  ['**bold `code`** ~~gone~~', '<strong>bold </strong><code>code</code> <s>gone</s>'],
  ['`` a`b `` `open', '<code>a`b</code> `open'],
  ['a/__init__.py, __pycache__/, def __init__(x)', 'a/__init__.py, __pycache__/, def __init__(x)'],
  ['snake_case_name __init__', 'snake_case_name <strong>init</strong>'],
  ['2 * 3 * 4, * a*, Name: ________', '2 * 3 * 4, * a*, Name: ________'],
  ['\\*no\\* \\n', '*no* \\n'],
  [
    '*one `*` [*](https://a.b) end*',
    `<em>one </em><code>*</code><em> </em>${link('https://a.b', '<em>*</em>')}<em> end</em>`,
  ],
  ['see (https://a.b/c_(d)).', `see (${link('https://a.b/c_(d)')}).`],
  ['xhttps://a.b https:///', 'xhttps://a.b https:///'],
  ['[the `file` [1]](https://a.b)', link('https://a.b', 'the file [1]')],
  ['[mail](mailto:a@b.c) [ftp](ftp://a.b)', `${link('mailto:a@b.c', 'mail')} [ftp](ftp://a.b)`],
])('reads the marks of %j', (markdown, expected) => expect(html(markdown)).toBe(`<p>${expected}</p>`))

it.each([
  '[x](javascript:alert(1))',
  '[x](https://a.b/"onmouseover="alert(1))',
  '<img src=x onerror=alert(1)>',
  '```"><img/src=x/onerror=alert(1)>\n```',
  '**<script>**alert(1)',
])('lets nothing out of its quotes or brackets: %s', (markdown) => {
  // What the converter itself writes is removed first: plain tags here, whole link tags below. Any
  // angle bracket or double quote still left must have come out of the input unescaped.
  const written = html(markdown).replace(/<\/?(p|strong|pre)>|<code( class="[^"<>]*")?>|<\/code>/g, '')
  expect(written.replace(/<a href="https:[^"<>]*" target="_blank" rel="[a-z ]*">|<\/a>/g, '')).not.toMatch(
    /[<>"]/,
  )
})

it('writes back what it read', () => {
  // Only text that already has the writer's form can come back unchanged. Hence the fence of four
  // backticks around a line of three, the escaped dot that keeps "2024" from starting a list, and
  // the three blank lines that stand for one empty paragraph.
  const note = `# Plan

Two lines
in one paragraph with **bold**, *italic*, ~~old~~ \`code\` and [a link](https://example.com/a)
- first
- second

  more of it
  10. ten
      - [x] done
      - [ ] open

\`\`\`\`js
\`\`\`
\ttab
\`\`\`\`

> quoted
>
> ---

2024\\. Good, see https://example.com.

\\# and **https://a.b** stay as they are



After an empty line`
  expect(docToMarkdown(markdownToDoc(note))).toBe(note)
})

/**
 * The cast lets plain strings stand for the types of marks. Text without marks gets an empty list
 * here where the parser leaves the field out; sameMarks treats the two alike.
 */
const text = (words: string, ...marks: string[]) =>
  ({ type: 'text', text: words, marks: marks.map((type) => ({ type })) }) as ReturnType<typeof parseInline>[0]
const paragraph = (...content: ReturnType<typeof parseInline>): Block => ({ type: 'paragraph', content })

// These documents are built by hand, because an editor can hold what no Markdown reads as. In the
// first row the italic part takes underscores: "**a***b*" would put three stars in a row, and the
// parser would end the bold text there with "a*" inside.
it.each<[string, Block, string]>([
  ['touching marks', paragraph(text('a', 'bold'), text('b', 'italic')), '**a**_b_'],
  [
    'marks that no Markdown can tell apart',
    paragraph(text('x'), text('a', 'italic'), text('b', 'bold'), text('y')),
    'xaby',
  ],
  ['space inside marks', paragraph(text('a ', 'bold'), text('b')), '**a** b'],
  ['spaces inside code', paragraph(text(' a ', 'code')), '`  a  `'],
  ['typed signs', paragraph(text('2*3*4 [x](https://a.b)')), '2\\*3\\*4 \\[x\\](https\\://a.b)'],
  ['an indented line', paragraph(text('  - a')), '\\- a'],
  ['struck text that looks like a fence', paragraph(text('~a', 'strike')), '~~\\~a~~'],
  [
    'a box typed as text',
    { type: 'bulletList', content: [{ type: 'listItem', content: [paragraph(text('[ ] a'))] }] },
    '- \\[ ] a',
  ],
  [
    'dashes in a list',
    { type: 'bulletList', content: [{ type: 'listItem', content: [paragraph(text('--'))] }] },
    '- \\--',
  ],
])('writes %s so that the words stay', (_, block, expected) => {
  expect(docToMarkdown(block)).toBe(expected)
})

it('reads the same document again, whatever was written', () => {
  const parts = [
    'a',
    'b c',
    ' ',
    '\n',
    '\n\n',
    '*',
    '**',
    '_',
    '~~',
    '`',
    '```',
    '- ',
    '1. ',
    '> ',
    '# ',
    '[x](https://a.b)',
  ]
  // These parts add escapes, tabs, loose brackets and indented line starts, which get their
  // meaning mostly from what happens to stand next to them.
  parts.push('--', '  ', '\t', '\\', '[ ] ', 'https://a.b', ')', '[', '---', '.', '\n- ', '\n  ')
  const chance = new Chance(7)
  for (let round = 0; round < 4000; round++) {
    const markdown = Array.from({ length: chance.between(1, 15) }, () => chance.pick(parts)).join('')
    const written = docToMarkdown(markdownToDoc(markdown))
    // The second reading is compared with the first written text, not with the random one, since
    // the writer may drop marks that Markdown can't express. The input is passed as the message,
    // so a failing round shows what caused it.
    expect(html(docToMarkdown(markdownToDoc(written))), JSON.stringify(markdown)).toBe(html(written))
    // The words, unlike the marks, must survive from the random text itself. Runs of white space
    // are made equal first, because the writer may lay out lines differently.
    expect(stripMarkdown(written).replace(/\s+/g, ' '), JSON.stringify(markdown)).toBe(
      stripMarkdown(markdown).replace(/\s+/g, ' '),
    )
  }
})

it('keeps only the words for titles and search', () => {
  const note = '# Plan\n\n- [x] call [Ann](https://a.b)\n  > **soon**\n\n---\n\n```js\na\nb\n```'
  // Signs, the ticked box and the address are gone; where the rule stood, an empty line remains
  // between the quote and the code.
  expect(stripMarkdown(note)).toBe('Plan\ncall Ann\nsoon\n\na\nb')
  expect(stripMarkdown(null)).toBe('')
})

it('copies what is read, with the signs of lists', () => {
  const note =
    '## Plan\n\n5\\*3 of **a\\_b** at https\\://example.org\n- one\n- two\n\n  more\n  3. [x](https://a.b)\n  4. y\n\n- [x] done\n\n> said\n\n---\n\n```\n  *\n```'
  // Unlike stripMarkdown, this keeps bullets, numbers, boxes and the rule, along with the indent
  // of nested items and of code. Signs of headings, quotes, fences and marks go, and escaped
  // characters appear bare.
  expect(docToText(markdownToDoc(note))).toBe(
    'Plan\n\n5*3 of a_b at https://example.org\n- one\n- two\n\n  more\n  3. x\n  4. y\n\n- [x] done\n\nsaid\n\n---\n\n  *',
  )
})

it('knows pasted Markdown from plain text', () => {
  const markdown = ['# a', '  * a', '3) a', '>a', '~~~', 'a **b** c', 'a `b`', 'a __b__', '[a](mailto:b@c.d)']
  const plain = ['', ' \n', '#a', '-a', 'a ** b ** c', 'a *b* c', 'https://a.b', '[a](ftp://b)', 'a\n---']
  // The filter keeps the order, so one comparison proves both halves: nothing from the first list
  // is missing and nothing from the second has slipped in. A single pair of stars, as in "a *b*
  // c", isn't enough to count.
  expect([...markdown, ...plain].filter(looksLikeMarkdown)).toEqual(markdown)
})

// The two kinds overlap on purpose: "# total" could be a heading, and the notes contain indented
// lines, brackets, a semicolon and an equals sign.
it('knows a pasted program from a note', () => {
  const programs = [
    '# total\ndef total(prices):\n    # add up\n    return sum(prices)',
    'if (a) {\n\tb()\n}',
    '$ ls | wc\n      3       3      42\n$ cat a.txt > b.txt',
  ]
  const notes = [
    '# Plan\n\n- call Ann (today)\n  at her desk; not later\n  - [ ] ask',
    'Agenda:\n  Coffee with Bob\n  Lunch',
    '  An indented beginning.\n  And another.',
    'x = 1',
  ]
  expect([...programs, ...notes].filter(looksLikeCode)).toEqual(programs)
})

// Many of these inputs open something that never closes, which would tempt a reader to search the
// rest of the line anew at each sign. The time would then grow with the square of the length.
it.each([
  ['nested quotes', '> '.repeat(10_000)],
  ['nested lists', '- 1. '.repeat(10_000)],
  ['unclosed stars', '**a *b '.repeat(10_000)],
  ['unclosed links', '[a](https://b'.repeat(10_000)],
  ['unclosed brackets', '['.repeat(10_000)],
  ['backticks that find no partner', '\\``a '.repeat(10_000)],
  ['addresses without an end', '*http://a*'.repeat(10_000)],
  ['a fence that is none', `${'~'.repeat(50_000)}a b`],
  ['blank lines', 'a\n'.padEnd(50_000, '\n')],
])('takes no longer for ten thousand %s', (_, markdown) => {
  // Processor time is measured instead of elapsed time, so waiting for other programs on a busy
  // machine doesn't count.
  const start = process.cpuUsage()
  const doc = markdownToDoc(`${markdown}end`)
  // The word was appended behind the repetition, so finding it shows that the tail isn't lost,
  // even past the deepest level of nesting.
  expect(stripMarkdown(docToMarkdown(doc))).toContain('end')
  markdownToHtml(markdown)
  looksLikeMarkdown(markdown)
  // cpuUsage counts microseconds; divided by 1000, the limit is two seconds for all the calls
  // above together.
  expect(process.cpuUsage(start).user / 1000).toBeLessThan(2000)
})
