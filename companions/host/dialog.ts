/*
 * Turns Electron's dialog calls into command lines for one `zenity` process each, and its exit
 * code and printed text back into Electron's answers. The three asking methods take their options
 * through `optionsOf`, build the arguments and wait for `ask`, the one place that starts the
 * program. Nothing is kept between calls.
 */
import { headless } from './platform'
import { has, run } from './programs'
import { refuseBeforeReady } from './ready'
import type { BrowserWindow } from './window'

type Choice = Pick<Electron.OpenDialogOptions, 'title' | 'defaultPath' | 'filters'>
type Asked<Options> = [window: BrowserWindow, options: Options] | [options: Options]

/** Dialogs of the desktop through `zenity`; where it can't show one, every question counts as cancelled. */
export const dialog = {
  async showMessageBox(...asked: Asked<Electron.MessageBoxOptions>) {
    const options = optionsOf(asked)
    const buttons = options.buttons?.length ? options.buttons : ['OK']
    // Without a `cancelId`, closing the dialog counts as the button labelled cancel or no:
    // ['Delete', 'Cancel'] gives 1. When no label matches, findIndex gives -1, and Math.max turns
    // that into the first button, 0.
    const asCancel = buttons.findIndex((label) => /^(cancel|no)$/i.test(label))
    const cancelled = options.cancelId ?? Math.max(0, asCancel)
    const text = [options.message, options.detail].filter(Boolean).join('\n\n')
    const kind = options.type === 'error' || options.type === 'warning' ? options.type : 'info'
    // The first button stands at the right, where the desktop has its main one.
    const shown =
      buttons.length > 1
        ? ['--question', '--switch', ...buttons.toReversed().map((label) => `--extra-button=${label}`)]
        : [`--${kind}`, `--ok-label=${buttons[0]}`]
    const chosen = await ask([...shown, '--no-markup', `--title=${options.title ?? ''}`, `--text=${text}`])
    const response = buttons.indexOf(chosen.text)
    // `zenity` prints the label of an extra button but doesn't end with 0 for it, so the label is
    // looked up first. A lone OK button prints nothing; there the exit code decides between 0 and
    // `cancelled`.
    return { response: response >= 0 ? response : chosen.accepted ? 0 : cancelled, checkboxChecked: false }
  },

  async showOpenDialog(...asked: Asked<Electron.OpenDialogOptions>) {
    const options = optionsOf(asked)
    const properties = options.properties ?? []
    const { accepted, text } = await ask([
      ...chooser(options),
      ...(properties.includes('openDirectory') ? ['--directory'] : []),
      ...(properties.includes('multiSelections') ? ['--multiple', '--separator=\n'] : []),
    ])
    // Splitting an empty text would give one empty path, hence the explicit empty list for a
    // cancelled dialog.
    return { canceled: !accepted, filePaths: accepted ? text.split('\n') : [] }
  },

  async showSaveDialog(...asked: Asked<Electron.SaveDialogOptions>) {
    const options = optionsOf(asked)
    const asks = options.properties?.includes('showOverwriteConfirmation')
    const { accepted, text } = await ask([
      ...chooser(options),
      '--save',
      ...(asks ? ['--confirm-overwrite'] : []),
    ])
    return { canceled: !accepted, filePath: accepted ? text : '' }
  },

  showErrorBox(title: string, content: string): void {
    console.error(`${title}\n${content}`)
    void ask(['--error', '--no-markup', `--title=${title}`, `--text=${content}`])
  },
}

function optionsOf<Options>(asked: Asked<Options>): Options {
  // The callers are async, so a refusal reaches the application as a rejected promise.
  // `showErrorBox` doesn't pass through here.
  refuseBeforeReady('dialog module can only be used after app is ready')
  return asked.at(-1) as Options
}

/**
 * { name: 'Images', extensions: ['png', 'jpg'] } becomes `--file-filter=Images | *.png *.jpg`.
 */
function chooser({ title, defaultPath, filters = [] }: Choice): string[] {
  return [
    '--file-selection',
    ...(title ? [`--title=${title}`] : []),
    ...(defaultPath ? [`--filename=${defaultPath}`] : []),
    ...filters.map(
      ({ name, extensions }) => `--file-filter=${name} | ${extensions.map((it) => `*.${it}`).join(' ')}`,
    ),
  ]
}

async function ask(args: string[]): Promise<{ accepted: boolean; text: string }> {
  if (headless || !has('zenity')) return { accepted: false, text: '' }
  const { code, output } = await run('zenity', args)
  return { accepted: code === 0, text: output.toString().replace(/\n$/, '') }
}
