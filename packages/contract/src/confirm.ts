/** A name that a person types to confirm something: in any case, and with the apostrophe that keyboards have. */
const folded = (text: string): string => text.trim().toLowerCase().replaceAll('’', "'")

export const isTyped = (typed: string, name: string): boolean => folded(typed) === folded(name)
