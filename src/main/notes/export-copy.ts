import { markdownToHtml } from '@ravvel/markdown'
import { ClipboardItem, clipboard } from 'electron'

/** Documents and mails take the note as it looks, everything else its Markdown. */
export function copyNote(markdown: string): Promise<void> {
  const html = markdownToHtml(markdown, { interactive: false })
  return clipboard.write([new ClipboardItem({ 'text/plain': markdown, 'text/html': html })])
}
