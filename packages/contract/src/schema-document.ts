import * as z from 'zod'
import { schemas } from './registry'

/** The published records as one JSON Schema document. */
export function schemaDocument(): string {
  const registry = z.registry<{ id: string }>()
  for (const [id, schema] of Object.entries(schemas)) registry.add(schema, { id })
  const published = z.toJSONSchema(registry, {
    // What may be sent: fields that have a default can be left out, and fields that aren't listed do no harm.
    io: 'input',
    uri: (id) => `#/$defs/${id}`,
  })
  const definitions = Object.entries(published.schemas).map(([name, { $id, $schema, ...definition }]) => [
    name,
    definition,
  ])
  const document = {
    $schema: 'https://json-schema.org/draft/2020-12/schema',
    title: 'Records of the Ravvel service',
    $defs: Object.fromEntries(definitions),
  }
  return `${JSON.stringify(document, null, 2)}\n`
}
