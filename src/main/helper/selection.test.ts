/*
 * Runs the scripts that selectionHelper sends to a page against a DOM from happy-dom, with a fake
 * page that evaluates each script in a new VM context over that document. One test walks through
 * the cases in order, because the posed application, the focus and the selected range carry over
 * from step to step.
 */
import { runInNewContext } from 'node:vm'
import { Window } from 'happy-dom'
import { expect, it, vi } from 'vitest'
import type { HelperLink } from './manager'
import { selectionHelper, type TestTarget } from './selection'

it('answers for the posed application and its test window, and leaves the rest to the helper', async () => {
  const { document, InputEvent } = new Window()
  document.body.innerHTML = '<input type="password" value="secret"><textarea>Dear Sir</textarea>'
  const area = document.querySelector('textarea')!
  const helper = {
    on: vi.fn(),
    whenReady: vi.fn(),
    call: vi.fn(async (cmd: string) => ({ event: cmd, real: true })),
  }
  // Only these two globals are handed in; a script that reached for window would throw here.
  const page = { executeJavaScript: async (code: string) => runInNewContext(code, { document, InputEvent }) }
  let app: ReturnType<TestTarget['app']> = null
  const link = selectionHelper(helper as unknown as HelperLink, {
    app: () => app,
    page: () => page,
    holdsSelection: true,
  })

  expect(await link.call('focus', { maxChars: 0 }, 2000)).toEqual({ event: 'focus', real: true })
  expect(helper.call).toHaveBeenCalledWith('focus', { maxChars: 0 }, 2000)
  app = { name: 'Mail', bundleId: 'mail', url: 'https://mail.example' }
  expect(await link.call('focus')).toEqual({
    event: 'focus',
    app: { name: 'Mail', bundleId: 'mail' },
    textField: true,
    url: 'https://mail.example',
  })

  // Nothing is focused yet, so the active element has no string value and the script answers null.
  await expect(link.call('selection')).rejects.toMatchObject({ code: 'noFocusedElement' })
  document.querySelector('input')!.focus()
  await expect(link.call('selection')).rejects.toMatchObject({ code: 'secureField' })
  area.focus()
  // Positions 5 to 8 of "Dear Sir" hold "Sir", and insert later replaces this same range.
  area.setSelectionRange(5, 8)
  expect(await link.call('selection')).toMatchObject({ text: 'Sir', length: 3, editable: true })
  // The line break and both kinds of quote would break the script's source if the text were not
  // escaped.
  expect(await link.call('insert', { text: 'Madam\n\'"' })).toEqual({ event: 'insert', read: true })
  expect(area.value).toBe('Dear Madam\n\'"')
})
