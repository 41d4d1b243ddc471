import type { VoicePrint } from '../speech/voice-prints'

/** Something that was said, by whoever sounds like this. */
export interface Said {
  print: VoicePrint
  /** Whose voice it was found to be before. */
  voice?: string | null
}

/** So alike are two things that one person says, to the model that we have. It counts until more of a voice is known. */
const ALIKE = 0.6
/**
 * From here on, two groups are one person's. On a bad connection nobody sounds much like themselves, so that this counts
 * next to how alike the lines of each group are. Higher, it makes one person several, which is worse than taking two for
 * one.
 */
export const SAME = 0.55
/** Prints of less are too rough to begin a group. */
const LONG_MS = 2500
/** Those of an hour; more would hold everybody else up. */
const MOST_LONG = 600
/** Whoever says less in all is nobody in particular. */
const LEAST_MS = 10_000

/**
 * Whose voice each line is, counted in the order in which they first speak; null where nobody can tell. Long lines form
 * groups, and each short one joins the nearest. A voice that is known already keeps its lines.
 */
export function voicesOf(said: Said[]): (string | null)[] {
  const groups = groupsOf(said.filter(({ print }) => print.numbers.length > 0))
  const groupOf = new Map(groups.flatMap((group) => group.said.map((it) => [it, group])))
  const voices = new Map(groups.map((group) => [group, group.said[0]!.voice]))
  const taken = new Set(voices.values())
  const [most] = groups.toSorted((a, b) => spokenMs(b) - spokenMs(a))
  const isVoice = (group: Group) =>
    groups.length === 1 || (spokenMs(group) >= LEAST_MS && isOne(group, most!))
  let number = 1
  return said.map((it) => {
    const group = groupOf.get(it)
    if (!group) return null
    if (!voices.get(group) && isVoice(group)) {
      while (taken.has(`s${number}`)) number++
      voices.set(group, `s${number++}`)
    }
    return voices.get(group) ?? null
  })
}

/** Lines that may be one person's. */
interface Group {
  said: Said[]
  /** Of their prints, each of length 1: the product of two sums is the sum of all likenesses. */
  sum: Float64Array
  halves?: [Group, Group]
}

export const alone = (it: Said): Group => {
  const length = Math.hypot(...it.print.numbers)
  return { said: [it], sum: Float64Array.from(it.print.numbers, (number) => number / length) }
}

export const both = (one: Group, other: Group): Group => ({
  said: [...one.said, ...other.said],
  sum: one.sum.map((number, at) => number + other.sum[at]!),
  halves: [one, other],
})

const spokenMs = ({ said }: Group): number => said.reduce((sum, { print }) => sum + print.spokenMs, 0)

function product(one: Group, other: Group): number {
  let sum = 0
  for (let at = 0; at < one.sum.length; at++) sum += one.sum[at]! * other.sum[at]!
  return sum
}

/** On average, between all lines of the two. */
const likeness = (one: Group, other: Group): number =>
  product(one, other) / (one.said.length * other.said.length)

/** On average, between the lines of one group; `expected` counts until there are more of them. */
function unity(group: Group, expected: number): number {
  const count = group.said.length
  return (product(group, group) - count + 2 * expected) / (count * (count - 1) + 2)
}

/** How alike two groups are next to what their own lines are: 1 for two parts of what one person said. */
export function sameness(one: Group, other: Group): number {
  const [less, more] = one.said.length < other.said.length ? [one, other] : [other, one]
  const expected = unity(more, ALIKE)
  return likeness(one, other) / Math.sqrt(expected * unity(less, expected))
}

/** Noises that were put together are no person: they are less like each other than what somebody says. */
function isOne(group: Group, most: Group): boolean {
  const expected = unity(most, ALIKE)
  return unity(group, expected) >= SAME * expected
}

function groupsOf(said: Said[]): Group[] {
  const groups: Group[] = []
  const put = (group: Group, near: Group | undefined) => {
    if (near) groups.splice(groups.indexOf(near), 1, both(near, group))
    else groups.push(group)
  }
  for (const it of said.filter(({ voice }) => voice)) {
    const known = groups.find(({ said: [first] }) => first!.voice === it.voice)
    put(alone(it), known)
  }
  const open = said.filter(({ voice }) => !voice)
  const long = open
    .filter(({ print }) => print.spokenMs >= LONG_MS)
    .sort((a, b) => b.print.spokenMs - a.print.spokenMs)
    .slice(0, MOST_LONG)
  for (const group of peopleIn(joined(long.map(alone)))) {
    const near = nearest(group, groups)
    put(group, near && sameness(near, group) >= SAME ? near : undefined)
  }
  for (const it of open.filter((it) => !long.includes(it))) {
    const short = alone(it)
    put(short, nearest(short, groups))
  }
  return groups
}

/** The first of those that are most like it. */
function nearest(group: Group, groups: Group[]): Group | undefined {
  let found: Group | undefined
  let most = Number.NEGATIVE_INFINITY
  for (const it of groups) {
    if (it === group) continue
    const alike = likeness(it, group)
    if (alike > most) [found, most] = [it, alike]
  }
  return found
}

/** All of them in one group, whose halves are the least alike, and so on down to the single lines. */
function joined(groups: Group[]): Group | undefined {
  let open = groups
  // In it, each is nearest to the one before, and they come nearer and nearer.
  const chain: Group[] = []
  while (open.length > 1) {
    const last = chain.pop() ?? open[0]!
    const before = chain.at(-1)
    const near = nearest(last, before ? [before, ...open] : open)!
    if (near === before) {
      chain.pop()
      open = [...open.filter((it) => it !== near && it !== last), both(near, last)]
    } else chain.push(last, near)
  }
  return open[0]
}

/** Takes a group apart as long as its halves are two people's. What is too little for a voice comes after the rest. */
function peopleIn(group: Group | undefined): Group[] {
  if (!group?.halves) return group ? [group] : []
  const [less, more] = group.halves.toSorted((a, b) => spokenMs(a) - spokenMs(b)) as [Group, Group]
  if (spokenMs(less) < LEAST_MS) return [...peopleIn(more), less]
  return sameness(less, more) >= SAME ? [group] : [...peopleIn(more), ...peopleIn(less)]
}
