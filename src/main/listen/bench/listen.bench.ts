// How long people wait for the library and for the first sound, and what an hour of listening leaves in memory.
import { rmSync } from 'node:fs'
import * as core from '../../../../companions/core'
import { atMost, collectedMemory, type Figure, median } from '../../../../tests/bench/figure'
import { chunksOf, startListenService } from '../testing/listen-service'
import { openForTest } from '../testing/open'

const ITEMS = 200
/**
 * 58 characters repeated 2000 times, so 116,000 for each item.
 */
const LONG = 'A sentence of an article that is about as long as a book. '.repeat(2000)
/**
 * At 30 s each, 120 chunks make the hour that the last figure speaks of.
 */
const CHUNKS = 120
/** 30 s of speech. */
const SOUND = Buffer.alloc(180_000, 7)
/** Between the first bytes of a spoken chunk and the rest. */
const SPEAKING_MS = 300

export async function run(): Promise<Figure[]> {
  const service = await startListenService({
    'GET /v1/listen/audio': (response) => {
      response.write(SOUND.subarray(0, 2000))
      // Taken right after the first bytes are written, so the first-sound figure leaves out the
      // time the request took to get here.
      sentAt = performance.now()
      setTimeout(() => response.end(SOUND.subarray(2000)), isSlow ? SPEAKING_MS : 0)
    },
  })
  // Set by the handler and read by the loop below. The handler runs only once a request arrives,
  // by which time both variables exist.
  let sentAt = 0
  let isSlow = true
  const engine = openForTest(core, service.url)
  const { library, hub, stream, sounds, dataDir } = engine
  const chunk = (n: number) => chunksOf(`Chunk ${n}`)[0]!.id
  try {
    const store = hub.listen()!
    for (let n = 0; n < ITEMS; n++) {
      const { id } = store.addListen(`Article ${n}`, LONG, `https://example.com/${n}`)
      store.setListenPosition(id, n + 1, false)
    }
    const listing: number[] = []
    for (let n = 0; n < 60; n++) {
      const start = performance.now()
      const { rows } = await library.page({})
      listing.push(performance.now() - start)
      // Keeps a short or empty list from passing as a fast one.
      if (rows.length !== ITEMS) throw new Error(`${rows.length} rows`)
    }

    const first: number[] = []
    for (let n = 0; n < 10; n++) {
      const answer = await stream.respond(chunk(n), 'claire')
      // Reads just the first piece; the rest of the sound follows 300 ms later and isn't waited
      // for.
      await answer.body!.getReader().read()
      first.push(performance.now() - sentAt)
    }

    // The listening rounds measure memory, so the pause would only make them longer.
    isSlow = false
    const listen = async (from: number, to: number) => {
      for (let n = from; n < to; n++) {
        const answer = await stream.respond(chunk(n), 'claire', [chunk(n + 1)])
        await answer.arrayBuffer()
        await sounds.timings(chunk(n), 'claire')
      }
      // Contents of buffers lie outside the JavaScript heap, so `external` is added.
      const { heapUsed, external } = await collectedMemory()
      return (heapUsed + external) / 1_000_000
    }
    // A first round whose result is dropped, so that caches which fill once don't count as growth
    // between the next two.
    await listen(100, 100 + CHUNKS)
    const before = await listen(1000, 1000 + CHUNKS)
    // Each round uses chunk numbers of its own, so none is served from what an earlier round left.
    const after = await listen(2000, 2000 + CHUNKS)
    return [
      atMost(`A list of ${ITEMS} long items`, median(listing), 'ms', 10),
      atMost('A chunk’s first bytes, from the service to the page', median(first), 'ms', 10),
      atMost('An hour of listening, left in memory', after - before, 'MB', 1),
    ]
  } finally {
    // Runs after a failure too; the directory goes last, once the hub that works in it is closed.
    hub.close()
    await service.close()
    rmSync(dataDir, { recursive: true, force: true })
  }
}
