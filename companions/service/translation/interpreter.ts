import { readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { ConverterFunction } from 'opencc-js'
import { work } from '../worker'
import { partsOf } from './directions'
import type { Order } from './translator'

type Model = InstanceType<typeof import('fxtranslate').Translator>

/** The way through English takes two; each holds a hundred megabytes. */
const MODELS = 2

/** The life of the translating process. */
export function translate(): void {
  const loaded = new Map<string, Model>()
  const scripts = new Map<string, Promise<ConverterFunction>>()

  async function model(folder: string): Promise<Model> {
    const known = loaded.get(folder)
    loaded.delete(folder)
    const model = known ?? (await load(folder))
    loaded.set(folder, model)
    const [oldest] = loaded.keys()
    if (loaded.size > MODELS) {
      loaded.get(oldest!)!.free()
      loaded.delete(oldest!)
    }
    return model
  }

  async function inScript(text: string, load: () => Promise<ConverterFunction>): Promise<string> {
    const script = scripts.get(load.name) ?? load()
    scripts.set(load.name, script)
    return (await script)(text)
  }

  work<Order, string>(async ({ sentence, models, simplify, complicate }) => {
    let text = simplify ? await inScript(sentence, simplified) : sentence
    for (const folder of models) text = written(await model(folder), text)
    return complicate ? inScript(text, traditional) : text
  })
}

const simplified = async () => (await import('opencc-js/t2cn')).Converter({ from: 'tw', to: 'cn' })
const traditional = async () => (await import('opencc-js/cn2t')).Converter({ from: 'cn', to: 'tw' })

/** The plain call gives the same text, but takes five times as long for a long sentence. This one adds a line of figures. */
const written = (model: Model, sentence: string): string =>
  sentence && model.translateBlockPhased(sentence.replace(/\s+/g, ' '), () => {}).replace(/\n.*$/, '')

/** Its files lie there as they came, and are checked each time. A damaged one goes, so that it is fetched again. */
async function load(folder: string): Promise<Model> {
  // Elsewhere it would keep the service from starting where it can't be loaded.
  const { Translator, verifyAndDecompress } = (await import('fxtranslate')).default
  const parts = partsOf(readdirSync(folder))
  const read = (part: keyof typeof parts) => {
    const file = parts[part]
    if (!file) return undefined
    try {
      return verifyAndDecompress(readFileSync(join(folder, file.name)), file.hash)
    } catch (error) {
      rmSync(folder, { recursive: true, force: true })
      console.error(
        `The model that translates ${basename(folder)} is damaged (${error}), and is fetched again`,
      )
      throw error
    }
  }
  const source = read('vocab') ?? read('srcvocab')!
  return new Translator(read('model')!, source, read('trgvocab') ?? source, read('lex'))
}
