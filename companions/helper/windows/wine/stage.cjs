// What is on the screen during a test in Wine: the helper, and beside it programs as a person has them. Runs in Windows'
// own Node. The file named by the first argument gets the port for each.
const { spawn } = require('node:child_process')
const { openSync, renameSync, writeFileSync } = require('node:fs')
const { createServer } = require('node:net')
const { dirname } = require('node:path')
const { createInterface } = require('node:readline')
const { Worker } = require('node:worker_threads')

const [, , portsFile, koffiFile, helper] = process.argv

// Ours is a pipe of Linux, which Windows can't open. Whatever pipes something looks at it.
Object.defineProperty(process, 'stdout', { value: null })

const log = openSync(`${portsFile}.log`, 'a')

const hung = new Int32Array(new SharedArrayBuffer(4))

let child
const helpers = createServer({ allowHalfOpen: true }, (socket) => {
  // The helper leaves a library in there, which a test may damage.
  const env = { ...process.env, TEMP: dirname(portsFile) }
  child = spawn(helper, { env, stdio: ['pipe', 'pipe', log] })
  socket.pipe(child.stdin).on('error', () => {})
  child.stdout.pipe(socket).on('error', () => {})
})

const actions = {
  kill: () => child.kill(),
  /** Ends a hang that has no end of its own. */
  goOn() {
    Atomics.store(hung, 0, 1)
    Atomics.notify(hung, 0)
  },
  /** Runs a script of ours, such as the local service. */
  script({ args, env }) {
    spawn(process.execPath, args, { env: { ...process.env, ...env }, stdio: ['ignore', log, log] })
  },
}

/** In a thread of their own, so that they can hang. */
const programs = new Worker(require.resolve('./programs.cjs'), {
  workerData: { koffiFile, hung },
  stdout: true,
  stderr: true,
})
const asked = createServer((socket) => {
  const tell = (message) => socket.write(`${JSON.stringify(message)}\n`)
  programs.on('message', tell)
  createInterface({ input: socket }).on('line', (line) => {
    const { id, action, ...wanted } = JSON.parse(line)
    if (!actions[action]) return programs.postMessage({ id, action, ...wanted })
    actions[action](wanted)
    tell({ id })
  })
})

const listen = (server) =>
  new Promise((resolve) => server.listen(0, '127.0.0.1', () => resolve(server.address().port)))

Promise.all([helpers, asked].map(listen)).then((ports) => {
  writeFileSync(`${portsFile}.new`, JSON.stringify(ports))
  renameSync(`${portsFile}.new`, portsFile)
})
