// Starts the built application alone, with the arguments and environment given: what automated runs use.
import { electronBinary } from './install.mjs'
import { run, runtime } from './run.mjs'

const [program, ...first] = runtime(await electronBinary())
process.exit(await run(program, [...first, ...process.argv.slice(2)]))
