import { type AnyCommand, HelperError, type HelperLink, type HelperRecord } from './manager'

/** What a test run has put in the place of another application. */
export interface TestTarget {
  /** The application that is posed as having the focus. */
  app(): { name: string; bundleId?: string; url?: string } | null
  /** The test window's page, with its password field and text area. */
  page(): { executeJavaScript(code: string): Promise<unknown> } | null
  /** Selections are read from the test window too. */
  holdsSelection: boolean
}

/** In test runs, answers for the posed application; every other command goes to the helper. */
export function selectionHelper(helper: HelperLink, target: TestTarget): HelperLink {
  const standIn: AnyCommand = {
    call: async (cmd, fields = {}, timeoutMs) => {
      const app = target.app()
      const page = target.page()
      if (cmd === 'focus' && app) {
        const { url, ...named } = app
        return { event: 'focus', app: named, textField: true, ...(url && { url }) }
      }
      if (cmd === 'insert' && app && page) {
        const { text } = fields as { text?: unknown }
        await page.executeJavaScript(insertScript(typeof text === 'string' ? text : ''))
        return { event: 'insert', read: true }
      }
      if (cmd === 'selection' && target.holdsSelection) {
        return selectionOf((await page?.executeJavaScript(SELECTION_SCRIPT)) as FocusedField | null)
      }
      return (helper as AnyCommand).call(cmd, fields, timeoutMs)
    },
  }
  return {
    on: (event, listener) => helper.on(event, listener),
    whenReady: () => helper.whenReady(),
    call: standIn.call as HelperLink['call'],
  }
}

type FocusedField = { isPassword: true } | { isPassword: false; text: string }

function selectionOf(field: FocusedField | null | undefined): HelperRecord {
  if (!field) throw new HelperError('noFocusedElement', 'no text box is focused')
  if (field.isPassword) throw new HelperError('secureField', 'the focused field is a password field')
  const { text } = field
  return { event: 'selection', text, length: text.length, truncated: false, editable: true, via: 'test' }
}

const insertScript = (text: string): string => `{
  const area = document.querySelector('textarea')
  area.setRangeText(${JSON.stringify(text)}, area.selectionStart, area.selectionEnd, 'end')
  area.dispatchEvent(new InputEvent('input', { bubbles: true }))
}`

const SELECTION_SCRIPT = `(() => {
  const field = document.activeElement
  if (typeof field?.value !== 'string') return null
  if (field.type === 'password') return { isPassword: true }
  return { isPassword: false, text: field.value.slice(field.selectionStart, field.selectionEnd) }
})()`
