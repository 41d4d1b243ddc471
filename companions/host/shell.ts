import path from 'node:path'
import { start } from './programs'

export const shell = {
  /** The desktop decides which program opens the address. */
  openExternal: (url: string): Promise<void> => start('xdg-open', [url]),

  /** Answers an empty text when the file was handed over, else what went wrong. */
  openPath: (file: string): Promise<string> =>
    start('xdg-open', [file]).then(
      () => '',
      (error) => error.message,
    ),

  showItemInFolder(file: string): void {
    start('xdg-open', [path.dirname(file)]).catch(() => {})
  },

  beep(): void {
    process.stdout.write('\x07')
  },
}
