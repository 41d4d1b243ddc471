import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, onTestFinished, vi } from 'vitest'
import { remove } from '../files'
import { deleteRecording } from './recordings'
import { createRig, writeWav } from './testing/rig'
import { until } from './testing/until'

vi.mock('../files', async (load) => {
  const files = await load<typeof import('../files')>()
  return { ...files, remove: vi.fn(files.remove) }
})

it('makes one text of a long dictation’s pieces, though one of them can’t be deleted yet', async () => {
  const rig = createRig()
  onTestFinished(() => rig.dispose())
  vi.mocked(remove).mockRejectedValueOnce(new Error('EBUSY'))
  const answer = () => ({ formatted: 'See you', raw: 'See you.' })
  rig.service.next = [answer, answer]
  rig.speak(400_000)
  await until(() => rig.history.length === 1)
  expect(rig.helper.field).toBe('See you. See you')
  await until(() => readdirSync(rig.recordingsDir).join() === 'd1.wav')
})

it('deletes a voice later that another program doesn’t let go', async () => {
  const rig = createRig()
  onTestFinished(() => rig.dispose())
  const path = join(rig.recordingsDir, 'd9.wav')
  writeWav(path, 1000)
  vi.mocked(remove).mockRejectedValueOnce(new Error('EBUSY'))
  await deleteRecording(path)
  expect(readdirSync(rig.recordingsDir)).toContain('d9.wav')
  expect(await rig.controller.resumePending()).toBe(0)
  expect(readdirSync(rig.recordingsDir)).toEqual([])
})
