import { createHash } from 'node:crypto'
import {
  createReadStream,
  createWriteStream,
  existsSync,
  mkdirSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { join } from 'node:path'
import { Readable, Transform } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'
import { EnvHttpProxyAgent, fetch } from 'undici'
import { speechFolder } from '../companions/service/speech/folders.mjs'
import { say } from './install.mjs'

/** A streaming model for forty languages, by a revision that never changes. */
const MODEL = {
  name: 'sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11',
  address:
    'https://huggingface.co/csukuangfj2/sherpa-onnx-nemotron-3.5-asr-streaming-0.6b-560ms-int8-2026-06-11/resolve/ab43d895f5985b1bbab8b6eac8607fcdc05343f3',
  files: [
    {
      name: 'tokens.txt',
      bytes: 131_440,
      sha256: '729cc103155bafa785f9cd45746cd41cabe97eab7182fc04d594129587958f8a',
    },
    {
      name: 'joiner.int8.onnx',
      bytes: 9_504_438,
      sha256: '4101c7c679a0bc30483794b27a059e34e79232aa2068d78d51231a22c8b0d7ce',
    },
    {
      name: 'decoder.int8.onnx',
      bytes: 14_978_075,
      sha256: '19f9c98fc6d0a2c33a65a43b36fdb2e914c26c0aa9764be3aebc502a1e982fb0',
    },
    {
      name: 'encoder.int8.onnx',
      bytes: 657_601_403,
      sha256: '012e9321373af99021415e0b0eb3ec827b4be3153be6f30d9b448fe65e896e68',
    },
  ],
}

/** Where the local service finds its speech model; empty when there shall be none. */
export const speechModelFolder = () => process.env.RAVVEL_SPEECH_MODEL ?? speechFolder(MODEL.name)

/** Fetches the speech model, unless it is here or the person has chosen another, or none. */
export async function fetchSpeechModel() {
  if (process.env.RAVVEL_SPEECH_MODEL === undefined) await fetchModel(MODEL, speechModelFolder())
}

/** After a break it goes on by itself, as long as something arrives between the waits. */
const WAITS_MS = [1000, 5000, 30_000]
/** Goes where `HTTPS_PROXY` and its like say, when it is asked. */
const network = new EnvHttpProxyAgent()
/** It counts in steps of so many percent. */
const STEP = 10

/** Puts a model into its folder once all of it is here and as it should be. What fails costs one line. */
export async function fetchModel({ address, files }, folder, { tell = say, waits = WAITS_MS } = {}) {
  if (existsSync(folder)) return
  const part = `${folder}.part`
  const total = files.reduce((sum, { bytes }) => sum + bytes, 0)
  const here = () => files.reduce((sum, { name }) => sum + sizeOf(join(part, name)), 0)
  const percent = () => Math.floor((100 * here()) / total / STEP) * STEP
  try {
    mkdirSync(part, { recursive: true })
    tell(
      `Fetching a speech model for many languages (${Math.round((total - here()) / 1e6)} MB); until then, Ravvel hears English. To do without, set RAVVEL_SPEECH_MODEL to nothing`,
    )
    let told = percent()
    const count = () => {
      if (percent() === told) return
      told = percent()
      tell(`Speech model: ${told} %`)
    }
    for (const file of files) {
      const path = join(part, file.name)
      await fetchAll(`${address}/${file.name}`, path, file.bytes, { count, waits })
      count()
      if ((await sumOf(path)) === file.sha256) continue
      rmSync(path)
      throw new Error(`${file.name} arrived damaged`)
    }
    renameSync(part, folder)
    tell('The speech model is here: the next dictation has it')
  } catch (error) {
    // Another start of Ravvel may have been faster.
    if (existsSync(folder)) return
    tell(`No speech model yet (${reasonOf(error)}); the next start goes on with it`)
  }
}

async function fetchAll(address, path, bytes, { count, waits }) {
  if (sizeOf(path) > bytes) rmSync(path)
  for (let tries = 0; sizeOf(path) !== bytes; ) {
    const before = sizeOf(path)
    try {
      await fetchRest(address, path, bytes, count)
      if (sizeOf(path) < bytes) throw new Error('the connection broke off')
    } catch (error) {
      if (sizeOf(path) > before) tries = 0
      if (error instanceof Refused || error.code === 'ENOSPC' || tries === waits.length) throw error
      await pause(waits[tries++])
    }
  }
}

class Refused extends Error {}

async function fetchRest(address, path, bytes, count) {
  const have = sizeOf(path)
  const headers = { 'Accept-Encoding': 'identity', ...(have > 0 && { Range: `bytes=${have}-` }) }
  const answer = await fetch(address, { headers, dispatcher: network })
  if (!answer.ok) {
    await answer.body?.cancel()
    const error = `the server answers ${answer.status}`
    throw answer.status >= 500 ? new Error(error) : new Refused(error)
  }
  // Some servers send everything again.
  const start = answer.status === 206 ? have : 0
  let at = start
  const counted = new Transform({
    transform(chunk, _, done) {
      at += chunk.length
      count()
      done(at > bytes ? new Refused('the file is longer than it should be') : null, chunk)
    },
  })
  // Two starts at once write the same bytes to the same places.
  const file = createWriteStream(path, { flags: start > 0 ? 'r+' : 'w', start })
  await pipeline(Readable.fromWeb(answer.body), counted, file)
}

const sizeOf = (path) => statSync(path, { throwIfNoEntry: false })?.size ?? 0

async function sumOf(path) {
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

const reasonOf = (error) => error.cause?.code ?? error.message
