import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fetchModel, missingBytes } from '../companions/service/models/fetching.mjs'
import { startsModels } from '../companions/service/models/folders.mjs'
import { MODELS } from '../companions/service/models/table.mjs'
import { say } from './install.mjs'

/** All of them; whoever has a speech model of their own, or wants none, gets no other. */
const wanted = () =>
  Object.values(MODELS).filter((it) => it !== MODELS.speech || process.env.RAVVEL_SPEECH_MODEL === undefined)

/** It counts in steps of so many percent. */
const STEP = 10

/** Fetches the models that aren't here, the smallest first. What fails costs one line. */
export async function fetchModels(models = wanted(), folder = startsModels(), { tell = say, waits } = {}) {
  if (!folder) return
  const missing = models
    .map((model) => ({ model, into: join(folder, model.name) }))
    .filter(({ into }) => !existsSync(into))
    .map((it) => ({ ...it, bytes: missingBytes(it.model, it.into) }))
    .sort((a, b) => a.bytes - b.bytes)
  if (missing.length === 0) return
  const names = new Intl.ListFormat('en').format(missing.map(({ model }) => model.what))
  const total = missing.reduce((sum, { bytes }) => sum + bytes, 0)
  tell(
    `Fetching ${names} (${Math.round(total / 1e6)} MB) in the background. To do without, set RAVVEL_MODELS to nothing`,
  )
  let told = 0
  const count = (bytes) => {
    const percent = Math.floor((100 * bytes) / total / STEP) * STEP
    if (percent > told) tell(`Models: ${percent} %`)
    told = Math.max(told, percent)
  }
  let before = 0
  for (const { model, into, bytes } of missing) {
    before += bytes
    try {
      await fetchModel(model, into, { waits, onMissing: (left) => count(before - left) })
      tell(`Arrived: ${model.what}`)
    } catch (error) {
      tell(
        `Not here yet: ${model.what} (${error.cause?.code ?? error.message}); the next start goes on with it`,
      )
    }
  }
}
