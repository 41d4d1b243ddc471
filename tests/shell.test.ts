import { statSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'

const missing = missingPrograms()

describe('the test control', () => {
  let app: RunningApp

  beforeAll(async () => {
    app = await startApp()
  }, 30_000)
  afterAll(() => app?.quit())

  it('seeds a dictation, reads it from a page and takes a picture', async () => {
    await app.seed([{ formatted: 'Book the room.', raw: 'book the room', durationMs: 1200 }])
    await app.openApp('history')
    const page = await app.eval<{ items: Array<{ formatted: string }> }>('app', 'ravvel.history.page({})')
    expect(page.items.map((it) => it.formatted)).toEqual(['Book the room.'])

    const picture = join(app.dataDir, 'history.png')
    expect((await app.capture('app', picture)).width).toBeGreaterThan(800)
    expect(statSync(picture).size).toBeGreaterThan(1000)
  })

  it('answers later commands before slow ones, and refuses unknown ones', async () => {
    const order: string[] = []
    const slow = app.command('dockClick').then(() => order.push('dockClick'))
    await app.command('pid').then(() => order.push('pid'))
    await slow
    expect(order).toEqual(['pid', 'dockClick'])
    await expect(app.command('makeTea')).rejects.toThrow('unknown test command makeTea')
  })
})

describe.skipIf(missing.length > 0)('a dictation', () => {
  let desktop: VirtualDesktop
  let app: RunningApp

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    app = await startApp({ desktop })
    await app.logged(/hotkey tap active/, 15_000)
  }, 40_000)
  afterAll(async () => {
    await app?.quit()
    await desktop?.close()
  })

  it('goes from the held key to the text in the posed application and History', async () => {
    await app.command('fakeAnswer', { formatted: 'See you at nine.' })
    await app.command('target', { app: { name: 'Mail' }, text: 'Hi! ', start: 4 })
    await desktop.run('xdotool', 'keydown', '108')
    await desktop.speak('see you at nine')
    await desktop.run('xdotool', 'keyup', '108')
    await app.logged(/dictation inserting → done/)
    expect(await app.command('targetRead')).toMatchObject({ value: 'Hi! See you at nine.' })
    expect(await app.history()).toMatchObject([{ formatted: 'See you at nine.', appName: 'Mail' }])
  })
})
