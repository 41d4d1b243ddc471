import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root } from './install.mjs'
import { sandboxArguments } from './sandbox.mjs'

/** The program and first arguments that run the built application. */
export function runtime(electron) {
  if (!electron && process.platform !== 'linux') {
    console.error('Ravvel needs Electron here, which could not be fetched.')
    process.exit(1)
  }
  // Without it, a Wayland desktop gets windows that can't stay on top; one without X has no others.
  const x = process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []
  if (!electron) return [process.execPath, join(root, 'out/host/launch.cjs'), root, ...x]
  return [electron, ...sandboxArguments(electron), ...x, root]
}

/** The terminal and npm both tell of one Ctrl+C. */
const TOGETHER_MS = 300

/** Passes on what ends this process, once: a program that hears it twice thinks that the person can't wait. */
export function onEnd(end) {
  let last = -TOGETHER_MS
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
    process.on(signal, () => {
      const now = performance.now()
      if (now - last > TOGETHER_MS) end(signal)
      last = now
    })
  }
  // Whoever ends npm itself ends the shell between it and us, which passes nothing on.
  const parent = process.ppid
  setInterval(() => {
    if (process.ppid !== parent) end('SIGTERM')
  }, 500).unref()
}

const onWindows = process.platform === 'win32'

/** Starts a program in a process group of its own, where the terminal's Ctrl+C doesn't reach it. */
export function start(program, args, options = {}) {
  const stdio = onWindows ? ['inherit', 'inherit', 'inherit', 'ipc'] : 'inherit'
  return spawn(program, args, { stdio, detached: !onWindows, ...options })
}

/** Asks a started program to end. Windows knows no signals, and would end it at once: there its channel closes. */
export function askToEnd(child, signal) {
  if (!onWindows) child.kill(signal)
  else if (child.connected) child.disconnect()
}

/** Resolves to the exit code of a started program. */
export const exitOf = (child) =>
  new Promise((resolve) => {
    child.on('error', (error) => {
      console.error(error.message)
      resolve(1)
    })
    child.on('exit', (code, signal) => resolve(code ?? (signal ? 1 : 0)))
  })

/** Runs a program to its end; what ends this process, it hears as well. */
export function run(program, args, options) {
  const child = start(program, args, options)
  onEnd((signal) => askToEnd(child, signal))
  return exitOf(child)
}
