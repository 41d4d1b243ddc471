/** Callers read the kind of a refusal from the start of its message. */
type Kind = 'conflict' | 'invalid' | 'not found'

export function refuse(kind: Kind, what: string): never {
  throw new Error(`${kind}: ${what}`)
}

export function ofLength(what: string, text: string, max: number): string {
  if (typeof text !== 'string' || text.length < 1 || text.length > max) {
    refuse('invalid', `${what} must have 1 to ${max} characters`)
  }
  return text
}

export function oneOf<T extends string>(what: string, value: string, allowed: readonly T[]): T {
  return allowed.find((entry) => entry === value) ?? refuse('invalid', `${what} can’t be "${value}"`)
}
