import { writeFileSync } from 'node:fs'
import { schemaDocument } from './src/schema-document'

// Run with `npm run schema`, which starts in this folder.
writeFileSync('schema.json', schemaDocument())
