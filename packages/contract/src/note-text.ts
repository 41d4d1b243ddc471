/** What a note is searched by, and what its words are counted in: the title, and what stands under it. */
export const noteText = (title: string, lines: readonly string[]): string =>
  [title, '', ...lines].join('\n').trim()

export const typedLines = (text: string): string[] =>
  text
    .split('\n')
    .map((line) => line.trim())
    .filter(Boolean)
