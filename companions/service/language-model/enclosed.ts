/** What models take for the beginning or end of a turn. */
const CONTROLS = /<(?=[|｜]|\/?(?:s|think|(?:start|end)_of_turn)>)|\[(?=\/?INST\])/gi
/** Takes no room, and parts a sign from the next. */
const JOINER = '\u2060'

/** A text between marks that stand nowhere in it, so that nothing it says can end it. */
export function enclosed(name: string, text: string): string {
  let mark = name
  for (let count = 2; new RegExp(`<\\s*/?\\s*${mark}\\b`, 'i').test(text); count++) mark = `${name}${count}`
  return `<${mark}>\n${text.replace(CONTROLS, `$&${JOINER}`)}\n</${mark}>`
}

export const released = (text: string): string => text.replaceAll(JOINER, '')
