// Stands for the helper on Linux: passes its lines on between the application and Wine.
const { readFileSync } = require('node:fs')
const { connect } = require('node:net')
const { createInterface } = require('node:readline')

const [port] = JSON.parse(readFileSync(process.argv[2], 'utf8'))
const socket = connect({ port, host: '127.0.0.1', allowHalfOpen: true })
process.stdin.pipe(socket)
/** The helper knows the files of Linux by the names that Windows gives them. */
const localNames = (line) =>
  line.replace(/"path":"[^"]*"/g, (path) => path.replaceAll('\\\\', '/').replace('"Z:', '"'))
createInterface({ input: socket })
  .on('line', (line) => process.stdout.write(`${localNames(line)}\n`))
  .on('close', () => process.exit())
