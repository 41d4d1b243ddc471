/*
 * Guards the JSON Schema built from the registry: that the stored schema.json equals it, and which
 * records it names and links.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import { schemas } from './registry'
import { schemaDocument } from './schema-document'

test('schema.json holds the records as they are', () => {
  const file = readFileSync(new URL('../schema.json', import.meta.url), 'utf8')
  expect(file === schemaDocument(), 'schema.json is stale: run npm run schema -w @ravvel/contract').toBe(true)
})

test('publishes each record under its own name, and nothing else', () => {
  const { $defs } = JSON.parse(schemaDocument())
  expect(Object.keys($defs).sort()).toEqual(Object.keys(schemas).sort())
  // Adding or removing a record changes this count, so the number has to be updated with it.
  expect(Object.keys($defs)).toHaveLength(173)
  expect($defs).not.toHaveProperty('TeamNudge')
  expect(JSON.stringify($defs.Me)).toContain('#/$defs/Person')
})
