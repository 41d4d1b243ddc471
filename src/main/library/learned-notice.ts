import { t } from '../../shared/i18n'
import type { BarToast } from '../../shared/records/bar'

const LEARNED_NOTICE_MS = 8000

/** Tells on the bar which words were just added to the dictionary, for as long as they can be taken back. */
export class LearnedNotice {
  words: Array<{ id: string; term: string }> = []
  private timer: NodeJS.Timeout | undefined

  constructor(private readonly onChange: () => void) {}

  get toast(): BarToast | null {
    const [first] = this.words
    if (!first) return null
    const count = this.words.length
    const text = count === 1 ? t('bar.learned.one', { word: first.term }) : t('bar.learned.many', { count })
    return { kind: 'learned', text, action: { label: t('bar.learned.undo'), does: 'forgetLearned' } }
  }

  /** New words replace the notice of earlier ones. */
  show(words: Array<{ id: string; term: string }>): void {
    clearTimeout(this.timer)
    this.words = words
    this.timer = setTimeout(() => this.end(), LEARNED_NOTICE_MS).unref()
    this.onChange()
  }

  end(): void {
    clearTimeout(this.timer)
    this.words = []
    this.onChange()
  }
}
