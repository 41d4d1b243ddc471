/*
 * Answers the app's requests about notes from memory, so that pages can be shown without a
 * recorder or a service. The notes, the folders and the one live recording sit in the closure of
 * notesAnswers, and the answers read and alter them there. Changes to a note go through change or
 * add, which also push the news to the page. A recording runs from record through tick to stop,
 * which hands the note to writeUp for a staged write-up. The made-up content and the helpers that
 * shape it follow below.
 */
import { mergeTexts } from '@ravvel/contract/merging'
import type {
  AttendeeSendState,
  EnhancedLine,
  NoteShareState,
  TranscriptLine,
  Writeup,
} from '@ravvel/contract/notes'
import { forOthers } from '../../shared/notes/for-others'
import { effectiveShareVisibility } from '../../shared/notes/writeup'
import type { DetectedMeeting, MeetingLiveState } from '../../shared/records/meeting'
import type { LocalNote, NoteListRow, NotesPageRequest } from '../../shared/records/notes'
import type { Answers, FakeBridge } from './fake-bridge'

interface Wish {
  personId: string
  workspaceId: string
  isEmpty: boolean
  /** A meeting is being recorded from the start. */
  isRecording: boolean
  /** A meeting of the calendar is about to start. */
  wantsOffer: boolean
  /** What befalls the recording. */
  trouble: string | null
  /** How many were said in it already. */
  lines: number | null
  push: FakeBridge['push']
}

const SECOND = 1000
const MINUTE = 60 * SECOND
const HOUR = 60 * MINUTE
const OK = { ok: true } as const
/**
 * Handed back as a value when an id is unknown, so callers check ok and need not catch anything.
 */
const GONE = { ok: false, message: 'This note is gone.' } as const

const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** A person's notes, with a recorder, a service and connected tools that only pretend. */
export function notesAnswers({
  personId,
  workspaceId,
  isEmpty,
  isRecording,
  wantsOffer,
  trouble,
  lines,
  push,
}: Wish): Answers {
  const blank = { personId, workspaceId }
  const notes = isEmpty ? [] : someNotes(blank)
  const folders = isEmpty ? [] : [{ id: 'f-calls', workspaceId, name: 'Customer calls' }]
  // Null means that nothing is being recorded. Time is counted in tenths of a second, one for each
  // tick of the timer, and note is the same object as in notes, so a changed status or title shows
  // at the next tick.
  let live: { note: LocalNote; tenths: number; timer: number } | null = null

  const find = (id: string) => notes.find((it) => it.id === id)
  const folderName = (id: string | null) => folders.find((it) => it.id === id)?.name ?? null

  // Writes into the stored object instead of replacing it, which keeps live.note and the list in
  // step. updatedAt comes last and wins over one in the changes. The push follows the write, so a
  // page that asks again at once gets the new values.
  function change(id: string, changes: Partial<LocalNote>) {
    const note = find(id)
    if (!note) return GONE
    Object.assign(note, changes, { updatedAt: Date.now() })
    push('notesChanged', id)
    return OK
  }

  function add(changes: Partial<LocalNote>): LocalNote {
    // The given changes are spread last, so they can replace any default, the id included, as the
    // recording made at the start does with n-live.
    const note = { ...newNote(blank, `n-${notes.length + 1}`, Date.now()), ...changes }
    // Put in front, because the list runs from the newest to the oldest and nothing sorts it
    // later.
    notes.unshift(note)
    push('notesChanged', note.id)
    return note
  }

  function addFolder(name: string) {
    const folder = { id: `f-${name}`, workspaceId, name }
    folders.push(folder)
    return folder
  }

  function record(note: LocalNote): void {
    // Counting goes on from what the note already holds: 754,000 ms become 7540 tenths, so the
    // first state says 754 seconds. That is also how a resumed note keeps its earlier length.
    live = { note, tenths: Math.round(note.recordedMs / 100), timer: window.setInterval(tick, 100) }
  }

  // Builds the state anew from the counter. The 24 levels are points on a sine wave between 0 and
  // 0.8 that moves on by one place per tenth, so they stand still during a pause. Spreading an
  // entry that TROUBLES lacks adds nothing; a known one replaces the calm values above it. The
  // trouble named quiet is worked out here because its seconds grow with the recording, starting
  // again at 60.
  const liveState = ({ note, tenths }: NonNullable<typeof live>): MeetingLiveState => ({
    id: note.id,
    secs: Math.floor(tenths / 10),
    levels: Array.from({ length: 24 }, (_, place) => Math.abs(Math.sin((tenths + place) / 3)) * 0.8),
    quiet: null,
    paused: note.status === 'paused',
    lane: null,
    waiting: 0,
    ...TROUBLES[trouble ?? ''],
    ...(trouble === 'quiet' && { quiet: Math.floor(tenths / 10) % 60 }),
  })

  // Runs only while live is set, as stop clears the timer before it empties live. A paused
  // recording still sends its state, but its time does not grow.
  function tick(): void {
    const { note } = live!
    if (note.status !== 'paused') live!.tenths++
    const state = liveState(live!)
    push('notesLive', state)
    const { title, transcript } = note
    const remoteSpeaker = 'Jonas Weber'
    const warnings = { autoStopCountdownSecs: null, inactivityWarning: null }
    push('nubState', { ...state, ...warnings, title, transcript, remoteSpeaker })
  }

  function stop() {
    if (!live) return OK
    // The values are taken out before live is emptied, since the length and the note are still
    // needed below.
    const { note, timer, tenths } = live
    clearInterval(timer)
    live = null
    push('notesLive', null)
    push('nubState', null)
    // 7540 tenths are stored as 754,000 ms. The status turns to writing before writeUp starts, and
    // stop returns without waiting for it, so the page sees that stage first and hears of the rest
    // through pushes.
    change(note.id, { status: 'writing', endedAt: Date.now(), recordedMs: tenths * 100 })
    void writeUp(note.id)
    return { ...OK, id: note.id }
  }

  /** The lines come one after the other, as from the service. */
  async function writeUp(id: string, template: LocalNote['template'] = 'auto') {
    // The write-up has two headings and three bullets, so five lines arrive 300 ms apart, about a
    // second and a half in all.
    const all = linesOf(WRITEUP)
    // A phase of null is what marks the end: done is derived from it.
    const tell = (phase: 'analyzing' | 'enhancing' | null, lines: EnhancedLine[]) =>
      push('notesEnhanceEvent', { id, phase, lines, done: phase === null, error: null, template })
    tell('analyzing', [])
    for (let count = 1; count <= all.length; count++) {
      await pause(300)
      // Sends all lines so far, not just the new one, so a page can replace what it shows with
      // each event.
      tell('enhancing', all.slice(0, count))
    }
    // A title that the person gave stays; only an empty one takes that of the write-up. The note
    // is looked up again here because it may have been removed during the pauses.
    const title = find(id)?.title || WRITEUP.title
    change(id, { status: 'done', problem: null, title, template, writeup: WRITEUP, enhancedLines: all })
    tell(null, all)
    return { ...OK, id }
  }

  // Lays the changes over the present share settings and stores the whole result. Called with no
  // changes it still writes the defaults into the note. The note carries two visibilities: the
  // plain one knows only private and shared, while shareVisibility keeps the exact choice.
  function share(id: string, changes: Partial<NoteShareState>) {
    const note = find(id)
    if (!note) return GONE
    const now = { ...shareOf(note), ...changes }
    change(id, {
      visibility: now.visibility === 'private' ? 'private' : 'shared',
      shareVisibility: now.visibility,
      shareToken: now.token,
      shareUrl: now.url,
      shareAllowChat: now.allowChat,
      shareShowTranscript: now.showTranscript,
    })
    return { ...OK, share: now }
  }

  const count = (wanted: (note: LocalNote) => boolean) => notes.filter(wanted).length
  // Gives back a test for one note. Asking for unfiled notes wins over a folder, and with neither
  // every note is in scope.
  const isIn = ({ folderId, unfiled }: NotesPageRequest) => {
    return (note: LocalNote) => (unfiled ? !note.folderId : !folderId || note.folderId === folderId)
  }
  const rows = (query = '', wanted: (note: LocalNote) => boolean = () => true): NoteListRow[] =>
    notes
      .filter(wanted)
      .map((note) => rowOf(note, folderName(note.folderId), personId))
      .filter(({ title, preview }) => `${title} ${preview}`.toLowerCase().includes(query.toLowerCase()))

  // Starts the recording before the answers are handed out, so the first request already finds it.
  // If lines is null or 0, the short sample conversation is used.
  if (isRecording) {
    record(
      add({
        id: 'n-live',
        status: 'recording',
        title: 'Sync with Jonas',
        transcript: lines ? transcriptOf(lines) : TRANSCRIPT,
        recordedMs: 754_000,
      }),
    )
  }

  return {
    notesList: (query) => ({ signedIn: true, rows: rows(query), folders }),
    notesPage(request) {
      const { query, kind, cursor } = request
      // Covers the folder but not the kind, so scopeCounts can tell how many notes of either kind
      // the chosen folder holds while the rows show just one kind. The plain counts ignore the
      // request altogether.
      const inScope = isIn(request)
      // Everything fits on the first page: a request with a cursor gets no rows, and nextCursor is
      // null.
      return {
        signedIn: true,
        rows: cursor ? [] : rows(query, (note) => inScope(note) && (!kind || note.kind === kind)),
        folders: [...folders],
        nextCursor: null,
        counts: {
          all: notes.length,
          meetings: count((it) => it.kind === 'meeting'),
          quickNotes: count((it) => it.kind === 'voice'),
          unfiled: count((it) => !it.folderId),
          byFolder: Object.fromEntries(folders.map(({ id }) => [id, count((it) => it.folderId === id)])),
        },
        scopeCounts: {
          all: count(inScope),
          meeting: count((it) => inScope(it) && it.kind === 'meeting'),
          voice: count((it) => inScope(it) && it.kind === 'voice'),
        },
      }
    },
    notesGet(id) {
      // A copy, because change writes into the stored note and would otherwise alter an object
      // already handed out. An unknown id becomes null. Notes of another owner pass through
      // forOthers first.
      const note = structuredClone(find(id) ?? null)
      return note && note.ownerId !== personId ? forOthers(note, 'Ana') : note
    },
    notesCurrent: () => live?.note.id ?? null,
    notesLive: () => live && liveState(live),
    notesStart(kind, title = '', calendarEvent, folderId) {
      // Only one recording runs at a time; a second start answers with the id of the running one
      // and ignores what was asked.
      if (live) return { ...OK, id: live.note.id }
      const event = calendarEvent ?? undefined
      const note = add({ kind, title, folderId, calendarEvent: event, status: 'recording', endedAt: null })
      record(note)
      return { ...OK, id: note.id }
    },
    notesType(id, given, from) {
      // The given text is merged with the stored one, with from as the third text, and the page
      // gets the result back because it may differ from what it sent. For an unknown note from
      // stands in, and change then reports that it is gone.
      const typed = mergeTexts(from, given, find(id)?.typed ?? from)
      const { ok } = change(id, { typed })
      return ok ? { ok, typed } : GONE
    },
    // Changes only the status. The timer keeps running and tick reads the status to decide whether
    // to count.
    notesPause: () => (live ? change(live.note.id, { status: 'paused' }) : OK),
    notesResume: () => (live ? change(live.note.id, { status: 'recording' }) : OK),
    notesStop: stop,
    notesRetry(id) {
      // writeUp gets as far as its first pause before the next line runs, so the status is set to
      // writing well before the write-up sets it to done.
      void writeUp(id)
      return change(id, { status: 'writing', problem: null })
    },
    notesRename: (id, title) => change(id, { title }),
    notesNameThem: (id, name) => change(id, { themName: name ?? undefined }),
    notesNameVoice(id, voice, name) {
      const note = find(id)
      if (!note) return GONE
      // Without a name the label goes back to a number taken from the id: s2 becomes Speaker 2.
      // The name in speakers and the label on the transcript lines have to change together, or the
      // two would disagree.
      const label = name ?? `Speaker ${voice.slice(1)}`
      return change(id, {
        speakers: note.speakers?.map((it) => (it.id === voice ? { ...it, name } : it)),
        transcript: note.transcript.map((it) => (it.voice === voice ? { ...it, label } : it)),
      })
    },
    notesMeetingPanel: () => false,
    notesMeetingPanelDock: (docked) => push('notesMeetingPanel', docked),
    notesMove(id, wanted) {
      // The wanted folder may be given by id or by name. If neither matches, a folder of that name
      // is made; an empty wish makes none and takes the note out of its folder.
      const folder = folders.find((it) => it.id === wanted || it.name === wanted)
      return change(id, { folderId: wanted && (folder ?? addFolder(wanted)).id })
    },
    notesRemove(id) {
      const place = notes.findIndex((it) => it.id === id)
      // findIndex gives -1 for an unknown id, and splice would then cut off the last note.
      // Removing a note twice still answers OK.
      if (place >= 0) notes.splice(place, 1)
      push('notesChanged', id)
      return OK
    },
    notesTick(id, index, on) {
      // The index is taken out first in either case, so ticking the same item twice does not list
      // it twice.
      const others = (find(id)?.ticked ?? []).filter((it) => it !== index)
      return change(id, { ticked: on ? [...others, index] : others })
    },
    notesShare: (id, shared) => change(id, { visibility: shared ? 'shared' : 'private' }),
    notesSend: () => ({ ...OK, message: 'Link copied.' }),
    notesDetected: () => (wantsOffer ? nextMeeting() : null),
    notesDismissDetected: () => push('notesDetected', null),
    notesSilenceApp: () => push('notesDetected', null),
    // The key and the flag come after the spread, so the sample keeps the meeting's details but
    // not its calendar key.
    promptPreview: () => push('promptMeeting', { ...nextMeeting(), key: 'preview:sample', isPreview: true }),
    notesAddAttendee(id, attendee) {
      const note = find(id)
      if (!note) return GONE
      // A note without a calendar event gets a small one from its own title and start, so the
      // attendee has somewhere to go.
      const event = note.calendarEvent ?? { title: note.title, startsAt: note.startedAt }
      return change(id, { calendarEvent: { ...event, attendees: [...(event.attendees ?? []), attendee] } })
    },
    notesCancelAutoStop: () => {},
    notesConfirmStillHere: () => {},
    notesAutoStopped: () => null,
    notesDismissAutoStopped: () => push('notesAutoStopped', null),
    notesResumeAutoStopped(id) {
      const note = find(id)
      if (!note) return GONE
      change(id, { status: 'recording', endedAt: null })
      // Starts a new timer from the stored recordedMs, so the earlier minutes still count.
      record(note)
      return { ...OK, id }
    },
    notesEnhance: writeUp,
    notesFollowUpEmail: async () => {
      await pause(600)
      const body =
        'Hi all,\n\nthanks for today. We print 400 copies, and Jonas asks the printer for a date.\n\nMira'
      return { ...OK, draft: { subject: 'The autumn issue', body } }
    },
    notesGetShare: (id) => share(id, {}),
    notesUpdateShare: share,
    // Token and address come from linkOf together, so the two match. The time in the token sets it
    // apart from the last one, and the other share settings stay as they are.
    notesRotateShare: (id) => share(id, linkOf(`${id}-${Date.now()}`)),
    notesAttendeeSend: () => SENT,
    notesAttendeeSendCancel: () => null,
    notesAttendeeLinksOff: () => ({ ...SENT, linksOn: false }),
    notesCopyEnhanced: () => ({ ...OK, message: 'Notes copied.' }),
    notesCopyText: () => {},
    notesOpenExternal: () => {},
    notesAllowAudio: () => 'granted',
    notesAsk: async () => {
      await pause(600)
      // The quote is the third line of the sample, which starts at 18,000 ms, so the source points
      // to words that are really in that transcript.
      const { speaker, label, startMs, text: quote } = TRANSCRIPT[2]!
      return { ...OK, answer: { answer: ANSWER, sources: [{ speaker, label, startMs, quote }] } }
    },
    notesAskAll: async () => {
      await pause(600)
      const sources = notes.slice(0, 2).map((note) => ({
        noteId: note.id,
        noteTitle: note.title,
        noteStartedAt: note.startedAt,
        quote: 'Four hundred copies, and the date is the printer’s to say.',
      }))
      return { ...OK, answer: { answer: ANSWER, sources, notesRead: 4, notesTotal: notes.length } }
    },
    notesConnections: () => ({
      ...OK,
      list: {
        connections: [
          {
            provider: 'slack',
            connected: true,
            team: 'North Studio',
            lastTarget: { id: 'c-1', name: '#print' },
          },
          { provider: 'notion', connected: false, team: null, lastTarget: null },
          { provider: 'hubspot', connected: false, team: null, lastTarget: null },
        ],
      },
    }),
    notesConnect: () => OK,
    notesDisconnect: () => OK,
    notesSendTargets: () => ({
      ...OK,
      targets: [
        { id: 'c-1', name: '#print', private: false },
        { id: 'c-2', name: '#planning', private: true },
      ],
    }),
    notesSendTo: (_id, _provider, { name }) => ({ ...OK, result: { url: null, targetName: name } }),
    notesFolderSend: () => ({ ...OK, send: null }),
    notesSetFolderSend: () => OK,
    notesSuggestFolder: () => folders[0] ?? null,
    notesExport: (_id, format = 'md') => ({ ...OK, path: `/home/mira/Downloads/Note.${format}` }),
    // The options can replace kind, text and title, but not status and end, which stand after
    // them: a quick note is finished as soon as it is made.
    notesCreateQuick: (options) =>
      add({ kind: 'voice', typed: '', title: 'Quick note', ...options, status: 'done', endedAt: Date.now() }),
    notesAppendQuick(id, text) {
      const note = find(id)
      if (!note) return null
      // Leaves one blank line between old and new text. The outer trim removes that gap when the
      // note was empty.
      change(id, { typed: `${note.typed.trimEnd()}\n\n${text}`.trim() })
      // change wrote into this same object, so the copy already holds the added text.
      return structuredClone(note)
    },
    notesQuickDictateStart(id) {
      push('notesQuickDictation', { noteId: id, phase: 'listening', message: null })
      return { ...OK, id }
    },
    notesQuickDictateStop: () => OK,
    notesQuickDictation: () => null,
    notesEnhanceEvent: () => null,
    notesAutosent: () => [],
    notesFolderCreate(name) {
      const folder = addFolder(name)
      // Folders changed and no single note did, so the push carries no note id.
      push('notesChanged', '')
      return { ...OK, folder }
    },
    notesFolderRename(id, name) {
      const folder = folders.find((it) => it.id === id)!
      folder.name = name
      push('notesChanged', '')
      return { ...OK, folder }
    },
    notesFolderDelete(id) {
      const place = folders.findIndex((it) => it.id === id)
      folders.splice(place, 1)
      // Takes the notes out of the deleted folder, or they would point to an id that no longer
      // exists. Written directly, so updatedAt stays and one push serves for all of them.
      for (const note of notes) if (note.folderId === id) note.folderId = null
      push('notesChanged', '')
      return OK
    },
  }
}

/**
 * Keyed by the trouble that was wished for. Each entry holds only the fields that differ from a
 * calm recording and is laid over them in liveState.
 */
const TROUBLES: Record<string, Partial<MeetingLiveState>> = {
  lid: { clamshellClosed: true },
  ending: { autoStopCountdownSecs: 12 },
  away: { inactivityWarning: { remainingSecs: 95, autoStopAt: 0 } },
  lane: { lane: 'The other people stopped being recorded. The microphone still is.' },
}

const ANSWER = 'You print **400 copies**. The date is open: Jonas asks the printer this week.'

const SENT: AttendeeSendState = {
  status: 'sent',
  sendAt: null,
  sentAt: Date.now() - HOUR,
  recipients: ['Jonas Weber', 'Priya Raman'],
  count: 2,
  linksOn: true,
}

/**
 * The default time is read at each call, so the meeting is a minute away whenever it is asked for.
 * It lasts 30 minutes, and the offer's own end is set 5 minutes ahead.
 */
const nextMeeting = (now = Date.now()): DetectedMeeting => ({
  key: 'cal:Planning:1',
  title: 'Planning with the printer',
  appName: 'Calendar',
  platform: 'zoom',
  source: 'calendar',
  detectedAt: now,
  calendarEventId: 'e-planning',
  startsAt: now + MINUTE,
  endsAt: now + 31 * MINUTE,
  calendarColor: '#0ea5e9',
  htmlLink: null,
  description: 'Jonas brings the paper samples; we settle on a date.',
  location: null,
  attendees: ['Jonas Weber', 'Priya Raman'],
  meetingUrl: 'https://meet.example.com/planning',
  meetingId: null,
  isImpromptu: false,
  autoDismissAt: now + 5 * MINUTE,
})

/**
 * One object shared by the ready-made notes and by writeUp, so altering it in place would change
 * them all.
 */
const WRITEUP: Writeup = {
  title: 'The autumn issue',
  sections: [
    {
      heading: 'Print run',
      bullets: [
        { text: 'Four hundred copies, a hundred more than in spring', from: 'transcript' },
        { text: 'Paper: the rough one, if it comes in time', from: 'typed' },
      ],
    },
    {
      heading: 'Cover',
      bullets: [{ text: 'Priya’s second draft stays, with a larger title', from: 'transcript' }],
    },
  ],
  decisions: ['Print 400 copies', 'Keep the second draft of the cover'],
  actionItems: [
    { text: 'Ask the printer for a date', owner: 'Jonas', from: 'transcript' },
    { text: 'Send the final texts', owner: 'You', from: 'typed' },
    { text: 'Find somebody for the launch evening', owner: null, from: 'transcript' },
  ],
  people: ['You', 'Jonas', 'Priya'],
  model: 'made-up',
}

/** Two voices on the other side: one has a name, the other only suggestions. */
const SAID: Array<[voice: 's1' | 's2' | null, text: string]> = [
  [null, 'Shall we begin with the print run? Last time we were out of copies within a week.'],
  ['s1', 'Yes, three hundred was too few.'],
  ['s1', 'I would say four hundred, and the date is the printer’s to say.'],
  ['s2', 'Fine with me. Then the cover: I like the second draft, but the title is too small.'],
  [null, 'Agreed. Can you send me a larger one?'],
  ['s2', 'Tomorrow morning.'],
]

/**
 * Repeats the six sentences for as long as needed. A line lasts 7 seconds and the next begins 9
 * after its start; two lines share a chunk. Place 7, for example, takes the second sentence, runs
 * from 63,000 to 70,000 ms and falls in chunk 3. A null voice is the person, and those lines carry
 * neither voice nor label.
 */
const transcriptOf = (lines: number): TranscriptLine[] =>
  Array.from({ length: lines }, (_, place) => {
    const [voice, text] = SAID[place % SAID.length]!
    return {
      speaker: voice ? 'Them' : 'You',
      startMs: place * 9 * SECOND,
      endMs: place * 9 * SECOND + 7 * SECOND,
      text,
      chunk: Math.floor(place / 2),
      ...(voice && { voice, label: voice === 's1' ? 'Jonas' : 'Speaker 2' }),
    }
  })
const TRANSCRIPT = transcriptOf(SAID.length)

/**
 * Flattens the sections in reading order, each heading before its bullets. Decisions and action
 * items are not part of these lines.
 */
const linesOf = ({ sections }: Writeup): EnhancedLine[] =>
  sections.flatMap(({ heading, bullets }) => [
    { kind: 'heading' as const, text: heading, from: 'transcript' as const },
    ...bullets.map((it) => ({ kind: 'bullet' as const, ...it })),
  ])

const linkOf = (token: string) => ({ token, url: `https://ravvel.example/t/${token}` })

/**
 * Reads the share settings out of a note and fills the gaps: the note's id serves as token, chat
 * is on and the transcript is hidden unless the note says otherwise.
 */
const shareOf = (note: LocalNote): NoteShareState => ({
  ...linkOf(note.shareToken ?? note.id),
  visibility: effectiveShareVisibility(note),
  allowChat: note.shareAllowChat ?? true,
  showTranscript: note.shareShowTranscript ?? false,
})

function newNote(
  { personId, workspaceId }: { personId: string; workspaceId: string },
  id: string,
  at: number,
) {
  // Built afresh on each call, so two notes do not share the same empty lists. The defaults
  // describe a finished, private meeting with nothing in it, and callers lay their changes over
  // that.
  const note: LocalNote = {
    id,
    workspaceId,
    ownerId: personId,
    kind: 'meeting',
    title: '',
    typed: '',
    status: 'done',
    startedAt: at,
    endedAt: null,
    recordedMs: 0,
    chunks: [],
    transcript: [],
    writeup: null,
    ticked: [],
    folderId: null,
    visibility: 'private',
    created: true,
    problem: null,
    updatedAt: at,
  }
  return note
}

/** One of each kind, the newest first. */
function someNotes(blank: { personId: string; workspaceId: string }): LocalNote[] {
  const now = Date.now()
  const writtenUp = { writeup: WRITEUP, enhancedLines: linesOf(WRITEUP), transcript: TRANSCRIPT }
  const notes: Array<[hoursAgo: number, minutes: number, changes: Partial<LocalNote>]> = [
    [
      2,
      32,
      {
        ...writtenUp,
        title: 'The autumn issue',
        typed: '- rough paper?\n- send the final texts',
        ticked: [1],
        speakers: [
          { id: 's1', label: 'Speaker 1', name: 'Jonas', personId: null, suggestions: [], turns: 2 },
          { id: 's2', label: 'Speaker 2', name: null, personId: null, suggestions: ['Priya'], turns: 2 },
        ],
        calendarEvent: {
          id: 'e-autumn',
          title: 'The autumn issue',
          startsAt: now - 2 * HOUR,
          endsAt: now - HOUR,
          calendarColor: '#0ea5e9',
          location: 'Studio, second floor',
          meetingUrl: 'https://meet.example.com/autumn',
          attendees: [
            { name: 'Mira Lindqvist', email: 'mira.lindqvist@example.com', self: true },
            { name: 'Jonas Weber', email: 'jonas.weber@example.com', org: 'Example' },
            { name: 'Priya Raman', email: 'priya@example.com', org: 'Example' },
          ],
        },
      },
    ],
    [
      3,
      0,
      {
        kind: 'voice',
        title: 'Ideas for the reading room',
        typed: 'A shelf by the window, and no desks.\n\n- [x] measure the wall\n- [ ] ask about the lamps',
      },
    ],
    [5, 18, { title: 'Planning with the printer', status: 'writing', transcript: TRANSCRIPT }],
    [
      26,
      47,
      {
        ...writtenUp,
        title: 'Harbour Radio: first call',
        folderId: 'f-calls',
        visibility: 'shared',
        shareVisibility: 'workspace',
      },
    ],
    [
      50,
      12,
      {
        title: 'Weekly check-in',
        status: 'failed',
        problem: 'This week’s free meeting minutes are used up.',
      },
    ],
    [75, 25, { ...writtenUp, title: 'Design review', ownerId: 'p-1', visibility: 'shared' }],
  ]
  return notes.map(([hoursAgo, minutes, changes], place) => {
    // The start is counted back from now: the first note began 2 hours ago, ran 32 minutes and so
    // ended 88 minutes ago. The order of the table is the order of the list, so a new entry
    // belongs at the place its age gives it.
    const at = now - hoursAgo * HOUR
    const recordedMs = minutes * MINUTE
    return { ...newNote(blank, `n-made-${place}`, at), recordedMs, endedAt: at + recordedMs, ...changes }
  })
}

/**
 * Null for failed and done lets the preview fall through to the note's own words.
 */
const DOING = { recording: 'Recording', paused: 'Recording', writing: 'Writing up', failed: null, done: null }

/**
 * The preview takes the first that exists: the stage of the work, the first bullet of the
 * write-up, the first typed line. Length is rounded to whole minutes, so 754,000 ms read as 13
 * min, and a note without a recording shows none. People leave out You, and mine compares the
 * owner with the person looking.
 */
function rowOf(note: LocalNote, folder: string | null, personId: string): NoteListRow {
  const { id, kind, title, status, startedAt: at, folderId, visibility = 'private', writeup } = note
  return {
    id,
    kind,
    title: title || (kind === 'meeting' ? 'Meeting notes' : 'Voice note'),
    preview: DOING[status] ?? writeup?.sections[0]?.bullets[0]?.text ?? note.typed.split('\n')[0]!,
    people: (writeup?.people ?? []).filter((it) => it !== 'You').join(', '),
    length: note.recordedMs ? `${Math.round(note.recordedMs / MINUTE)} min` : '',
    at,
    status,
    folder,
    folderId,
    visibility,
    mine: note.ownerId === personId,
  }
}
