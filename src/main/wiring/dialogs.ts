import { join } from 'node:path'
import { app, dialog } from 'electron'
import { t } from '../../shared/i18n'
import type { ExportFormat } from '../../shared/records/notes'

const downloads = (name: string): string => join(app.getPath('downloads'), name)

async function saveAs(title: string, name: string, ...kinds: Array<[filter: string, extension: string]>) {
  const { canceled, filePath } = await dialog.showSaveDialog({
    title,
    defaultPath: downloads(name),
    filters: kinds.map(([filter, extension]) => ({ name: filter, extensions: [extension] })),
  })
  return canceled || !filePath ? null : filePath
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
