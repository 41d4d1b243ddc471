/*
 * Both functions reach an application through the desktop's list of windows, so one that runs
 * without a window counts as not running and is refused.
 */
import { Refusal } from '../lines'
import type { Desktop, Frame } from '../system'

/** Brings an application to the front. */
export async function activateApp(desktop: Desktop, pid: number): Promise<void> {
  // With several windows, the last one listed is taken.
  const window = (await desktop.windows()).findLast(({ app }) => app?.pid === pid)
  if (!window) throw new Refusal('notRunning', `process ${pid} has no window`)
  await desktop.activateWindow(window.id)
}

/** Answers where an application's largest window is on the screen. */
export async function appWindowFrame(desktop: Desktop, bundleId: string): Promise<Frame> {
  const windows = (await desktop.windows()).filter(({ app }) => app?.bundleId === bundleId)
  const frames = await Promise.all(windows.map((window) => desktop.frameOf(window)))
  // Sorted by area; without windows there is no first frame.
  const [largest] = frames.sort((a, b) => b.width * b.height - a.width * a.height)
  if (!largest) throw new Refusal('notRunning', `${bundleId} has no window`)
  return largest
}
