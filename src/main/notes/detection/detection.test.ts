/*
 * Checks how links, calendar events and calls become at most one offer at a time, and what follows
 * once the person answers it. The first tests hand fixed inputs to plain functions; later ones
 * drive a real controller through `detection`, whose fake clock starts at NOON and whose `told`
 * list gathers the controller's announcements in order. Where a test empties `told` between steps,
 * the next expectation covers only what came after. Nothing waits for real time: a timer fires
 * when the test passes the clock on.
 */
import type { HelperCall } from '@ravvel/contract/helper'
import { expect, it, vi } from 'vitest'
import { toNoteCalendarEvent } from '../../../shared/notes/note-event'
import type { DetectedMeeting, PromptAction } from '../../../shared/records/meeting'
import { FakeClock, FakeHelper } from '../../dictation/testing/rig'
import type { HelperLink } from '../../helper/manager'
import { AutoStart } from './auto-start'
import {
  type DetectorCalendarEvent,
  eventForMeeting,
  isEligibleScheduledEvent,
  matchEventForApp,
  mergeAndDeduplicateEvents,
  parseCalendarEvent,
} from './calendar-events'
import { impromptuTitle } from './choice'
import { type DetectorDeps, MeetingDetectionController } from './detector'
import { extractMeetingIdentity, formatJoinUrl } from './meeting-links'
import { buildPreviewMeeting, dispatchPromptAction, type PromptHooks } from './prompt-actions'

const SECOND = 1000
const MINUTE = 60 * SECOND
/**
 * Just a number of milliseconds, not a time of day. It is large enough that the hour subtracted
 * further down still leaves a positive time.
 */
const NOON = 10_000_000

const event = (title: string, startsAt: number, more: Partial<DetectorCalendarEvent> = {}) => ({
  id: title,
  title,
  startsAt,
  endsAt: startsAt + 30 * MINUTE,
  allDay: false,
  attendees: ['Ana'],
  ...more,
})
/**
 * The bundle id doubles as the platform, so call('facetime') is recognised by either. Without a
 * meeting id, a call can be matched to an event only by time, which is what many tests below rely
 * on.
 */
const call = (bundleId: string, more: Partial<HelperCall> = {}): HelperCall => ({
  bundleId,
  name: bundleId === 'zoom' ? 'Zoom' : bundleId,
  platform: bundleId,
  title: null,
  meetingId: null,
  meetingUrl: null,
  presence: 'in_call',
  pid: 1,
  ...more,
})

/**
 * The Zoom link sits percent-encoded inside the `url` parameter, so its host and number show only
 * after unwrapping.
 */
const WRAPPED = `https://eur01.safelinks.protection.outlook.com/?url=${encodeURIComponent('https://acme.zoom.us/j/1234567890?pwd=a b')}&data=x`

// A platform without an id is a valid find, as with the Teams and Webex links, whereas a number
// too short for Zoom gives nothing at all. The case with agenda.pdf shows that a Zoom link with a
// further path is passed over and the search goes on to the next link in the text.
it.each([
  ['See https://meet.google.com/abc-DEFG-hij.', ['google_meet', 'abc-defg-hij']],
  ['https://meet.google.com/landing', null],
  [`Join <${WRAPPED}>`, ['zoom', '1234567890']],
  ['https://zoom.us/wc/join/123456789', ['zoom', '123456789']],
  ['https://zoom.us/j/12345', null],
  ['https://notzoom.us/j/1234567890', null],
  ['https://teams.live.com/meet/9312345678901?p=x', ['msteams', '9312345678901']],
  ['https://teams.microsoft.com/l/meetup-join/19%3ameeting', ['msteams', null]],
  ['https://zoom.us/j/1234567890/agenda.pdf, then https://acme.webex.com/meet/ana', ['webex', null]],
  ['http://[broken', null],
  ['', null],
])('finds the call in %s', (text, expected) => {
  const found = extractMeetingIdentity(text)
  expect(found && [found.platform, found.meetingId]).toEqual(expected)
})

// The password must stay encoded on its way into the Zoom app's link: a%26b written out as a&b
// would end the parameter after the "a". Browser links for Zoom stay as they are, and an account
// that a Meet link already names isn't replaced by the email.
it.each([
  ['https://zoom.us/j/1234567890?pwd=a%26b', 'zoommtg://zoom.us/join?confno=1234567890&pwd=a%26b'],
  ['https://zoom.us/wc/1234567890', 'https://zoom.us/wc/1234567890'],
  ['https://meet.google.com/abc-defg-hij', 'https://meet.google.com/abc-defg-hij?authuser=ada%40x.org'],
  ['https://meet.google.com/abc-defg-hij?authuser=1', 'https://meet.google.com/abc-defg-hij?authuser=1'],
  ['not a link', 'not a link'],
])('opens %s as %s', (link, expected) => {
  expect(formatJoinUrl(link, { hasZoomApp: true, email: 'ada@x.org' })).toBe(expected)
})

it('makes one event of its copies in both calendars, and drops what has no time', () => {
  const ana = { name: 'Ana', email: 'ana@x.org' }
  const local = event('Plans', NOON, {
    id: 'local',
    icalUid: 'A1',
    endsAt: NOON + 60 * MINUTE,
    location: 'Room 2',
    attendeeDetails: [{ ...ana, self: true }],
  })
  // Case, spaces and the RID suffix set this id apart from the local copy's 'A1', yet the two must
  // become one. The cloud copy gives the id, the local one fills in the room and the later end,
  // and the platform is drawn from the description.
  const cloud = event('Plans', NOON, {
    id: 'cloud',
    icalUid: ' a1RID=77 ',
    attendees: ['Ben'],
    attendeeDetails: [{ ...ana, org: 'X' }],
    description: 'https://zoom.us/j/1234567890',
  })
  // Same title, but a minute later, so it stays an event of its own. It goes in first and comes
  // out last, since the result is ordered by start.
  const later = event('Plans', NOON + MINUTE)
  expect(mergeAndDeduplicateEvents([later, local], [cloud])).toEqual([
    expect.objectContaining({
      id: 'cloud',
      endsAt: NOON + 60 * MINUTE,
      location: 'Room 2',
      attendees: ['Ana', 'Ben'],
      attendeeDetails: [{ ...ana, org: 'X', self: true }],
      meetingPlatform: 'zoom',
      meetingId: '1234567890',
    }),
    expect.objectContaining({ startsAt: NOON + MINUTE }),
  ])
  expect(parseCalendarEvent({ title: 'Plans', startsAt: 'abc', endsAt: 1 })).toBeNull()
  // Only a missing time makes an event useless. A missing title becomes an empty string, and an
  // attendee that isn't text is dropped.
  expect(parseCalendarEvent({ startsAt: 1, endsAt: 2, status: 'cancelled', attendees: [1] })).toMatchObject({
    title: '',
    cancelled: true,
    attendees: [],
  })
})

// In the case 'with oneself' the plain list still names Ana: where details exist, they decide
// whether anybody else is invited.
it.each<[string, Partial<DetectorCalendarEvent>, boolean]>([
  ['with somebody', {}, true],
  ['with nobody', { attendees: [] }, false],
  ['with a link', { attendees: [], meetingUrl: 'https://x.org' }, true],
  ['with oneself', { attendeeDetails: [{ name: 'Me', self: true }] }, false],
  ['for the whole day', { allDay: true }, false],
  ['declined', { selfDeclined: true }, false],
  ['without a name', { title: ' ' }, false],
  ['without a length', { endsAt: NOON }, false],
])('offers an event %s: %s', (_, more, expected) => {
  expect(isEligibleScheduledEvent(event('Plans', NOON, more))).toBe(expected)
})

it('finds the event of a call by its id, else by the time', async () => {
  const [early, now] = [
    event('Early', NOON - 40 * MINUTE, { meetingId: 'm1', endsAt: NOON }),
    event('Now', NOON - MINUTE),
  ]
  // Empty maps mean that the start of the call is unknown and that no event has been recorded in
  // an application, so just the id and the time can decide.
  const match = (meetingId: string | null, events: DetectorCalendarEvent[]) =>
    matchEventForApp(events, call('zoom', { meetingId }), {
      now: NOON,
      since: new Map(),
      recordedIn: new Map(),
    })?.title
  expect(match('m1', [early, now])).toBe('Early')
  // Two events share the id m1, so it no longer singles one out and the time decides instead.
  expect(match('m1', [early, { ...early, title: 'Twin' }, now])).toBe('Now')
  expect(match(null, [early])).toBeUndefined()
  // Both fit by time, and the one about to begin wins: 'Next' starts in 80 seconds, 'Now' started
  // 60 seconds ago.
  expect(match(null, [now, event('Next', NOON + 80 * SECOND)])).toBe('Next')

  // `earlierTalk` is the moment of the last talk before this recording. Its default of 0 lies
  // before any moment asked about here, so it stands for no earlier talk.
  const recordedIn = async (events: DetectorCalendarEvent[], note = {}, earlierTalk = 0) => {
    const hasTalkedSince = async (since: number) => earlierTalk >= since
    return (await eventForMeeting(events, { startedAt: NOON, ...note }, hasTalkedSince))?.title
  }
  expect(await recordedIn([early, now])).toBe('Now')
  const calendarEvent = { id: 'Early', title: '' }
  // The event that the note itself names goes before the time, by which 'Now' would have won as in
  // the line above.
  expect(await recordedIn([early, now], { calendarEvent })).toBe('Early')
  // In doubt, nobody gets notes of a meeting that they weren't in; the same event in two calendars is no doubt.
  expect(await recordedIn([now, event('Beside', now.startsAt)])).toBeUndefined()
  expect(await recordedIn([now, { ...now, id: 'copy' }])).toBe('Now')
  // Talk 30 seconds before the recording falls within the event that began 60 seconds before it,
  // which leaves open which meeting was recorded. Talk 12 minutes earlier is too old to matter,
  // and an event named by the note isn't put in doubt by either.
  expect(await recordedIn([now], {}, NOON - 30 * SECOND)).toBeUndefined()
  expect(await recordedIn([now], {}, NOON - 12 * MINUTE)).toBe('Now')
  expect(await recordedIn([early], { calendarEvent }, NOON - 30 * SECOND)).toBe('Early')
})

it.each([
  [call('zoom', { title: ' Standup ' }), 'Standup'],
  [call('com.tinyspeck.slackmacgap', { platform: '' }), 'Huddle detected'],
  [call('facetime'), 'Call detected'],
  [call('zoom'), 'Zoom meeting'],
])('names a call that no event announced', (given, expected) => {
  expect(impromptuTitle(given)).toBe(expected)
})

/** A detector whose every offer is written down: what is offered, with a "!" when it is new. */
function detection(events: DetectorCalendarEvent[] | null = []) {
  const clock = new FakeClock()
  // The clock is set before the controller exists, so that no timer of the controller can run
  // during this jump.
  clock.pass(NOON - clock.now())
  const helper = new FakeHelper()
  const told: string[] = []
  // The controller reads these fields through functions, so a test can change them midway. A
  // change alone announces nothing; it shows once a report, a refresh or a timer makes the
  // controller look again.
  const world = {
    clock,
    told,
    events,
    person: 'ada' as string | null,
    recording: null as ReturnType<DetectorDeps['recording']>,
    silenced: [] as string[],
    wants: { scheduled: true, joined: true, autoDetected: true },
    // Each report replaces the whole list: report() without arguments says that no application is
    // in a call any more.
    report: (...apps: HelperCall[]) => helper.emit('meetingApps', { apps }),
    detector: null as unknown as MeetingDetectionController,
  }
  world.detector = new MeetingDetectionController({
    helper: helper as unknown as HelperLink,
    personId: () => world.person,
    isOnboarding: () => false,
    wants: () => world.wants,
    silencedApps: () => world.silenced,
    recording: () => world.recording,
    // A test sets `events` to null to stand for a calendar that couldn't be reached, as opposed to
    // an empty one.
    calendarEvents: async () => world.events,
    // The local calendar fails in every test here, which also shows that its failure doesn't hold
    // back the events of the other source.
    localCalendarEvents: () => Promise.reject(new Error('no calendar')),
    changed: (meeting, isNew) =>
      told.push(meeting ? `${meeting.source} ${meeting.title}${isNew ? '!' : ''}` : '-'),
    callsSeen: () => told.push('calls'),
    callsGone: () => told.push('no calls'),
    clock,
  })
  return world
}

it('offers a calendar meeting from just before its start until four minutes after', async () => {
  const world = detection([event('Plans', NOON + 10 * MINUTE)])
  const { clock, told, detector } = world
  await detector.refreshCalendar()
  // This stops 59 seconds before the start. The lead is 58 seconds, so the offer is due one second
  // later.
  clock.pass(10 * MINUTE - 59 * SECOND)
  expect(told).toEqual([])
  clock.pass(SECOND)
  expect(told).toEqual(['calendar Plans!'])
  // From 58 seconds before the start to one millisecond before the four minutes are over. The end
  // is exclusive, so the last millisecond takes the offer away.
  clock.pass(58 * SECOND + 4 * MINUTE - 1)
  expect(told).toHaveLength(1)
  clock.pass(1)
  expect(told).toEqual(['calendar Plans!', '-'])
})

it('offers a call once it has lasted, and again only a while after it was waved away', () => {
  const { clock, told, detector, report } = detection()
  report(call('zoom'))
  // One millisecond short of the two seconds that a call without an event must last. That a call
  // was seen is announced at once, without this delay.
  clock.pass(2 * SECOND - 1)
  expect(told).toEqual(['calls'])
  clock.pass(1)
  expect(told.splice(0)).toEqual(['calls', 'app Zoom meeting!'])
  // Leaving and joining again doesn't undo the dismissal: a minute later the application is still
  // kept quiet, and after another minute a refresh offers it anew.
  detector.dismiss('app:zoom')
  report()
  report(call('zoom'))
  clock.pass(MINUTE)
  expect(told.splice(0)).toEqual(['-', 'no calls', 'calls'])
  clock.pass(MINUTE)
  detector.refresh()
  expect(told).toEqual(['app Zoom meeting!'])
})

it('makes one offer of a call and its event, also without a network, and none for who declined it', async () => {
  const world = detection([event('Plans', NOON + 30 * SECOND)])
  const { clock, told, detector, report } = world
  await detector.refreshCalendar()
  // The call shares the key of the event already on offer, so it needn't last two seconds first,
  // and the offer changes from 'calendar' to 'both' without counting as new.
  report(call('zoom'))
  expect(told.splice(0)).toEqual(['calendar Plans!', 'calls', 'both Plans'])
  // A failed read must leave the known events in place; if it emptied them, the offer would change
  // here.
  world.events = null
  await detector.refreshCalendar()
  expect(told).toEqual([])
  detector.dismiss(`cal:Plans:${NOON + 30 * SECOND}`)
  // The call goes on and still belongs to the dismissed event. It must not come back as a call
  // without one, neither now nor 40 minutes on, when the event is over.
  clock.pass(14 * MINUTE)
  expect(told.splice(0)).toEqual(['-'])
  clock.pass(40 * MINUTE)
  await detector.refreshCalendar()
  expect(told).toEqual([])
  // Only a call that begins anew, well after the event's end, is offered on its own account.
  report()
  clock.pass(3 * MINUTE)
  report(call('zoom'))
  clock.pass(2 * SECOND)
  expect(told).toEqual(['no calls', 'calls', 'app Zoom meeting!'])
})

it('takes the next call for its own event, also right after one whose offer is dealt with', async () => {
  const next = NOON + 30 * MINUTE
  const { clock, told, detector, report } = detection([event('Plans', NOON), event('Sales', next)])
  await detector.refreshCalendar()
  report(call('zoom'))
  detector.dismiss(`cal:Plans:${NOON}`)
  clock.pass(next - NOON)
  // No time passes between the two calls. The second must still not inherit the event of the
  // first, whose key is dismissed, or nothing would be offered.
  report()
  told.length = 0
  report(call('zoom'))
  clock.pass(2 * SECOND)
  expect(told.at(-1)).toBe('both Sales')
})

it('offers an announced call once, also when its event has long begun', async () => {
  const { clock, told, detector, report } = detection([event('Plans', NOON)])
  await detector.refreshCalendar()
  report(call('zoom'))
  // The calendar alone would have withdrawn the offer after four minutes; the call carries it on,
  // and no second "!" may appear.
  clock.pass(20 * MINUTE)
  detector.refresh()
  expect(told.filter((it) => it.endsWith('!'))).toEqual(['calendar Plans!'])
  report()
  // This call begins 20 minutes into the event, too late to be taken for it by time.
  report(call('zoom'))
  clock.pass(2 * SECOND)
  expect(told.at(-1)).toBe('app Zoom meeting!')
})

it('takes a call that goes on for no event that only begins then', async () => {
  const next = NOON + 30 * MINUTE
  const { clock, told, detector, report } = detection([event('Plans', NOON), event('Sales', next)])
  await detector.refreshCalendar()
  report(call('zoom'))
  clock.pass(next - NOON)
  // The running call began half an hour before Sales, so the event is offered from the calendar
  // alone. Joining anew at its start ties the two at once, since that key is already on offer.
  expect(told.at(-1)).toBe('calendar Sales!')
  report()
  report(call('zoom'))
  expect(told.at(-1)).toBe('both Sales')
})

it('takes up no recording again for the call of the next event', async () => {
  const end = NOON + 30 * MINUTE
  const world = detection([event('Plans', NOON), event('Sales', end)])
  const { clock, told, detector, report } = world
  await detector.refreshCalendar()
  report(call('zoom'))
  // The recording has no meeting id, so only its event and that event's end can tell the same call
  // from the next one.
  world.recording = { meetingId: null, calendarEventId: 'Plans', endsAt: end }
  // Leaves and joins within one instant, and tells by callsSeen whether the controller took the
  // call up again.
  const joinsAgain = () => {
    report()
    told.length = 0
    report(call('zoom'))
    return told.includes('calls')
  }
  // Up to the end of the recorded event, a call that returns is still the same one, even with
  // Sales a second away. From the end on, it belongs to Sales.
  clock.pass(end - NOON - SECOND)
  expect(joinsAgain()).toBe(true)
  clock.pass(SECOND)
  expect(joinsAgain()).toBe(false)
  // Nobody talks to anybody there: it is the same call, which has lost its connection for a moment.
  world.events = [event('Plans', NOON), event('Lunch', end, { attendees: [] })]
  await detector.refreshCalendar()
  expect(joinsAgain()).toBe(true)
})

it('asks of each call whether the person wants such offers', async () => {
  const world = detection([event('Plans', NOON + 30 * SECOND)])
  world.wants = { scheduled: false, joined: true, autoDetected: false }
  world.report(call('zoom'))
  // No event is known yet, so this is a call without one, and `autoDetected` is off. Once the
  // calendar is read, the same call has an event and falls under `joined`.
  world.clock.pass(5 * SECOND)
  expect(world.told.splice(0)).toEqual(['calls'])
  await world.detector.refreshCalendar()
  // With `scheduled` off too, no kind of offer is wanted, and the one that stands is withdrawn.
  world.wants.joined = false
  world.detector.refresh()
  expect(world.told).toEqual(['both Plans!', '-'])
})

it('gives the event of a recorded call to no call in another application', async () => {
  const world = detection([event('Weekly', NOON)])
  const { told, report, detector, clock } = world
  await detector.refreshCalendar()
  report(call('zoom'))
  world.recording = { meetingId: null, calendarEventId: 'Weekly' }
  // Without this refresh the recording would begin and end between two looks of the controller,
  // and nothing would tie the event to Zoom.
  detector.refresh()
  world.recording = null
  report()
  clock.pass(5 * MINUTE)
  told.length = 0
  report(call('teams', { name: 'Teams' }))
  clock.pass(2 * SECOND)
  expect(told.splice(0)).toEqual(['calls', 'app Teams meeting!'])
  // The same call may only have been interrupted.
  report(call('zoom'))
  clock.pass(2 * SECOND)
  expect(told.at(-1)).toBe('both Weekly')
})

it('during a recording, offers only another call than the one that is recorded', () => {
  const world = detection()
  const { told, report, detector } = world
  world.recording = { meetingId: 'abc', calendarEventId: null }
  // 'ABC' is the recorded call, since case doesn't count. Zoom reports no id, so it can't be told
  // from the recorded call and isn't offered either.
  report(call('meet', { meetingId: 'ABC' }), call('zoom'))
  expect(told.splice(0)).toEqual(['calls'])
  report(call('meet', { meetingId: 'abc' }), call('webex', { meetingId: '77', title: 'Sales' }))
  expect(told).toEqual(['calls', 'app Sales!'])
  // During a recording the key also holds the meeting id, so that dismissing it concerns this one
  // meeting and not every call in the application.
  expect(detector.detected?.key).toBe('app:webex:77')
})

it('keeps quiet about silenced applications, for who wants no offers, and for who has left', async () => {
  const world = detection([event('Plans', NOON)])
  const { told, report, detector, clock } = world
  world.silenced = ['zoom']
  // `scheduled` is off because the calendar would otherwise offer Plans by itself and hide whether
  // the silenced call stays quiet.
  world.wants = { scheduled: false, joined: true, autoDetected: true }
  await detector.refreshCalendar()
  report(call('zoom'))
  clock.pass(MINUTE)
  expect(told.splice(0)).toEqual(['calls'])

  world.wants.scheduled = true
  // The answer belongs to an earlier sign-in.
  const read = detector.refreshCalendar()
  world.person = 'ben'
  world.events = []
  await detector.refreshCalendar()
  // Awaited after the second read, so that the late answer has had its chance to overwrite the new
  // person's empty list.
  await read
  expect(detector.upcomingEvents).toEqual([])
  expect(told).toEqual([])
})

const offer: DetectedMeeting = {
  key: 'app:zoom',
  title: 'Zoom meeting',
  appName: 'Zoom',
  platform: 'zoom',
  source: 'app',
  detectedAt: NOON,
  meetingUrl: 'https://x.org/call',
  meetingId: null,
  isImpromptu: true,
}

it('begins the notes of an announced call once, and offers them where that is refused', async () => {
  const told: string[] = []
  // Handed out one per start: the first is refused, the second succeeds, and a third start would
  // find nothing.
  const answers = [
    { ok: false as const, message: 'no microphone' },
    { ok: true as const, id: 'n1' },
  ]
  let isOn = false
  const autoStart = new AutoStart({
    recorder: { current: null, start: async () => answers.shift()! },
    isOn: () => isOn,
    began: (id) => told.push(id),
    refused: ({ title }) => told.push(`refused ${title}`),
    log() {},
  })
  const joined = (id: string) => autoStart.takes({ ...offer, source: 'both', calendarEventId: id, title: id })
  expect(joined('Plans')).toBe(false)
  isOn = true
  // The attempt made while the setting was off didn't use up 'Plans'. Its second try is turned
  // away although the refusal of the first isn't known yet; that arrives later, hence the wait
  // below.
  expect(['Plans', 'Plans', 'Sales'].map(joined)).toEqual([true, false, true])
  await vi.waitFor(() => expect(told).toEqual(['refused Plans', 'n1']))
})

it('carries out what was pressed on the prompt; a sample neither calls nor records', () => {
  // Gives the names of the hooks that the action ran, in order. An argument shows only if it is a
  // string.
  const press = (action: PromptAction) => {
    const done: string[] = []
    const note =
      (name: string) =>
      (...args: unknown[]) =>
        void done.push([name, ...args.map((it) => (typeof it === 'string' ? it : ''))].join(' ').trim())
    const names = ['hide', 'dismiss', 'silence', 'openSettings', 'openNotes', 'openLink', 'startNotes']
    const hooks = Object.fromEntries(names.map((name) => [name, note(name)])) as unknown as PromptHooks
    // The prompt on screen is always `offer` here, so dismissing 'app:old' must not hide it.
    dispatchPromptAction(action, { ...hooks, shown: () => offer.key })
    return done.join(', ')
  }
  const sample = buildPreviewMeeting([], NOON)
  expect([
    press({ kind: 'dismiss', key: 'app:old' }),
    press({ kind: 'dismiss', key: offer.key }),
    press({ kind: 'silence-app', key: offer.key, bundleId: 'zoom' }),
    press({ kind: 'join-only', meeting: offer }),
    press({ kind: 'join-and-open', meeting: offer }),
    press({ kind: 'open-only', meeting: offer }),
    press({ kind: 'join-and-open', meeting: sample }),
    press({ kind: 'join-only', meeting: sample }),
  ]).toEqual([
    'dismiss app:old',
    'hide, dismiss app:zoom',
    'hide, silence zoom, dismiss app:zoom',
    'hide, dismiss app:zoom, openLink https://x.org/call',
    'hide, dismiss app:zoom, openLink https://x.org/call, startNotes',
    'hide, dismiss app:zoom, startNotes',
    'hide, openNotes',
    'hide',
  ])
})

it('shows the person’s own next meeting as the sample, and keeps no event of a mere title', () => {
  const next = event('Plans', NOON)
  // 'Gone' ended half an hour before NOON and is passed over. The prefix of the key keeps the
  // sample apart from the real offer of the same event.
  const sample = buildPreviewMeeting([event('Gone', NOON - 60 * MINUTE), next], NOON)
  expect(sample).toMatchObject({ title: 'Plans', key: `preview:Plans:${NOON}`, isPreview: true })
  expect(toNoteCalendarEvent(sample)).toMatchObject({ id: 'Plans', attendees: [{ name: 'Ana' }] })
  expect(toNoteCalendarEvent({ ...offer, meetingUrl: null })).toBeNull()
})
