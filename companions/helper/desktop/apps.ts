/*
 * Finds the windows and processes of applications and acts on them: it raises a window, measures
 * the largest one, says which applications run and asks one to quit. Window work starts from the
 * window manager's list and has each id described; process work scans /proc instead. An
 * application without a window can thus count as running, yet be refused as notRunning when its
 * window is wanted.
 */
import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { Refusal } from '../lines'
import type { Display } from './display'
import { describe, executableOf, type Window } from './windows'

const QUIT_MS = 4000

/** Answers every window that the window manager knows. */
export async function openWindows(display: Display): Promise<Window[]> {
  const list = await display.property(display.root, '_NET_CLIENT_LIST')
  // The property holds four bytes for each window id, so 12 bytes give three ids, read at 0, 4 and
  // 8; an empty property gives no windows.
  const ids = Array.from({ length: list.length >> 2 }, (_, index) => list.readUInt32LE(index * 4))
  const windows = await Promise.all(ids.map((id) => describe(display, id)))
  return windows.filter((window) => window !== null)
}

/** Brings an application to the front. */
export async function activateApp(display: Display, pid: number): Promise<void> {
  // Window managers list the oldest window first, so the last match is the one that this process
  // opened latest.
  const window = (await openWindows(display)).findLast(({ app }) => app.pid === pid)
  if (!window) throw new Refusal('notRunning', `process ${pid} has no window`)
  await activateWindow(display, window.id)
}

export async function activateWindow(display: Display, id: number): Promise<void> {
  // Window managers may ignore such a request from an ordinary application, to keep it from
  // stealing the focus; a pager acts for the user.
  const BY_A_PAGER = 2
  const message = await display.atom('_NET_ACTIVE_WINDOW')
  display.send('SendClientMessage', display.root, id, message, 32, [BY_A_PAGER, 0, 0])
  await display.sync()
}

export interface Frame {
  x: number
  y: number
  width: number
  height: number
}

/** Answers where an application's largest window is on the screen. */
export async function appWindowFrame(display: Display, bundleId: string): Promise<Frame> {
  const windows = (await openWindows(display)).filter(({ app }) => app.bundleId === bundleId)
  const frames = await Promise.all(windows.map(({ id }) => frameOf(display, id)))
  const [largest] = frames.sort((a, b) => b.width * b.height - a.width * a.height)
  if (!largest) throw new Refusal('notRunning', `${bundleId} has no window`)
  return largest
}

async function frameOf(display: Display, id: number): Promise<Frame> {
  // GetGeometry places a window within its parent, often the window manager's frame, so the
  // position comes from translating the window's own corner to the root.
  const [{ width, height }, place] = await Promise.all([
    display.ask<{ width: number; height: number }>('GetGeometry', id),
    display.ask<{ destX: number; destY: number }>('TranslateCoordinates', id, display.root, 0, 0),
  ])
  return { x: place.destX, y: place.destY, width, height }
}

/** Answers which of these applications run. */
export async function runningApps(bundleIds: string[]): Promise<string[]> {
  const running = new Set((await processes()).map(({ bundleId }) => bundleId))
  return bundleIds.filter((bundleId) => running.has(bundleId))
}

/** Asks an application to quit; answers whether it did. */
export async function quitApp(bundleId: string): Promise<boolean> {
  const own = (await processes()).filter((process) => process.bundleId === bundleId)
  if (own.length === 0) return false
  // Of processes 10 and 11, where 10 is the parent of 11, only 10 gets the signal.
  const pids = new Set(own.map(({ pid }) => pid))
  // The helpers of an application end with it; told to quit themselves they would look like crashes.
  for (const { pid } of own.filter(({ parent }) => !pids.has(parent))) process.kill(pid, 'SIGTERM')
  for (const end = Date.now() + QUIT_MS; Date.now() < end; await pause(100)) {
    if ((await runningApps([bundleId])).length === 0) return true
  }
  return false
}

/** The processes whose executable we may know, which are the person's own. */
async function processes(): Promise<Array<{ pid: number; parent: number; bundleId: string }>> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean)
  const all = await Promise.all(
    pids.map(async (pid) => {
      // A process may end between the listing and this read; its parent then becomes NaN, which
      // matches no pid.
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
      return { pid, parent: Number(/^PPid:\s*(\d+)/m.exec(status)?.[1]), bundleId: await executableOf(pid) }
    }),
  )
  return all.filter(({ bundleId }) => bundleId)
}
