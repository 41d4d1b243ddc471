import * as z from 'zod'

// Pages forbid eval, and a record that is read a few times is read faster without compiling its schema first.
z.config({ jitless: true })

/**
 * An object schema that builds its fields when they are first needed. The application starts with every record of
 * this package, and building all their fields at once would hold it up.
 */
export function record<Fields extends z.core.$ZodLooseShape>(
  fields: () => Fields,
): z.ZodObject<Fields, z.core.$strip> {
  const definition = {
    type: 'object' as const,
    get shape() {
      const shape = fields()
      Object.defineProperty(this, 'shape', { value: shape })
      return shape
    },
  }
  return new z.ZodObject(definition) as z.ZodObject<Fields, z.core.$strip>
}

/** Any UUID: ids come from several platforms, and not all of them set the version digits. */
export const id = z.guid()

/** What browsers take for an address, with a dot in its domain; that includes domains like "xn--e1afmkfd.xn--p1ai". */
const EMAIL =
  /^[\w.!#$%&'*+/=?^`{|}~-]+@([A-Za-z\d]([A-Za-z\d-]{0,61}[A-Za-z\d])?\.)+[A-Za-z\d]([A-Za-z\d-]{0,61}[A-Za-z\d])?$/

export const email = z.email({ pattern: EMAIL }).max(254)

export const url = z.url()

/** A whole number that is never negative: a count, an index, an offset, or a length in milliseconds. */
export const count = z.int().min(0)

/** Milliseconds since the Unix epoch, up to the last moment that a `Date` can tell. */
export const time = count.max(8.64e15)

export const isoTime = z.iso.datetime({ offset: true })

/** A BCP 47 tag such as "en" or "zh-Hant-TW". */
export const languageTag = text(2, 35)

/** A string whose length, in UTF-16 code units, lies between two bounds. */
export function text(min: number, max: number) {
  return z.string().check(z.minLength(min), z.maxLength(max))
}

/** As `text`, measured and kept without the white space around it. */
export function trimmed(min: number, max: number) {
  return z.string().check(z.trim(), z.minLength(min), z.maxLength(max))
}

/** Whether an update holds any field at all; clearing one with null is a change too. */
export function changesSomething(update: Record<string, unknown>): boolean {
  return Object.values(update).some((value) => value !== undefined)
}
