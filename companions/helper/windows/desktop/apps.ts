import { setTimeout as pause } from 'node:timers/promises'
import { koffi } from '../native/koffi'
import { processes } from './processes'
import { openWindows } from './windows'

const PostMessageW = koffi
  .load('user32.dll')
  .func('int PostMessageW(void *window, uint32 message, uintptr w, intptr l)')

const CLOSE = 0x10
const QUIT_MS = 4000

/** Answers which of these programs run. */
export function running(bundleIds: string[]): string[] {
  const all = new Set(processes().map(({ bundleId }) => bundleId))
  return bundleIds.filter((bundleId) => all.has(bundleId.toLowerCase()))
}

/** Closes a program's windows, as the person would; answers whether it ended. */
export async function quit(bundleId: string): Promise<boolean> {
  for (const { id, app } of openWindows()) if (app?.bundleId === bundleId) PostMessageW(id, CLOSE, 0, 0)
  for (const end = Date.now() + QUIT_MS; Date.now() < end; await pause(100)) {
    if (running([bundleId]).length === 0) return true
  }
  return false
}
