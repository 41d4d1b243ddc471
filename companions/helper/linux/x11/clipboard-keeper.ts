import { spawn } from 'node:child_process'
import { json } from 'node:stream/consumers'
import type { Contents } from '../../system'
import { Keymap } from '../keymap'
import { XClipboard } from './clipboard'
import { Display } from './display'

/** With this word, the helper's program is started for the clipboard alone. */
export const KEEP_CLIPBOARD = 'keep-clipboard'

interface Kept {
  /** The window that has offered it until now. */
  window: number
  formats: Array<[format: string, data: string]>
}

/**
 * On X11, what was copied is gone with the program that offers it. Where no clipboard manager takes it over, a process
 * that outlives us does, until somebody copies something else.
 */
export async function keepAfterUs(window: number, contents: Contents): Promise<void> {
  const keeper = spawn(process.execPath, [process.argv[1]!, KEEP_CLIPBOARD], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  keeper.unref()
  const formats = [...contents].map(([format, data]) => [format, data.toString('base64')])
  await new Promise<void>((resolve) => {
    keeper.on('error', () => resolve())
    keeper.stdin.on('error', () => resolve())
    keeper.stdin.end(JSON.stringify({ window, formats }), resolve)
  })
}

export async function keepClipboard(): Promise<void> {
  const { window, formats } = (await json(process.stdin)) as Kept
  const display = await Display.open()
  const clipboard = new XClipboard(display, () => Keymap.read(display))
  const end = () => process.exit()
  display.onClose(end)
  display.onEvent(({ name }) => name === 'SelectionClear' && end())
  // Somebody may have copied something since.
  if (![0, window].includes(await clipboard.ownerOf('CLIPBOARD'))) end()
  await clipboard.offer(new Map(formats.map(([format, data]) => [format, Buffer.from(data, 'base64')])))
}
