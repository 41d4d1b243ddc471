/*
 * Runs Directions against a test server and an empty temporary folder, both made anew for each
 * test. As fetch returns before anything has arrived, the tests wait until the folders are there
 * or an error is logged, and then look at what the server was asked for. Faults pushed beforehand
 * spoil an answer.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Directions } from './directions'
import { Mozilla } from './testing/mozilla'

const hola = { word: 'hola' }
let mozilla: Mozilla
let root: string
let directions: Directions

beforeEach(async () => {
  mozilla = await Mozilla.start()
  root = mkdtempSync(join(tmpdir(), 'ravvel-directions-'))
  directions = new Directions(root, mozilla.address)
})
afterEach(() => {
  mozilla.close()
  rmSync(root, { recursive: true })
})

const fetched = (from: string, to: string) => {
  directions.fetch(from, to)
  return vi.waitFor(() => expect(directions.between(from, to)).not.toBeNull(), { timeout: 10_000 })
}

it('goes through English, fetches each direction once, and asks what there is once a day', async () => {
  for (const [from, to] of [
    ['de', 'en'],
    ['en', 'pt'],
    ['en', 'zh-Hans'],
    ['en', 'zh-Hant'],
  ])
    mozilla.teach(from!, to!, hola)
  expect(directions.between('de', 'pt-BR')).toBeNull()
  await fetched('de', 'pt-BR')
  await fetched('en', 'zh-Hant')
  await fetched('de', 'zh-Hans')
  const folders = (from: string, to: string) =>
    directions.between(from, to)!.map((it) => it.slice(root.length + 1))
  expect(folders('de', 'pt-BR')).toEqual(['de-en', 'en-pt'])
  // Both tags come down to the same code, so there are no steps: an empty list, not null, which
  // would mean that a model is missing.
  expect(folders('zh-Hans', 'zh-Hant')).toEqual([])
  // Nothing of "en-zh-Hant" is fetched: its records keep their full tag and never match the folder
  // "en-zh".
  const files = ['de-en', 'en-pt', 'en-zh-Hans'].flatMap((it) => [
    `${it}/3.0/model.zst`,
    `${it}/3.0/vocab.zst`,
  ])
  // Sorted, because the two directions from German to Portuguese load side by side. They share one
  // request for the list, and later fetches read the saved copy.
  expect(mozilla.asked.toSorted()).toEqual(
    [...files, 'collections/translations-models-v2/records'].toSorted(),
  )
})

it('takes the newest model that the engine reads', async () => {
  // Compared as plain text, "3.2" would beat "3.10"; 2.0 and 4.0 are no third format.
  for (const version of ['3.2', '3.10', '2.0', '4.0']) mozilla.teach('en', 'es', hola, version)
  await fetched('en', 'es')
  expect(mozilla.asked.slice(1)).toEqual(['en-es/3.10/model.zst', 'en-es/3.10/vocab.zst'])
})

it('goes on where a download broke off, and keeps nothing that is damaged', async () => {
  mozilla.teach('en', 'es', hola)
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  // The length is right, so only the contents can give the damage away.
  mozilla.faults.push((_, response) => void response.end(Buffer.alloc(mozilla.files.get(MODEL)!.length)))
  directions.fetch('en', 'es')
  await vi.waitFor(() => expect(complaints).toHaveBeenCalledWith(expect.stringMatching(/en-es.*damaged/)))
  complaints.mockRestore()
  expect(directions.between('en', 'es')).toBeNull()

  mozilla.faults.push(async (_, response) => {
    response.writeHead(200, { 'Content-Length': mozilla.files.get(MODEL)!.length })
    response.write(mozilla.files.get(MODEL)!.subarray(0, 5000))
    // Breaking off sooner could leave fewer bytes on disk, and the download would go on from
    // another place than 5000. The exact sum also shows that the damaged file is gone.
    await vi.waitUntil(() => bytesIn(join(root, 'en-es.part')) === 5000)
    response.destroy()
  })
  await fetched('en', 'es')
  expect(mozilla.asked).toContain(`${MODEL} bytes=5000-`)
})

const MODEL = 'en-es/3.0/model.zst'
const bytesIn = (folder: string) =>
  readdirSync(folder).reduce((sum, name) => sum + statSync(join(folder, name)).size, 0)
