import { homedir } from 'node:os'
import { join } from 'node:path'

const CACHES = {
  darwin: join(homedir(), 'Library/Caches'),
  win32: process.env.LOCALAPPDATA,
}

/** Where a speech model lies that was fetched for this computer. */
export const speechFolder = (name) =>
  join(
    CACHES[process.platform] || process.env.XDG_CACHE_HOME || join(homedir(), '.cache'),
    'ravvel-speech',
    name,
  )

/** The small model, which is here from the first start on. */
export const smallModelFolder = () => speechFolder('moonshine-base-en')
