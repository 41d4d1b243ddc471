/*
 * Times this package's conversion to HTML against markdown-it on two texts, and alone on deeply
 * nested quotes. Each text yields a plain time and a ratio, and only the ratio has a target; the
 * quotes are held to a limit of 50 ms.
 */
import MarkdownIt from 'markdown-it'
import { atMost, type Figure, median } from '../../../tests/bench/figure'
import { markdownToHtml } from '../src'

const PART = `## Decisions of the week

We agreed to **launch on the fifth of March**, *if* the tests pass; see https://example.com/plan_(draft) for more.
The \`retry_count\` stays at three, and [the old page](https://example.com/old) goes.

- Ann writes to the printers
- [ ] Ben books the room
  1. for twelve people
  2. with a projector

> Nobody has ever regretted a quiet launch.

`

const TEXTS = {
  '1 MB of Markdown': PART.repeat(Math.ceil(1_000_000 / PART.length)),
  'ten thousand unclosed marks': '*a **b _c ~~d '.repeat(2500),
}

/** Both make HTML of the same text in the same run; only their ratio counts, not the machine. */
export async function run(): Promise<Figure[]> {
  const reference = new MarkdownIt({ linkify: true })
  const figures = Object.entries(TEXTS).flatMap(([name, text]) => {
    const times = Array.from({ length: 7 }, () => ({
      ours: milliseconds(() => markdownToHtml(text)),
      theirs: milliseconds(() => reference.render(text)),
    }))
    // Each round's ratio is taken first and the median afterwards, so a slowdown that hits both
    // halves of a round largely cancels out, and a single odd round doesn't decide.
    const ratio = median(times.map(({ ours, theirs }) => ours / theirs))
    return [
      { name, value: median(times.map(({ ours }) => ours)), unit: 'ms' },
      {
        name: `${name}, against markdown-it`,
        value: ratio,
        unit: 'times as long',
        target: 'at most 3',
        ok: ratio <= 3,
      },
    ]
  })
  // Ten thousand levels go far beyond the hundred that the parser nests, so this also times the
  // text left over at its limit.
  const quotes = Array.from({ length: 7 }, () => milliseconds(() => markdownToHtml('> '.repeat(10_000))))
  return [...figures, atMost('ten thousand nested quotes', median(quotes), 'ms', 50)]
}

function milliseconds(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}
