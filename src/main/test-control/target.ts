/*
 * Stands in for another application during test runs: it opens a window with either a plain form
 * or an editor that rewrites pastes, puts the focus there, and reads the result back. `pose` and
 * `poseRich` take their page from `open`, call `takeFocus`, then run a script inside the page;
 * `read` and `readRich` each fit the page of their own pose. Both poses share one window, so
 * changing pages destroys the one before.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { app, BrowserWindow } from 'electron'

/** The application that the test window poses as. */
export interface PosedApp {
  name: string
  bundleId?: string
  url?: string
}

/**
 * `pose` recognises this page by its title, so the title here and the one it compares must stay
 * the same.
 */
const PLAIN_PAGE = `<!doctype html><title>Ravvel shortcuts test</title>
<style>body { margin: 12px; font: 14px sans-serif } input, textarea { box-sizing: border-box; width: 100% }
textarea { height: 220px }</style>
<input type="password"><textarea></textarea>`

/** Rewrites what is pasted, as rich editors do: lists, paragraphs and typographic quotes. */
const RICH_PAGE = `<!doctype html><title>Ravvel rich test</title>
<style>body { margin: 0; background: #fff } div { min-height: 260px; padding: 12px; font: 14px sans-serif }</style>
<div contenteditable></div>
<script>
  window.pastes = 0
  const typographic = (text) =>
    text.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/"([^"]*)"/g, '“$1”').replace(/'/g, '’')
  const markup = (text) => {
    let html = ''
    let inList = false
    for (const line of text.split('\\n')) {
      const isItem = line.startsWith('• ')
      if (isItem !== inList) html += isItem ? '<ul>' : '</ul>'
      inList = isItem
      if (isItem) html += '<li>' + typographic(line.slice(2)) + '</li>'
      else if (line.trim()) html += '<p>' + typographic(line) + '</p>'
    }
    return inList ? html + '</ul>' : html
  }
  document.querySelector('div').addEventListener('paste', (event) => {
    event.preventDefault()
    window.pastes += 1
    document.execCommand('insertHTML', false, markup(event.clipboardData.getData('text/plain')))
  })
</script>`

export interface FieldContent {
  text: string
  secure: boolean
  start: number
  end: number
}

/**
 * The outer braces keep `field` local to a block, so the script can run again on a page that stays
 * open; a second top-level `const` would throw. With text 'abcd', start 1 and end 3, 'bc' ends up
 * selected.
 */
const fill = ({ text, secure, start, end }: FieldContent): string => `{
  const field = document.querySelector('${secure ? 'input' : 'textarea'}')
  field.value = ${JSON.stringify(text)}
  field.focus()
  field.setSelectionRange(${start}, ${end})
}`

const READ_FIELDS = `(() => {
  const area = document.querySelector('textarea')
  const password = document.querySelector('input').value
  const { value, selectionStart: start, selectionEnd: end } = area
  return { value, password, start, end, focused: document.hasFocus() }
})()`

const READ_RICH = `(() => {
  const area = document.querySelector('div')
  return { html: area.innerHTML, text: area.innerText, pastes }
})()`

/** A window of the run's own that stands for another application. */
export class TestTarget {
  app: PosedApp | null = null
  private window: BrowserWindow | null = null

  /**
   * Null before a window opens and after it is destroyed, so that `?.` skips a dead window.
   */
  get page() {
    return this.window && !this.window.isDestroyed() ? this.window.webContents : null
  }

  async pose(posed: Partial<PosedApp> | undefined, content: FieldContent): Promise<{ pid: number }> {
    this.app = poseOf(posed)
    if (this.page?.getTitle() !== 'Ravvel shortcuts test') await this.open(PLAIN_PAGE)
    this.takeFocus()
    await this.page?.executeJavaScript(fill(content))
    await pause(300)
    return { pid: process.pid }
  }

  /**
   * Loads the page anew each time, so the editor starts empty and `pastes` at 0; `app` keeps its
   * value.
   */
  async poseRich(): Promise<{ pid: number }> {
    await this.open(RICH_PAGE)
    this.takeFocus()
    await this.page?.executeJavaScript(`document.querySelector('div').focus()`)
    return { pid: process.pid }
  }

  read = async () => (await this.page?.executeJavaScript(READ_FIELDS)) ?? null
  readRich = async () => (await this.page?.executeJavaScript(READ_RICH)) ?? null

  close(): void {
    this.app = null
    if (this.page) this.window?.destroy()
    this.window = null
  }

  private async open(page: string): Promise<void> {
    if (this.page) this.window?.destroy()
    const webPreferences = { sandbox: true, contextIsolation: true, nodeIntegration: false }
    this.window = new BrowserWindow({ width: 560, height: 260, show: false, webPreferences })
    // Without the encoding, the '#' of a colour in the page would begin the URL's fragment and cut
    // the markup short.
    await this.window.loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(page)}`)
  }

  private takeFocus(): void {
    this.window?.show()
    app.focus({ steal: true })
    this.window?.focus()
  }
}

/**
 * Without a string `name` there is no posed application; `bundleId` and `url` are dropped unless
 * they are strings, since spreading `false` adds nothing.
 */
function poseOf({ name, bundleId, url }: Partial<PosedApp> = {}): PosedApp | null {
  if (typeof name !== 'string') return null
  return {
    name,
    ...(typeof bundleId === 'string' && { bundleId }),
    ...(typeof url === 'string' && { url }),
  }
}
