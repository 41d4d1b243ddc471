import { existsSync, mkdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import * as z from 'zod'
import type { ModelFile } from '../models/fetching.mjs'
import { fetchedFolder } from '../models/folders.mjs'
import { codeOf } from '../speech/model'

/** Where Mozilla tells which models there are, and where their files lie. */
const LIST = 'https://firefox.settings.services.mozilla.com'
const FILES = 'https://firefox-settings-attachments.cdn.mozilla.net'
const RECORDS = 'v1/buckets/main/collections/translations-models-v2/records'
/** They run these for Firefox, so we ask seldom. */
const LIST_KEPT_MS = 24 * 60 * 60_000

/** The parts of a model. Most have one vocabulary for both languages. */
const PARTS = ['model', 'vocab', 'srcvocab', 'trgvocab', 'lex'] as const
type Part = (typeof PARTS)[number]

const Hash = z.string().regex(/^[0-9a-f]{64}$/)
const PartRecord = z.object({
  fileType: z.enum(PARTS),
  sourceLanguage: z.string(),
  targetLanguage: z.string(),
  /** The engine reads the third format. */
  version: z.string().regex(/^3\b/),
  architecture: z.string().nullish(),
  decompressedHash: Hash,
  attachment: z.object({ hash: Hash, size: z.number().int().positive(), location: z.string() }),
})
type PartRecord = z.infer<typeof PartRecord>

/** The models on this computer, one for each direction to English or from it. A direction's folder is there once it is complete. */
export class Directions {
  private readonly coming = new Set<string>()
  private listing: Promise<void> | null = null

  constructor(
    private readonly root = fetchedFolder({ name: 'translation' }),
    private readonly server = process.env.RAVVEL_TRANSLATION_SERVER,
  ) {}

  /** The folders that a text goes through; null while one is missing. */
  between(from: string, to: string): string[] | null {
    const folders = stepsBetween(from, to).map((name) => this.root && join(this.root, name))
    return folders.every((folder) => folder !== null && existsSync(folder)) ? (folders as string[]) : null
  }

  /** Fetches what is missing for that. */
  fetch(from: string, to: string): void {
    const { root } = this
    if (!root) return
    for (const name of stepsBetween(from, to))
      if (!existsSync(join(root, name))) void this.fetchOne(root, name)
  }

  private async fetchOne(root: string, name: string): Promise<void> {
    if (this.coming.has(name)) return
    this.coming.add(name)
    try {
      const { fetchModel } = await import('../models/fetching.mjs')
      mkdirSync(root, { recursive: true })
      const files = this.filesFor(name, await this.records(root))
      await fetchModel({ address: '', files }, join(root, name))
    } catch (error) {
      const { message, cause } = error as Error & { cause?: { code?: string } }
      console.error(`The model that translates ${name} isn’t here yet (${cause?.code ?? message})`)
    } finally {
      this.coming.delete(name)
    }
  }

  /** What there is, as it was told within the last day. */
  private async records(root: string): Promise<PartRecord[]> {
    const path = join(root, 'records.json')
    const age = Date.now() - (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0)
    if (age > LIST_KEPT_MS) {
      this.listing ??= import('../models/fetching.mjs')
        .then(({ fetchList }) => fetchList(`${this.server ?? LIST}/${RECORDS}`, path))
        .finally(() => (this.listing = null))
      await this.listing
    }
    const { data } = z.object({ data: z.array(z.unknown()) }).parse(JSON.parse(readFileSync(path, 'utf8')))
    return data.flatMap((record) => PartRecord.safeParse(record).data ?? [])
  }

  /** The newest complete model. */
  private filesFor(name: string, records: PartRecord[]): ModelFile[] {
    const own = records
      .filter((it) => `${plain(it.sourceLanguage)}-${plain(it.targetLanguage)}` === name)
      .sort((a, b) => b.version.localeCompare(a.version, 'en', { numeric: true }))
    for (const { version, architecture } of own.filter(({ fileType }) => fileType === 'model')) {
      const release = own.filter((it) => it.version === version && it.architecture === architecture)
      const parts = new Map(release.map((it) => [it.fileType, it]))
      if (!parts.has('vocab') && !(parts.has('srcvocab') && parts.has('trgvocab'))) continue
      return [...parts].map(([part, { decompressedHash, attachment }]) => ({
        name: `${part}.${decompressedHash}`,
        bytes: attachment.size,
        sha256: attachment.hash,
        address: `${this.server ?? FILES}/${attachment.location}`,
      }))
    }
    throw new Error('there is none')
  }
}

/** "de-en" and "en-fr" lead from German to French. They are names of folders, so nothing but codes gets into them. */
function stepsBetween(from: string, to: string): string[] {
  const [source, target] = [from, to].map((tag) => codeOf(tag).replace(/[^a-z]/g, ''))
  if (source === target) return []
  return source === 'en' || target === 'en' ? [`${source}-${target}`] : [`${source}-en`, `en-${target}`]
}

/** Models for the traditional signs of Chinese are none of ours: we convert. */
const plain = (tag: string): string => (/hant/i.test(tag) ? tag : codeOf(tag))

/** The files of a model's folder, whose names tell what they are and what they hold. */
export const partsOf = (names: string[]): Partial<Record<Part, { name: string; hash: string }>> =>
  Object.fromEntries(names.map((name) => [name.split('.')[0], { name, hash: name.split('.')[1] }]))
