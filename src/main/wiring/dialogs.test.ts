import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { chooseNoteFile } from './dialogs'

const { dialog } = vi.hoisted(() => ({ dialog: { showSaveDialog: vi.fn() } }))
vi.mock('electron', () => ({ dialog, app: { getPath: () => '/downloads' } }))

it('gives a name without an ending the chosen one, and asks again where that file exists', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-dialogs-'))
  const typed = (...names: string[]) => {
    for (const name of names) {
      dialog.showSaveDialog.mockResolvedValueOnce({ canceled: false, filePath: join(folder, name) })
    }
  }
  const chosen = async () => (await chooseNoteFile('Plan', 'pdf'))?.slice(folder.length + 1)

  const names = { 'Release 2.0': 'Release 2.0.pdf', Plan: 'Plan.pdf', 'Plan.txt': 'Plan.txt' }
  for (const [name, expected] of Object.entries(names)) {
    typed(name)
    expect(await chosen()).toBe(expected)
  }

  writeFileSync(join(folder, 'Plan.pdf'), '')
  dialog.showSaveDialog.mockClear()
  typed('Plan', 'Plan.pdf')
  expect(await chosen()).toBe('Plan.pdf')
  expect(dialog.showSaveDialog.mock.calls.map(([{ defaultPath }]) => defaultPath)).toEqual([
    '/downloads/Plan.pdf',
    join(folder, 'Plan.pdf'),
  ])
  typed('Plan')
  dialog.showSaveDialog.mockResolvedValueOnce({ canceled: true, filePath: '' })
  expect(await chosen()).toBeUndefined()
  rmSync(folder, { recursive: true })
})
