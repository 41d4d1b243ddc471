/*
 * Checks the queue for a process that says one thing at a time: who goes next, and that a failed
 * task doesn't hold up those behind it.
 */
import { expect, it } from 'vitest'
import { speakingTurns, type Turn } from './turns'

it('lets go first who began to listen last, and in a text what is heard first; downloads wait', async () => {
  const turns = speakingTurns()
  const done: string[] = []
  // This object is changed after it was queued. `take` gets a function instead of a turn, so that
  // the queue sees the new run.
  const changed: Turn = { run: 0, place: 3 }
  const asked: [string, Turn][] = [
    ['under way', { run: 0, place: 1 }],
    ['download', { run: 0, place: 2 }],
    ['a download that somebody listens to now', changed],
    ['second piece', { run: 2, place: 1 }],
    ['first piece', { run: 2, place: 0 }],
    ['where they were before', { run: 1, place: 0 }],
  ]
  const all = asked.map(([name, turn]) =>
    turns.take(
      () => turn,
      async () => void done.push(name),
    ),
  )
  // Only “under way” has begun by now. From run 0 this one moves to run 3, ahead of runs 2 and 1.
  changed.run = 3
  await Promise.all(all)
  expect(done).toEqual([
    'under way',
    'a download that somebody listens to now',
    'first piece',
    'second piece',
    'where they were before',
    'download',
  ])
})

it('goes on after a failure', async () => {
  const turns = speakingTurns()
  const turnOf = () => ({ run: 1, place: 0 })
  const failed = turns.take(turnOf, () => Promise.reject(new Error('no')))
  const next = turns.take(turnOf, async () => 'yes')
  await expect(failed).rejects.toThrow('no')
  expect(await next).toBe('yes')
})
