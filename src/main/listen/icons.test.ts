import { expect, it } from 'vitest'
import { FaviconResponseCache } from './icons'

it('asks for two icons at a time, so that slow sites leave the service to what people do', async () => {
  const asked: string[] = []
  const answers: Array<() => void> = []
  const icons = new FaviconResponseCache({
    favicon: (host) => {
      asked.push(host)
      return new Promise((resolve) =>
        answers.push(() => resolve(new Response('x', { headers: { 'content-type': 'image/png' } }))),
      )
    },
  })
  const hosts = ['one.test', 'two.test', 'three.test', 'four.test']
  const shown = Promise.all(hosts.map((host) => icons.respond(host)))
  // Two start at once, then each answer lets one more through: 2, 3, 4, and still 4 once nobody
  // waits.
  for (const count of [2, 3, 4, 4]) {
    await new Promise(setImmediate)
    expect(asked).toHaveLength(count)
    answers.shift()!()
  }
  expect((await shown).map(({ status }) => status)).toEqual([200, 200, 200, 200])
})
