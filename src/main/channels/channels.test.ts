import { expect, it, vi } from 'vitest'
import { BRIDGE } from '../../shared/bridge'
import { CH } from '../../shared/ipc'
import { allAnswers, allListeners, type ChannelDeps } from './all'

vi.mock('electron', () => ({}))

/** Stands for any collaborator: nothing is called while the handlers are made. */
const anything: ChannelDeps = new Proxy(() => anything, { get: () => anything }) as never

const channelsOf = (groups: object[]): string[] =>
  groups.flatMap((group) => Object.keys(group).map((key) => CH[key as keyof typeof CH])).sort()

const askedBy = (kind: string): string[] =>
  Object.values(BRIDGE)
    .flatMap((area) => Object.values(area) as Array<{ kind: string; channel: string }>)
    .filter((method) => method.kind === kind)
    .map((method) => method.channel)
    .sort()

it('gives every channel of the pages exactly one handler', () => {
  expect(channelsOf(allAnswers(anything))).toEqual(askedBy('invoke'))
  // Each floating window hears of its own clickable places.
  const heard = [...channelsOf(allListeners(anything)), CH.floatingHitRects].sort()
  expect(heard).toEqual(askedBy('send'))
})
