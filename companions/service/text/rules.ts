export type Rule = [pattern: RegExp, replacement: string]

export const apply = (rules: Rule[], text: string): string =>
  rules.reduce((result, [pattern, replacement]) => result.replace(pattern, replacement), text)

/** "The period of the war", "my first house": after one of these words the next is no mark, nor an item's number. */
export const DETERMINERS = 'a|an|the|every|my|your|his|its|our|their'

export const notNamed = (said: RegExp): RegExp =>
  new RegExp(`(?<!\\b(?:${DETERMINERS}) ?)${said.source}`, said.flags)

export const capital = (text: string): string => text.charAt(0).toUpperCase() + text.slice(1)
