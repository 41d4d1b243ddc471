/*
 * Moves rows between two real database files in a temporary folder, one for the device and one for
 * the person, and looks at what each holds afterwards. The tests cover rows that clash with what
 * the person has, a move that breaks off between copy and deletion, and rows that the second file
 * refuses. Failures are staged by replacing single methods of a store and putting them back before
 * the move is repeated.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CoreHandle } from '@ravvel/contract/core-module'
import { beforeEach, expect, test } from 'vitest'
import * as core from '../../../companions/core'
import { moveRows } from './adoption'

const { Store } = core

let device: CoreHandle
let person: CoreHandle

beforeEach(() => {
  const dir = mkdtempSync(join(tmpdir(), 'ravvel-adoption-'))
  device = Store.open(join(dir, 'device.db'))
  person = Store.open(join(dir, 'person.db'))
})

const note = (title: string, folderId?: string) => ({
  kind: 'voice' as const,
  title,
  bodyText: title,
  transcript: '',
  folderId,
})
const move = () => moveRows(device, person, () => true)
const page = { limit: 99 }

test('every kind of row moves once, and what the person has already stays as it is', async () => {
  const [from, to] = [device.localScope(), person.localScope()]
  device.addDictation(from, {
    rawText: 'r',
    formattedText: 'f',
    durationMs: 5,
    audioPath: '/r/a.wav',
    createdAt: 7,
  })
  // The phrases differ only in case. The person's store reports a conflict, which `hasAfter` takes
  // as being there already, so the device's row goes and the person's expansion stays.
  device.addSnippet(from, 'sig', 'Device', 'private')
  person.addSnippet(to, 'SIG', 'Person', 'private')
  device.setStyle(from, 'email', 'casual', '')
  person.setStyle(to, 'email', 'formal', '')
  // `sameName` trims and lowers both names, so this folder is matched with the person's `Work` and
  // its note is filed there.
  const work = device.addFolder(from, 'work ', 'private')
  const { id: sameFolder } = person.addFolder(to, 'Work', 'private')
  const { id: noteId } = device.addNote(from, note('n', work.id))
  const heard = device.addListenItem!(from, 'Essay', 'one two three', null)
  device.setListenPosition!(heard.id, 4, false)
  // Two rows share one key. `onePerKey` picks the one without a device, and a single step then
  // deletes both.
  device.setSetting(from.ownerId, 'accent', '"device"', true)
  device.setSetting(from.ownerId, 'accent', '"account"', false)

  // Dictation, snippet, note, listen item and setting make five. The snippet counts although it
  // was there before; the style and the folder do not.
  expect(await move()).toBe(5)
  expect(person.listDictations(to, page).items).toMatchObject([
    { rawText: 'r', formattedText: 'f', durationMs: 5, audioPath: '/r/a.wav', createdAt: 7 },
  ])
  expect(person.listSnippets(to, page).items).toMatchObject([{ expansion: 'Person' }])
  expect(person.listStyles(to)).toMatchObject([{ tone: 'formal' }])
  expect(person.getNote(noteId)).toMatchObject({ title: 'n', folderId: sameFolder })
  expect(person.listListenItems(to, 'in_progress', page).items).toMatchObject([
    { title: 'Essay', positionChars: 4 },
  ])
  expect(person.listSettings!(to.ownerId)).toMatchObject([
    { key: 'accent', value: '"account"', deviceId: null },
  ])
  expect(device.listFolders(from, page).items).toEqual([])
  expect(await move()).toBe(0)
})

test('a dictation that a crash left in both files is there once', async () => {
  const from = device.localScope()
  // Both have the same `createdAt`, so only the text can tell a copied dictation from one still to
  // be moved.
  for (const text of ['a', 'b']) {
    device.addDictation(from, { rawText: text, formattedText: text, durationMs: 5, createdAt: 7 })
  }
  const { deleteDictation } = device
  // Breaks off after the person's file has the row but before the device's file lets go of it.
  device.deleteDictation = () => {
    throw new Error('killed')
  }
  await expect(move()).rejects.toThrow('killed')
  Object.assign(device, { deleteDictation })
  // The repeated move finds the first row by time and text, adds no second copy and only deletes
  // it from the device.
  await move()
  const texts = person.listDictations(person.localScope(), page).items.map(({ rawText }) => rawText)
  expect(texts.sort()).toEqual(['a', 'b'])
})

test('what the person’s file refuses stays on the device, a note with its folder', async () => {
  const from = device.localScope()
  const folder = device.addFolder(from, 'Work', 'private')
  device.addNote(from, note('refused', folder.id))
  device.addNote(from, note('taken', folder.id))
  device.addWord(from, 'refused', 'private')
  const { addNote, addWord } = person
  // Just one note is refused, so the folder is already copied and the other note moves, while the
  // device's folder is still in use.
  person.addNote = (scope, input, id) => {
    if (input.title === 'refused') throw new Error('the disk is full, nothing was saved')
    return addNote(scope, input, id)
  }
  person.addWord = () => {
    // A message that doesn't begin with `conflict` means that the word is not in the list, so it
    // must stay on the device.
    throw new Error('invalid: no')
  }
  await move()
  expect(device.listNotes(from, page).items).toMatchObject([{ title: 'refused', folderId: folder.id }])
  expect(device.listFolders(from, page).items).toHaveLength(1)
  expect(device.listWords(from, page).items).toHaveLength(1)

  Object.assign(person, { addNote, addWord })
  // The folder from the first move is found by its name and used again, so both notes end up in
  // the same one.
  await move()
  expect(device.listFolders(from, page).items).toEqual([])
  const [personFolder] = person.listFolders(person.localScope(), page).items
  const notes = person.listNotes(person.localScope(), page).items
  expect(notes.map((row) => [row.title, row.folderId])).toEqual([
    ['refused', personFolder!.id],
    ['taken', personFolder!.id],
  ])
})
