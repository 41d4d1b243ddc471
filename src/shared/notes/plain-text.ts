/** A note's text without its Markdown. */
export const plainText = (markdown: string): string =>
  markdown
    .replace(/^\s*(#{1,6}|>)\s+/gm, '')
    .replace(/(\*\*|__|~~|`)/g, '')
    .trim()
