/** Whether something that came from outside is an object with named fields, and so neither a list nor null. */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/**
 * A record in which every field is named, the optional ones too, if only as undefined. What carries a record from one
 * form to another answers this, so that the compiler asks it about each new field.
 */
export type Whole<Fields> = { [Name in keyof Required<Fields>]: Fields[Name] }
