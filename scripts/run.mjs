import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { root } from './install.mjs'
import { sandboxArguments } from './sandbox.mjs'

/** The program and first arguments that run the built application. */
export function runtime(electron) {
  if (!electron && process.platform !== 'linux') {
    console.error('Electron could not be fetched. Connect this computer to the internet and try again.')
    process.exit(1)
  }
  // Without it, a Wayland desktop gets windows that can't stay on top.
  const x = process.platform === 'linux' ? ['--ozone-platform=x11'] : []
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

/** Starts a program in a process group of its own, where the terminal's Ctrl+C doesn't reach it. */
export function start(program, args, options = {}) {
  return spawn(program, args, { stdio: 'inherit', detached: process.platform !== 'win32', ...options })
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
  onEnd((signal) => child.kill(signal))
  return exitOf(child)
}
