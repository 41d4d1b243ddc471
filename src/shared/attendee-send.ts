import { AttendeeSendState, type MeetingAttendee } from '@ravvel/contract/notes'
import { isRecord } from '@ravvel/contract/record'

const MOST_GUESTS = 100
const ADDRESS = /^[^\s@<>]+@[^\s@<>]+\.[^\s@<>]+$/

const moment = (value: unknown): number | null => (Number.isFinite(value) ? (value as number) : null)

/** Whether a meeting's notes go to its guests; null when an older service or a proxy answered something else. */
export function parseAttendeeSend(value: unknown): AttendeeSendState | null {
  const given = isRecord(value) ? value : {}
  const status = AttendeeSendState.shape.status.options.find((it) => it === given.status)
  if (!status) return null
  const listed = Array.isArray(given.recipients) ? given.recipients : []
  const recipients = listed.flatMap((name) => (typeof name === 'string' && name.trim()) || [])
  return {
    status,
    sendAt: moment(given.sendAt),
    sentAt: moment(given.sentAt),
    recipients,
    count: Math.max(Math.floor(moment(given.count) ?? 0), recipients.length),
    linksOn: given.linksOn === true,
  }
}

/** The guests of a calendar event to whom mail can go, each once. */
export function cleanGuests(value: unknown): MeetingAttendee[] {
  const guests = new Map<string, MeetingAttendee>()
  for (const guest of Array.isArray(value) ? value : []) {
    const email = isRecord(guest) && typeof guest.email === 'string' ? guest.email.trim().toLowerCase() : ''
    if (guests.size === MOST_GUESTS) break
    if (email.length > 254 || !ADDRESS.test(email) || guests.has(email)) continue
    const name = typeof guest.name === 'string' ? guest.name.trim().slice(0, 80) : ''
    guests.set(email, name && name.toLowerCase() !== email ? { email, name } : { email })
  }
  return [...guests.values()]
}
