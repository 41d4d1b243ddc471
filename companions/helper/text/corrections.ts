import type { HelperEvents, HelperFields } from '@ravvel/contract/helper'
import { requiredText, type Say } from '../lines'
import type { Content, Desktop, Field } from '../system'

/** Longer documents are not read over and over for a corrected word. */
const MAX_CHARS = 20_000

type Watch = HelperFields<'watchPostPaste'>
type Report = Omit<HelperEvents['postPasteEdited'], 'current'>

/** Watches what the person changes in a text that has just been inserted, and reports it once. */
export class Corrections {
  private polling: NodeJS.Timeout | undefined

  constructor(
    private readonly desktop: () => Promise<Desktop>,
    private readonly say: Say,
  ) {}

  async watch(watch: Watch): Promise<void> {
    const pasted = requiredText(watch, 'pasted')
    clearInterval(this.polling)
    const desktop = await this.desktop()
    const window = await desktop.frontWindow()
    const field = window && (await desktop.field(window))
    if (!field?.hasText || field.secure) return
    const content = await field.content()
    const text = whole(content)
    const at = content.before.lastIndexOf(pasted)
    if (at < 0 || text.length > MAX_CHARS) return
    this.poll(field, watch, text, {
      id: watch.id,
      before: text.slice(0, at),
      pasted,
      after: text.slice(at + pasted.length),
    })
  }

  /** Waits until the edited text has stayed the same for a while, or until the field is emptied or gone. */
  private poll(field: Field, { windowMs, pollMs, idleMs }: Watch, original: string, report: Report): void {
    const startedAt = performance.now()
    let current = original
    let changedAt = startedAt
    const polling = setInterval(async () => {
      const text = await field.content().then(whole, () => '')
      if (this.polling !== polling) return
      const now = performance.now()
      const isGone = text === ''
      if (!isGone && text !== current) {
        current = text
        changedAt = now
      }
      const isSettled = current !== original && now - changedAt >= idleMs
      if (!isGone && !isSettled && now - startedAt < windowMs) return
      clearInterval(polling)
      this.polling = undefined
      if (current !== original) this.say('postPasteEdited', { ...report, current })
    }, pollMs)
    this.polling = polling
  }
}

const whole = ({ before, selected, after }: Content): string => before + selected + after
