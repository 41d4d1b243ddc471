import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { app, dialog } from 'electron'
import { t } from '../../shared/i18n'
import type { ExportFormat } from '../../shared/records/notes'

const downloads = (name: string): string => join(app.getPath('downloads'), name)

/** The "0" of "Release 2.0" is none. */
const ENDING = /\.[a-z][a-z\d]{1,3}$/i

/**
 * On Linux, the dialog adds no ending. A name without one gets that of the first kind, and where such a file is there
 * already, the dialog asks about it.
 */
async function saveAs(title: string, name: string, ...kinds: Array<[filter: string, extension: string]>) {
  let defaultPath = downloads(name)
  while (true) {
    const { canceled, filePath } = await dialog.showSaveDialog({
      title,
      defaultPath,
      filters: kinds.map(([filter, extension]) => ({ name: filter, extensions: [extension] })),
      properties: ['showOverwriteConfirmation'],
    })
    if (canceled || !filePath) return null
    if (ENDING.test(filePath)) return filePath
    defaultPath = `${filePath}.${kinds[0]![1]}`
    if (!existsSync(defaultPath)) return defaultPath
  }
}

/** Where data goes; test runs name the file beforehand. */
export const chooseExportFile = async (title: string, name: string): Promise<string | null> =>
  process.env.RAVVEL_EXPORT_PATH || saveAs(title, name, [t('main.export.filterJson'), 'json'])

/** The chosen format comes first, since that is what the dialog proposes. */
export async function chooseNoteFile(name: string, format: ExportFormat = 'md'): Promise<string | null> {
  const kinds: Array<[string, ExportFormat]> = [
    [t('main.export.filterMarkdown'), 'md'],
    [t('main.export.filterPdf'), 'pdf'],
    [t('main.export.filterWord'), 'docx'],
  ]
  kinds.sort(([, one], [, other]) => Number(other === format) - Number(one === format))
  return saveAs(t('main.notes.exportTitle'), `${name}.${format}`, ...kinds)
}

export const choosePictureFile = (name: string): Promise<string | null> =>
  saveAs(t('main.insights.saveDialogTitle'), name, [t('main.insights.filterPng'), 'png'])

export async function chooseImportFile(): Promise<string | null> {
  if (process.env.RAVVEL_IMPORT_PATH) return process.env.RAVVEL_IMPORT_PATH
  const { filePaths } = await dialog.showOpenDialog({
    title: t('main.import.title'),
    properties: ['openFile'],
    filters: [{ name: t('main.import.filterName'), extensions: ['txt', 'csv'] }],
  })
  return filePaths[0] ?? null
}

export async function chooseFolder(title: string, defaultPath: string): Promise<string | null> {
  const { filePaths } = await dialog.showOpenDialog({ title, defaultPath, properties: ['openDirectory'] })
  return filePaths[0] ?? null
}
