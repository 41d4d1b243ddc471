import { docToHtml, docToText, markdownToDoc } from '@ravvel/markdown'
import { ClipboardItem, clipboard } from 'electron'

/** Documents and mails take the note as it looks, everything else its words. */
export function copyNote(markdown: string): Promise<void> {
  const doc = markdownToDoc(markdown)
  const html = docToHtml(doc, { interactive: false })
  return clipboard.write([new ClipboardItem({ 'text/plain': docToText(doc), 'text/html': html })])
}
