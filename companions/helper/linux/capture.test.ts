/*
 * Checks that a recorder that can't start ends the capture with a refusal naming the package, and
 * logs the same message.
 */
import { expect, it, onTestFinished, vi } from 'vitest'
import { captureDevice } from './capture'

it('names the package that recording takes where it is missing', async () => {
  // Spawning then fails through a later error event, hence the wait below.
  vi.stubEnv('PATH', '/nowhere')
  const log = vi.spyOn(console, 'error').mockReturnValue()
  onTestFinished(() => {
    vi.unstubAllEnvs()
    log.mockRestore()
  })
  const ended = vi.fn()
  captureDevice(null, { samples() {}, ended })
  const refusal = { code: 'noSoundServer', message: expect.stringContaining('pulseaudio-utils') }
  await vi.waitFor(() => expect(ended).toHaveBeenCalledWith(null, expect.objectContaining(refusal)))
  expect(log).toHaveBeenCalledWith(refusal.message)
})
