import { homedir } from 'node:os'
import { join } from 'node:path'

const CACHES = {
  darwin: join(homedir(), 'Library/Caches'),
  win32: process.env.LOCALAPPDATA,
}

/** Where models lie that were fetched for this computer. */
const cache = join(
  CACHES[process.platform] || process.env.XDG_CACHE_HOME || join(homedir(), '.cache'),
  'ravvel-speech',
)

/** The small speech model, which is here from the first start on. */
export const smallModelFolder = () => join(cache, 'moonshine-base-en')

/** Where `npm start` puts what it fetches; empty when the person wants none of it. */
export const startsModels = () => process.env.RAVVEL_MODELS ?? cache

/** Where the service finds a fetched model, which may arrive at any time; null when it shall have none. */
export const fetchedFolder = ({ name }) =>
  process.env.RAVVEL_MODELS ? join(process.env.RAVVEL_MODELS, name) : null
