import { closeSync, existsSync, fstatSync, openSync, readdirSync, readFileSync, readSync } from 'node:fs'
import { join } from 'node:path'
import { DICTATION_LANGUAGES } from '@ravvel/i18n/spoken'
import { smallModelFolder } from '../models/folders.mjs'

/** A speech model on this computer's disk, in ONNX files. */
interface Files {
  encoder: string
  tokens: string
  /** The tags by which it can be told what is spoken. */
  tags: string[]
}

/** A transducer, which is fed while somebody speaks. */
export interface StreamingModel extends Files {
  decoder: string
  joiner: string
}

/** Takes whole pieces. */
export interface SmallModel extends Files {
  mergedDecoder: string
}

export type Model = StreamingModel | SmallModel

/** The model that is here from the first start on; null where nobody has fetched it. */
export function smallModel(folder = smallModelFolder()): SmallModel | null {
  if (!existsSync(folder)) return null
  return {
    encoder: join(folder, 'encoder_model.onnx'),
    mergedDecoder: join(folder, 'decoder_model_merged.onnx'),
    tokens: join(folder, 'tokens.txt'),
    tags: ['en'],
  }
}

/** The interface's languages, in case the model doesn't say what it knows. */
const TAGS = 'en-US de fr es pt-BR it nl pl ja ko zh'.split(' ')

/** The model in a folder; null as long as it isn't complete. */
export function modelIn(folder: string): StreamingModel | null {
  let names: string[]
  try {
    names = readdirSync(folder)
  } catch {
    return null
  }
  const file = (part: string, ending: string) => {
    const name = names.find((it) => it.startsWith(part) && it.endsWith(ending))
    return name && join(folder, name)
  }
  const [encoder, decoder, joiner] = ['encoder', 'decoder', 'joiner'].map((part) => file(part, '.onnx'))
  const tokens = file('tokens', '.txt')
  if (!encoder || !decoder || !joiner || !tokens) return null
  return { encoder, decoder, joiner, tokens, tags: learntOf(tagsOf(encoder), tokens) }
}

/**
 * The tags of what a model has learnt. It may have room for more; but each of those has a sign among its tokens, such as
 * "<de-DE>".
 */
function learntOf(tags: string[], tokens: string): string[] {
  const signs = new Set(readFileSync(tokens, 'utf8').match(/^<[a-z]{2,3}(?:-\w+)+>(?= )/gm))
  return signs.size > 0 ? tags.filter((tag) => signs.has(`<${tag}>`)) : tags
}

const END_BYTES = 64 * 1024

/** What the model says about itself stands at the end of its file, behind hundreds of megabytes. */
function tagsOf(encoder: string): string[] {
  const file = openSync(encoder, 'r')
  try {
    const { size } = fstatSync(file)
    const end = Buffer.alloc(Math.min(size, END_BYTES))
    readSync(file, end, 0, end.length, size - end.length)
    const [, prompts = ''] = /prompt_dictionary[^{]{1,8}(\{[^}]*\})/.exec(end.toString('latin1')) ?? []
    return Object.keys(JSON.parse(prompts))
  } catch {
    return TAGS
  } finally {
    closeSync(file)
  }
}

/** The code by which people choose the language of a tag: "de" for "de-AT". */
export function codeOf(tag: string): string {
  const [code = ''] = tag.toLowerCase().split('-')
  return code === 'nb' || code === 'nn' ? 'no' : code
}

/** The languages that a model hears, of those that people can choose. */
export function languagesOf({ tags }: Model): string[] {
  const codes = new Set(tags.map(codeOf))
  return DICTATION_LANGUAGES.map(({ code }) => code).filter((code) => codes.has(code))
}

/** The model's own tag for a language. It takes any other for none at all, and a plain "en" may be British. */
export function tagFor(language: string, { tags }: Model): string | undefined {
  const code = codeOf(language)
  const wanted = language.includes('-') ? language : `${code}-${new Intl.Locale(code).maximize().region}`
  return (
    tags.find((tag) => tag.toLowerCase() === wanted.toLowerCase()) ??
    tags.find((tag) => tag === code) ??
    tags.find((tag) => codeOf(tag) === code)
  )
}
