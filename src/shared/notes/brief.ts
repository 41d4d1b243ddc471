import { literally } from '@ravvel/contract/patterns'
import { DEFAULT_LOCALE } from '@ravvel/i18n'
import { getLocale, localeTag, t } from '../i18n'
import type { DetectedMeeting } from '../records/meeting'

/** A piece of a sentence; names stand out. */
export interface BriefPart {
  text: string
  isBold: boolean
}

const LENGTH = 220
const MOST_NAMES = 3

const ENTITIES: Record<string, string> = {
  '&amp;': '&',
  '&lt;': '<',
  '&gt;': '>',
  '&quot;': '"',
  '&#39;': "'",
  '&nbsp;': ' ',
}

/** From such a line on, an invitation only says how to dial in. */
const BOILERPLATE = [
  /^[\s\-_=*~•─━.]{8,}$/,
  /^join (zoom|with google meet|the meeting|on your (computer|mobile)|microsoft teams|webex)/i,
  /is inviting you to a scheduled/i,
  /^microsoft teams (meeting|need help)/i,
  /^(meeting id|passcode|meeting number|video call link|find your local number|or dial|one tap mobile)\b/i,
  /do not edit this section/i,
]
const DIAL_IN = /^(join|meeting id|passcode|password|dial[- ]?in)\b/i
const ADDRESS = /\b(?:https?:\/\/(?:www\.)?|www\.)([^\s/?#]+)\S*?([.,;:!?)]*)(?=\s|$)/gi

const LINK = /<a\b[^<>]*\bhref="(https?:[^"]*)"[^<>]*>([^<>]*)<\/a>/gi

/** What somebody wrote into an invitation, line by line, with the addresses behind its words. */
export const agendaOf = (description: string | null | undefined): string =>
  writtenIn(
    description?.replace(LINK, (_, address, words) =>
      /^\s*(?:https?:|$)/.test(words) ? address : `${words} ${address}`,
    ),
  )

/** An invitation's text without its markup and the ways to join. */
function writtenIn(description: string | null | undefined): string {
  const lines = (description ?? '')
    .replace(/<br\s*\/?>|<\/?(p|div|li|h[1-6]|tr|ul|ol)\b[^<>]*>/gi, '\n')
    .replace(/<[^<>]*>/g, '')
    .replace(/&(amp|lt|gt|quot|#39|nbsp);/g, (entity) => ENTITIES[entity]!)
    .split('\n')
    .map((line) => line.trim())
  const end = lines.findIndex((line) => BOILERPLATE.some((it) => it.test(line)))
  return (end < 0 ? lines : lines.slice(0, end))
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

/** The same in a sentence or two. */
function shortAgendaOf(description: string | null | undefined): string {
  const text = writtenIn(description)
    .split('\n')
    // Within a sentence, a page is called by its site: without it the sentence would end in the middle.
    .map((line) => (line.replace(ADDRESS, '').trim() ? line.replace(ADDRESS, '$1$2') : ''))
    .filter((line) => line && !DIAL_IN.test(line))
    .join(' ')
    .replace(/\s+/g, ' ')
  return text.length > LENGTH ? `${text.slice(0, LENGTH - 3)}…` : text
}

function boldNames(text: string, names: readonly string[]): BriefPart[] {
  const known = names.filter((name) => name.length >= 2).sort((a, b) => b.length - a.length)
  if (known.length === 0) return [{ text, isBold: false }]
  const pattern = known.map(literally).join('|')
  return text
    .split(new RegExp(`(${pattern})`))
    .map((piece, place) => ({ text: piece, isBold: place % 2 === 1 }))
    .filter((part) => part.text !== '')
}

/** What the meeting is about, or at least who comes; null when nothing is known. */
export function meetingBrief(meeting: DetectedMeeting): BriefPart[] | null {
  const { attendeeDetails = [], attendees = [], appName, presence, isImpromptu } = meeting
  const others = attendeeDetails.filter(({ self }) => !self)
  const people = (others.length > 0 ? others.map(({ name }) => name) : attendees).filter((it) => it.trim())
  const orgs = [...new Set(others.flatMap(({ org }) => org || []))]
  const about = shortAgendaOf(meeting.description)
  if (about) return boldNames(about, [...people, ...orgs])

  const location = meeting.location?.trim().replace(/^(https?:\/\/|www\.)\S+$/i, '') ?? ''
  if (people.length > 0) {
    return boldNames(companySentence(people, orgs, location), [...people.slice(0, MOST_NAMES), ...orgs])
  }
  if (location) return [{ text: location, isBold: false }]
  if (!isImpromptu) return null
  const key = presence === 'lobby' ? 'notes.brief.impromptuLobby' : 'notes.brief.impromptuCall'
  return boldNames(t(key, { app: appName }), [appName])
}

function companySentence(all: string[], orgs: string[], location: string): string {
  const names = nameList(all.slice(0, MOST_NAMES))
  const more = all.length - MOST_NAMES
  const people =
    more > 0
      ? t('notes.brief.peopleMore', { names: all.slice(0, MOST_NAMES).join(', '), count: more })
      : names
  const org = orgs.length === 1 ? orgs[0]! : ''
  if (org && location) return t('notes.brief.withOrgLocation', { people, org, location })
  if (org) return t('notes.brief.withOrg', { people, org })
  return location ? t('notes.brief.withLocation', { people, location }) : t('notes.brief.with', { people })
}

/** "Ana, Jonas and Priya". */
function nameList(names: readonly string[]): string {
  // American English would put a comma before the "and".
  const tag = getLocale() === DEFAULT_LOCALE ? 'en-GB' : localeTag()
  return new Intl.ListFormat(tag, { type: 'conjunction' }).format(names)
}

const SKY = '#0ea5e9'

/** A calendar's own colour; purple is left to the system's own marks. */
export function calendarColor(color: string | null | undefined): string {
  const digits = /^#([\da-f]{3}|[\da-f]{6})$/i.exec(color?.trim() ?? '')?.[1]
  if (!digits) return SKY
  const size = digits.length / 3
  const channels = [0, 1, 2].map((place) => {
    const channel = digits.slice(place * size, (place + 1) * size)
    return Number.parseInt(size === 1 ? channel + channel : channel, 16) / 255
  })
  const [hue, saturation] = hueAndSaturation(channels)
  return hue >= 230 && hue <= 325 && saturation > 0.15 ? SKY : `#${digits}`
}

function hueAndSaturation([red = 0, green = 0, blue = 0]: number[]): [hue: number, saturation: number] {
  const most = Math.max(red, green, blue)
  const range = most - Math.min(red, green, blue)
  if (range === 0) return [0, 0]
  const sixth =
    most === red
      ? (green - blue) / range
      : most === green
        ? 2 + (blue - red) / range
        : 4 + (red - green) / range
  return [(sixth * 60 + 360) % 360, range / (1 - Math.abs(2 * most - range - 1))]
}
