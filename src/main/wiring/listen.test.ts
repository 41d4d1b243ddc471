/*
 * Checks that the tray's item for a copied link still reads it aloud when the library has no
 * database, by clicking the item that trayListenItems builds from a handmade parts object.
 */
import { expect, it, vi } from 'vitest'
import { ListenLibrary, type ListenLibraryDeps } from '../listen/library'
import type { PreparedReading } from '../read-selection/reader'
import { trayListenItems } from './listen'
import type { Parts } from './parts'

vi.mock('electron', () => ({ clipboard: { readText: () => 'https://example.com/tides' } }))

it('reads a copied link aloud, also without a database to keep it in', async () => {
  let reading: Promise<PreparedReading> | undefined
  const draft = { title: 'Tides', voice: 'ada', chunks: [{ id: 'a', start: 0, end: 9, seconds: 2 }] }
  const parts = {
    launch: { testPerson: true },
    settings: { get: () => ({ shortcuts: {} }) },
    listen: {
      reader: {
        view: null,
        // Loads at once and keeps the promise, since the click itself gives the test nothing to
        // wait for.
        play: (_title: string, load: () => Promise<PreparedReading>) => (reading = load()),
      },
      library: new ListenLibrary({ longJob: () => null } as unknown as ListenLibraryDeps),
      api: { addLink: async () => draft },
      voices: { current: () => 'ada' },
      stream: { warm() {} },
    },
  }
  const items = await trayListenItems(parts as unknown as Parts)
  items.find(({ id }) => id === 'listen-link')!.click!({} as never, undefined, {} as never)
  // chars is worked out from the draft's chunk: end 9 less start 0 gives 9.
  expect(await reading).toMatchObject({ title: 'Tides', chunks: [{ id: 'a', chars: 9 }] })
})
