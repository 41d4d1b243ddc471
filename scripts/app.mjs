// Starts the built application alone, with the arguments and environment given: what automated runs use.
import { spawn } from 'node:child_process'
import { electronBinary, runtime } from './install.mjs'

const [program, ...first] = runtime(electronBinary())
const child = spawn(program, [...first, ...process.argv.slice(2)], { stdio: 'inherit' })
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => child.kill(signal))
child.on('exit', (code, signal) => process.exit(code ?? (signal ? 1 : 0)))
