import type { VoicePrint } from '../speech/voice-prints'

/** Something that was said, by whoever sounds like this. */
export interface Said {
  print: VoicePrint
  /** Whose voice it was found to be before. */
  voice?: string | null
}

/**
 * What one person says is at least so alike, on average, to the model that we have; another model needs another line.
 * Drawn too high, it makes one person several, which is worse than taking two for one.
 */
export const ALIKE = 0.35
/** Prints of less are too rough to begin a group. */
const LONG_MS = 2500
/** Whoever says less in all is nobody in particular. */
const LEAST_MS = 10_000

/**
 * Whose voice each line is, counted in the order in which they first speak; null where nobody can tell. Long lines form
 * groups, and each short one joins the nearest. A voice that is known already keeps its lines.
 */
export function voicesOf(said: Said[]): (string | null)[] {
  const groups = groupsOf(said.filter(({ print }) => print.numbers.length > 0))
  const groupOf = new Map(groups.flatMap((group) => group.said.map((it) => [it, group])))
  const known = new Set(groups.map(({ voice }) => voice))
  let number = 1
  return said.map((it) => {
    const group = groupOf.get(it)
    if (group && !group.voice && (groups.length === 1 || group.spokenMs >= LEAST_MS)) {
      while (known.has(`s${number}`)) number++
      group.voice = `s${number++}`
    }
    return group?.voice ?? null
  })
}

function groupsOf(said: Said[]): Group[] {
  const isLong = ({ voice, print }: Said) => Boolean(voice) || print.spokenMs >= LONG_MS
  const groups = joined(said.filter(isLong).map((it) => new Group(it)))
  for (const it of said.filter((it) => !isLong(it))) {
    const short = new Group(it)
    const near = nearest(short, groups)
    if (near) near.take(short)
    else groups.push(short)
  }
  return groups
}

/** The first of those who sound most like it. */
function nearest(one: Group, groups: Group[]): Group | undefined {
  let found: Group | undefined
  let most = Number.NEGATIVE_INFINITY
  for (const it of groups) {
    if (it === one) continue
    const likeness = it.likeness(one)
    if (likeness > most) [found, most] = [it, likeness]
  }
  return found
}

/** Joins those who are nearest to each other, until nobody is left who sounds like another one. */
function joined(open: Group[]): Group[] {
  const apart: Group[] = []
  const remove = (group: Group) => open.splice(open.indexOf(group), 1)
  // In it, each is nearest to the one before, and they come nearer and nearer.
  const chain: Group[] = []
  while (open.length > 0) {
    const last = chain.pop() ?? open[0]!
    const before = chain.at(-1)
    const near = nearest(last, before ? [before, ...open] : open)
    if (!near || near.likeness(last) < ALIKE) {
      remove(last)
      apart.push(last)
    } else if (near === before) {
      near.take(last)
      remove(last)
      chain.pop()
    } else chain.push(last, near)
  }
  return apart
}

/** What one person has said, as far as can be told. */
export class Group {
  voice: string | null | undefined
  readonly said: Said[]
  /** Of their prints, each of length 1: the product of two sums is the sum of all likenesses. */
  private readonly sum: Float64Array

  constructor(first: Said) {
    const { numbers } = first.print
    const length = Math.hypot(...numbers)
    this.voice = first.voice
    this.said = [first]
    this.sum = Float64Array.from(numbers, (number) => number / length)
  }

  get spokenMs(): number {
    return this.said.reduce((sum, { print }) => sum + print.spokenMs, 0)
  }

  take({ voice, said, sum }: Group): void {
    this.voice ||= voice
    this.said.push(...said)
    for (const [at, number] of sum.entries()) this.sum[at]! += number
  }

  /** On average, of all that one has said to all that the other has. */
  likeness({ voice, said, sum }: Group): number {
    if (voice && this.voice) return voice === this.voice ? 1 : -1
    let product = 0
    for (let at = 0; at < sum.length; at++) product += sum[at]! * this.sum[at]!
    return product / (said.length * this.said.length)
  }
}
