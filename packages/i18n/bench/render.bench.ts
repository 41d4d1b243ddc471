/*
 * Times `formatMessage` against intl-messageformat on one plural message. The reference is parsed
 * once, outside the timing, and the median of seven ratios decides whether the target is met.
 */
import { IntlMessageFormat } from 'intl-messageformat'
import { type Figure, median } from '../../../tests/bench/figure'
import { formatMessage } from '../src/message'

const message =
  '{count, plural, one {# colleague at {domain} uses Ravvel} other {# colleagues at {domain} use Ravvel}}'
const calls = 100_000

/** Both render the same parsed message in the same run; only their ratio counts, not the machine. */
export async function run(): Promise<Figure[]> {
  const reference = new IntlMessageFormat(message, 'en')
  const render = {
    ours: (count: number) => formatMessage('en', message, { count, domain: 'example.com' }),
    theirs: (count: number) => reference.format({ count, domain: 'example.com' }),
  }
  // Theirs stands above ours, so 300 ns against 100 ns gives 3, three times as fast.
  const ratios = Array.from({ length: 7 }, () => nanoseconds(render.theirs) / nanoseconds(render.ours))
  const ratio = median(ratios)
  return [
    { name: 'a text with a plural', value: nanoseconds(render.ours), unit: 'ns' },
    {
      name: 'a text with a plural, against intl-messageformat',
      value: ratio,
      unit: 'times as fast',
      target: 'at least 2',
      ok: ratio >= 2,
    },
  ]
}

function nanoseconds(render: (count: number) => unknown): number {
  const start = process.hrtime.bigint()
  // The counts run from 0 to 1999, so the singular branch comes once in 2000 calls.
  for (let call = 0; call < calls; call++) render(call % 2000)
  return Number(process.hrtime.bigint() - start) / calls
}
