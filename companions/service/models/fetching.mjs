import { createHash } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  statfsSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { EnvHttpProxyAgent, fetch } from 'undici'

/** After a break it goes on by itself, as long as something arrives between the waits. */
const WAITS_MS = [1000, 5000, 30_000]
/** So long a server may be silent. */
const SILENCE_MS = 60_000
/** So much of a disk stays free for what people do meanwhile. */
const SPARE_BYTES = 500_000_000
/** Goes where `HTTPS_PROXY` and its like say. */
const network = new EnvHttpProxyAgent({ headersTimeout: SILENCE_MS, bodyTimeout: SILENCE_MS })

/** Puts a model into its folder once all of it is here and as it should be. What was fetched before is kept. */
export async function fetchModel({ address, files }, folder, { waits, onMissing = () => {} } = {}) {
  if (existsSync(folder)) return
  const part = `${folder}.part`
  try {
    mkdirSync(part, { recursive: true })
    // A newer model may have come out since a download broke off.
    for (const old of readdirSync(part)) if (!files.some(({ name }) => name === old)) rmSync(join(part, old))
    let later = files.reduce((sum, { bytes }) => sum + bytes, 0)
    for (const file of files) {
      later -= file.bytes
      await fetchFile({ address: `${address}/${file.name}`, ...file }, join(part, file.name), {
        waits,
        onMissing: (bytes) => onMissing(bytes + later),
      })
    }
    renameSync(part, folder)
  } catch (error) {
    // Somebody else who fetched it may have been faster.
    if (!existsSync(folder)) throw error
  }
}

/** How much has to come until a model is in its folder. */
export const missingBytes = ({ files }, folder) =>
  files.reduce((sum, { name, bytes }) => sum + bytes - sizeOf(join(`${folder}.part`, name)), 0)

/**
 * Fetches one file, and goes on after each break, also where an earlier call ended. Fails when it can't, or when what
 * came is damaged: that is thrown away.
 */
export async function fetchFile(
  { address, bytes, sha256 },
  path,
  { waits = WAITS_MS, onMissing = () => {} } = {},
) {
  if (sizeOf(path) > bytes) rmSync(path)
  for (let tries = 0; sizeOf(path) !== bytes; ) {
    const before = sizeOf(path)
    try {
      await fetchRest(address, path, bytes, onMissing)
      if (sizeOf(path) < bytes) throw new Error('the connection broke off')
    } catch (error) {
      if (sizeOf(path) > before) tries = 0
      if (error instanceof Refused || error.code === 'ENOSPC' || tries === waits.length) throw error
      await pause(waits[tries++])
    }
  }
  if ((await sumOf(path)) === sha256) return
  rmSync(path)
  throw new Error(`${basename(path)} arrived damaged`)
}

/** Fetches a list that changes, whose size and contents nobody knows before. */
export async function fetchList(address, path) {
  const answer = await fetch(address, { dispatcher: network })
  const list = await answer.text()
  if (!answer.ok) throw new Refused(`the server answers ${answer.status}`)
  JSON.parse(list)
  writeFileSync(`${path}.part`, list)
  renameSync(`${path}.part`, path)
}

class Refused extends Error {}

async function fetchRest(address, path, bytes, onMissing) {
  const have = sizeOf(path)
  const disk = statfsSync(dirname(path))
  if (disk.bavail * disk.bsize < bytes - have + SPARE_BYTES) throw new Refused('the disk is nearly full')
  const headers = { 'Accept-Encoding': 'identity', ...(have > 0 && { Range: `bytes=${have}-` }) }
  const answer = await fetch(address, { headers, dispatcher: network })
  if (!answer.ok) {
    await answer.body?.cancel()
    const error = `the server answers ${answer.status}`
    throw answer.status >= 500 ? new Error(error) : new Refused(error)
  }
  // Some servers send everything again.
  const start = answer.status === 206 ? have : 0
  const length = answer.headers.get('Content-Length')
  if (length && start + Number(length) !== bytes) {
    // Such as the page on which a hotel's network asks who one is.
    await answer.body?.cancel()
    throw new Error('something else came')
  }
  let at = start
  const counted = new Transform({
    transform(chunk, _, done) {
      at += chunk.length
      onMissing(bytes - at)
      done(at > bytes ? new Refused('the file is longer than it should be') : null, chunk)
    },
  })
  // Two that fetch it at once write the same bytes to the same places.
  const file = createWriteStream(path, { flags: have > 0 ? 'r+' : 'w', start })
  await pipeline(Readable.fromWeb(answer.body), counted, file)
}

const sizeOf = (path) => (existsSync(path) ? statSync(path).size : 0)

async function sumOf(path) {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}
