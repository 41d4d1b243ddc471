// Speaks the helper's protocol on its standard streams, and misbehaves as it is told.
import { createInterface } from 'node:readline'

/**
 * The line break ends a record, so a record itself must stay on one line, which JSON.stringify
 * sees to.
 */
const say = (record) => process.stdout.write(`${JSON.stringify(record)}\n`)
let isDeaf = false

const commands = {
  echo: ({ id, cmd, ...fields }) => say({ id, event: cmd, ...fields }),
  // Answers with a numeric id, where echo returns the id in the type it came in.
  number: ({ id }) => say({ id: Number(id), event: 'number' }),
  refuse: ({ id }) =>
    say({ id, event: 'error', code: 'noDevice', message: 'no microphone', status: 'denied' }),
  /** Writes text as it is, in the pieces that it is given. */
  write: async ({ pieces }) => {
    for (const piece of pieces) {
      process.stdout.write(piece)
      // The pause lets pieces arrive as separate chunks, so that a record can reach the reader cut
      // in two.
      await new Promise((resolve) => setTimeout(resolve, 5))
    }
  },
  watchPostPaste: ({ id }) => {
    // Carries the same id as the answer after it, so only the event name tells the two apart.
    say({ id, event: 'postPasteEdited', current: 'edited' })
    say({ id, event: 'watchPostPaste' })
  },
  ping: ({ id }) => say({ id, event: 'ping' }),
  exit: ({ code }) => process.exit(code),
  // Lines are still read and parsed afterwards, but no command runs again in this process.
  goDeaf: () => {
    isDeaf = true
  },
  silence: () => {},
}

const lines = createInterface({ input: process.stdin })
lines.on('line', (line) => {
  const command = JSON.parse(line)
  if (!isDeaf) commands[command.cmd](command)
})
lines.on('close', () => {
  // The idle timer keeps the process alive after its input has closed.
  if (process.argv.includes('--stubborn')) setInterval(() => {}, 1000)
  else process.exit(0)
})

process.stderr.write('warming up\n')
say({ event: 'ready', version: '1.0', protocol: 1, permissions: {}, pid: process.pid })
