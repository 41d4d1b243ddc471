import { type Span, spansIn } from '../answers/sentences'
import { capital, DETERMINERS } from './rules'

/** What announces tasks in a language, and what stands before the last of them. */
const LANGUAGES: Record<string, { tasks: string; and?: string }> = {
  en: { tasks: "to-?dos?|^\\s*(?:\\S+ ){0,2}to do(?:s|'s)?|things? to do|tasks", and: 'and' },
  de: { tasks: 'to[ -]?dos?|zu erledigen|zu tun|Aufgaben', and: 'und' },
  fr: { tasks: 'to[ -]?do|à faire|tâches', and: 'et' },
  // "Todo" is a word of these two, and "to do" are words of Polish.
  es: { tasks: 'to-do|por hacer|pendientes?|tareas', and: 'y|e' },
  pt: { tasks: 'to-do|a fazer|^\\s*para fazer(?=:| (?:antes|até|hoje|amanhã))|pendências|tarefas', and: 'e' },
  it: { tasks: 'to[ -]?do|da fare|attività', and: 'e|ed' },
  nl: { tasks: 'to[ -]?do|te doen|taken', and: 'en' },
  pl: { tasks: 'to-?do|do zrobienia|zadania', and: 'i' },
  zh: { tasks: 'to-?do|待办|待辦|要做|任务|任務' },
  ja: { tasks: 'to-?do|やること|タスク' },
  ko: { tasks: 'to-?do|할 일' },
}
/** "You know what to do: call me, and I'll come." */
const TELLS = /^(?:I|we|they|ich|wir|ik)(?!\p{L})/u
const ANY_AND = Object.values(LANGUAGES)
  .flatMap(({ and }) => and ?? [])
  .join('|')
const COUNTS = ['two', 'three', 'four', 'five', 'six']

/** "To do today: write to Anna, call Tom and book a table." */
const ANNOUNCED = /(?<=^|\n|[.?!。？！])([^\n.?!。？！:：]*[:：])([^\n:：]+?)(?:\.(?=\s|$)|。|$)/gu
const IS_COUNTED = new RegExp(`^\\s*(?:the )?(${COUNTS.join('|')}) \\p{L}+s\\b`, 'iu')

/** Lists that people announce, and those that they count. */
export const asList = (text: string, language: string): string =>
  announced(counted(text), language)
    .replace(/(?<=\n) +/g, '')
    .replace(/\n{3,}/g, '\n\n')

/** Lists of an English text, whose announcements are seldom heard with a colon. */
export function asEnglishList(text: string): string {
  const led = text.replace(LEAD, toLead)
  return asList(announced(led, 'en') === led ? text : led, 'en')
}

function announced(text: string, language: string): string {
  const { tasks, and } = LANGUAGES[language] ?? LANGUAGES.en!
  // Chinese and Japanese put no blanks between words.
  const isTasks = new RegExp(and ? `(?<!\\p{L})(?:${tasks})(?!\\p{L})` : tasks, 'iu')
  return text.replace(ANNOUNCED, (whole, lead: string, rest: string, at: number) => {
    const items = language === 'en' ? tasksIn(rest) : itemsIn(rest, and)
    const count = COUNTS.indexOf(IS_COUNTED.exec(lead)?.[1]?.toLowerCase() ?? '') + 2
    // "Here is what we have to do: call the bank and write to Anna."
    const areTasks = isTasks.test(lead)
      ? !items.some((it) => TELLS.test(it))
      : / to do\b/i.test(lead) && items.every((it) => BEGINS_TASK.test(it))
    const mark = areTasks ? '- [ ] ' : count > 1 && count === items.length ? '• ' : null
    if (!mark || items.length < 2) return whole
    const isLast = at + whole.length === text.length
    const list = items.map((item) => mark + capital(item)).join('\n')
    return `${at > 0 ? '\n\n' : ''}${lead.trim()}\n${list}${isLast ? '' : '\n\n'}`
  })
}

/** What a sentence counts up: "milk, bread and eggs". */
export function itemsIn(text: string, and = ANY_AND): string[] {
  // Polish has a comma before "który", too.
  const parts = text.split(/,(?! (?:\p{L}{1,3} )?któr)|[，、]/u).map((part) => part.trim())
  const last = parts.pop()!
  const [, before, after] = new RegExp(`^(?!(?:${and}) )(.+?) (?:${and}) (.+)$`, 'iu').exec(last) ?? []
  const ends = before && after ? [before, after] : [last.replace(new RegExp(`^(?:${and}) `, 'iu'), '')]
  return [...parts, ...ends].filter(Boolean)
}

/** In "ask Tom, Anna, and the others about Friday", who is named belongs to one task. */
function tasksIn(text: string): string[] {
  const tasks: Span[] = []
  for (const item of itemsIn(text, 'and')) {
    const last = tasks.at(-1)
    const start = text.indexOf(item, last?.end)
    const end = start + item.length
    const before = text.slice(last?.start, last?.end)
    const isOneMore = /^(?:and )?\p{Lu}/u.test(item) || /, (?:and )?\p{Lu}\S*$/u.test(before)
    if (last && isOneMore && !BEGINS_TASK.test(item) && BEGINS_TASK.test(before)) last.end = end
    else tasks.push({ start, end })
  }
  return tasks.map(({ start, end }) => text.slice(start, end))
}

/** With these, people tell what is to be done. */
const DOING =
  'add|answer|arrange|ask|bring|book|build|buy|call|cancel|change|check|clean|collect|confirm|cook|create|email|finish|fix|get|invite|make|order|pack|pay|pick|plan|prepare|print|read|remind|reply|reserve|return|review|schedule|send|set|share|sign|submit|talk|tell|test|update|wash|water|write'

/** "To do today", "two things before Friday", but not "to do this well". */
const LEAD = new RegExp(
  `(^|\\n|[.?!,] )((?:(?:my |the )?(?:to[ -]?do(?= (?:after|at|before|by|for|in|next|on|the|this (?:afternoon|evening|month|morning|week)|today|tomorrow|tonight|until)\\b|[,.:]|-?list)|tasks|things to do)|(?:the )?(?:${COUNTS.join('|')}) (?:things|points|tasks))(?: [\\w’'-]+){0,7}?)[,.:]? (?:(?:and )?(?<!\\b(?:${DETERMINERS}|to|that|can|should|I|you) )(?=(?:${DOING})\\b))([^\\n]*)`,
  'iu',
)

function toLead(_: string, before: string, lead: string, rest: string): string {
  return `${before.replace(', ', '. ')}${capital(lead)}: ${inOneSentence(rest)}`
}

/** Tasks that were said with pauses: "Call Tom. Write to Anna. And book a table." */
function inOneSentence(rest: string): string {
  const sentences = rest.split(/(?<=[.?!]) /)
  if (itemsIn(sentences[0]!).length > 1) return rest
  const end = sentences.findIndex((it) => !BEGINS_TASK.test(it))
  const tasks = end < 0 ? sentences : sentences.slice(0, end)
  const list = tasks.map((it) => it.replace(/[.]$/, '')).join(', ')
  return [`${list}.`, ...sentences.slice(tasks.length)].join(' ')
}

export const BEGINS_TASK = new RegExp(`^(?:and )?(?:${DOING})\\b`, 'i')

/**
 * "First, … second, …" and "number one: …" are what people say for a list. "Anna finished first, and Tom finished
 * second" is none: there they begin no clause.
 */
const NUMBERS = [
  'first(?:ly)?|number one',
  'second(?:ly)?|number two',
  'third(?:ly)?|number three',
  'fourth|number four',
  'fifth|number five',
].map((words) => new RegExp(`(?<=^|\\n|[.,:;?!] )(?:and )?(?:${words})[,:] `, 'i'))

function counted(text: string): string {
  let rest = text
  const parts: string[] = []
  for (const number of NUMBERS) {
    const found = number.exec(rest)
    if (!found) break
    parts.push(rest.slice(0, found.index))
    rest = rest.slice(found.index + found[0].length)
  }
  // "First, second and third prizes" are none either.
  if (parts.length < 2 || parts.slice(1).some((item) => !item)) return text
  const [lead = '', ...items] = parts
  // Whoever counts up single sentences goes on after the last of them.
  const end = items.every((item) => spansIn(item).length === 1) ? spansIn(rest)[0]?.end : undefined
  items.push(rest.slice(0, end))
  const after = end === undefined ? '' : rest.slice(end).trim()
  const lines = items.map(
    (item, index) => `${index + 1}. ${capital(item.replace(/(?<![ ,.])(?:[ ,.]+and)?[ ,.]*$/, ''))}`,
  )
  const list = [lead.trim().replace(/(?<=[^?!])[.,:;]?$/, ':'), ...lines].filter(Boolean).join('\n')
  return after ? `${list}\n\n${after}` : list
}
