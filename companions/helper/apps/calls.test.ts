/*
 * Overlaps two looks of one CallWatch to check that the older one reports nothing.
 */
import { expect, it } from 'vitest'
import type { MicrophoneUser, System, Window } from '../system'
import { CallWatch } from './calls'

it('has a call begin no second time when it ends while its windows are looked for', async () => {
  let users: MicrophoneUser[] = [{ id: '1', pid: 1, executable: 'discord' }]
  let answer = (_: Window[]) => {}
  const windows = () =>
    new Promise<Window[]>((resolve) => {
      answer = resolve
    })
  const system = {
    sound: { users: async () => users },
    desktop: async () => ({ windows }),
    isLidClosed: () => undefined,
  } as unknown as System
  const said: unknown[] = []
  const calls = new CallWatch(system, (_, told) => said.push(told))
  const first = calls.look()
  // Lets the first look come as far as asking for windows, which sets answer.
  await new Promise(setImmediate)
  users = []
  await calls.look()
  // Only now does the first look go on, holding the user it read before.
  answer([])
  await first
  expect(said).toEqual([{ apps: [] }])
})
