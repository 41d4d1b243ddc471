import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { SwayDesktop } from './linux/wayland/testing'
import { HelperProcess, missingPrograms, until } from './testing'

const missing = missingPrograms(['sway', 'Xwayland', 'zenity'])
if (missing.length > 0) console.warn(`Wayland is not tested: ${missing.join(', ')} not installed`)

const HELPER = join(import.meta.dirname, '../../out/helper/ravvel-helper')
const RIGHT_ALT = 100

describe.skipIf(missing.length > 0)('the helper on a Wayland desktop', () => {
  let sway: SwayDesktop
  let helper: HelperProcess

  beforeAll(async () => {
    sway = await SwayDesktop.start()
    helper = new HelperProcess(sway.desktop.spawn(HELPER, []))
  })

  afterAll(() => sway?.close())

  it('hears the key and writes into a native window once the person has allowed it', async () => {
    expect(await helper.next('ready')).toMatchObject({ permissions: { inputMonitoring: 'notDetermined' } })
    expect(await helper.call('startHotkey')).toMatchObject({ state: 'listenOnly' })
    const request = helper.call('requestPermission', { permission: 'inputMonitoring' })
    expect(await request).toMatchObject({ inputMonitoring: 'granted' })

    const box = sway.desktop.spawn('zenity', ['--entry', '--title=Letter'])
    let text = ''
    box.stdout!.on('data', (part) => {
      text += part
    })
    await sway.windowInFront('Letter')
    await until('the field', async () =>
      expect(await helper.call('focus')).toMatchObject({ textField: true }),
    )
    await sway.press(RIGHT_ALT)
    expect(await helper.next('gesture')).toMatchObject({ kind: 'pressStart' })
    const inserted = await helper.call('insert', { text: 'Größe €', submit: true })
    expect(inserted).toMatchObject({ read: true, verified: true })
    await until('the text', () => expect(text).toBe('Größe €\n'))
  })
})
