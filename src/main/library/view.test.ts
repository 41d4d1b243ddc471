/*
 * Checks that first names are asked for once while they are fresh, and outlive a failing service.
 */
import { expect, test, vi } from 'vitest'
import { MemberNames } from './view'

test('members are known by their first names, also while the service can’t be asked', async () => {
  let now = 0
  const members = vi.fn().mockResolvedValue([
    { personId: 'a', name: 'Ana Ruiz', email: 'a@example.com' },
    { personId: 'b', name: null, email: 'bo.berg@example.com' },
  ])
  const names = new MemberNames(members, () => now)
  await names.refresh('team')
  await names.refresh('team')
  expect(members).toHaveBeenCalledOnce()
  members.mockRejectedValue(new Error('offline'))
  // Exactly the span for which names stay fresh, which already counts as too old, so the service
  // is asked again.
  now = 300_000
  await names.refresh('team')
  expect(members).toHaveBeenCalledTimes(2)
  expect(names.of('team')).toEqual({ a: 'Ana', b: 'bo.berg' })
})
