import type * as z from 'zod'

/** The value as it came, with whatever later versions add to it, when it is what it should be. */
export const sound = <T>(schema: z.ZodType<T>, value: unknown): T | undefined =>
  schema.safeParse(value).success ? (value as T) : undefined

/** What is sound in a list that may hold anything. */
export const allSound = <T>(schema: z.ZodType<T>, value: unknown): T[] =>
  Array.isArray(value) ? value.filter((item) => schema.safeParse(item).success) : []
