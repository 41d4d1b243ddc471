import { existsSync, readdirSync } from 'node:fs'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createRig, type Rig } from './testing/rig'

let rig: Rig
afterEach(() => rig.dispose())

const until = (check: () => unknown) => vi.waitFor(() => expect(check()).toBeTruthy(), { interval: 1 })
const kind = () => rig.controller.current.kind

describe('a dictation', () => {
  it('goes from the key to the text in the field, and into History', async () => {
    rig = createRig()
    rig.speak()
    await until(() => kind() === 'done')
    expect(rig.helper.field).toBe('Hello there.')
    expect(rig.views.map(({ phase }) => phase)).toEqual([
      'ready',
      'preparing',
      'polishing',
      'inserting',
      'ready',
    ])
    await until(() => rig.history.length === 1)
    expect(rig.history[0]).toMatchObject({ formatted: 'Hello there.', appName: 'Editor', durationMs: 2000 })
    expect(existsSync(rig.history[0]!.audioPath!)).toBe(true)
    expect(rig.reports).toMatchObject([
      { route: 'one-shot', outcome: 'pasted', app: 'org.editor', requests: 1 },
    ])
    rig.clock.pass(300)
    expect(kind()).toBe('idle')
    expect(readdirSync(rig.recordingsDir)).toHaveLength(1)
  })
})
