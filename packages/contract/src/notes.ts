import * as z from 'zod'
import { count, email, id, languageTag, record, text, time, trimmed, url } from './values'

/** The most chunks that one meeting may have. */
export const NOTES_MAX_CHUNKS = 1000

/** The longest title of a note, in UTF-16 code units. */
export const NOTE_TITLE_MAX_CHARS = 200

/** Says where an uploaded chunk starts, in milliseconds of recorded time. */
export const CHUNK_START_HEADER = 'X-Chunk-Start-Ms'

/** The recording's channel: the microphone, or the computer's sound. */
export const Speaker = z.enum(['You', 'Them'])
export type Speaker = z.infer<typeof Speaker>

/** Where a written-up line came from. */
export const LineSource = z.enum(['typed', 'transcript'])
export type LineSource = z.infer<typeof LineSource>

export const MeetingStatus = z.enum(['recording', 'done'])
export type MeetingStatus = z.infer<typeof MeetingStatus>

/** The shape that a write-up takes. */
export const EnhanceTemplateId = z.enum(['auto', 'general', 'one_on_one', 'sales', 'standup', 'executive'])
export type EnhanceTemplateId = z.infer<typeof EnhanceTemplateId>

export const EnhancedLineKind = z.enum(['heading', 'bullet', 'subbullet', 'text'])
export type EnhancedLineKind = z.infer<typeof EnhancedLineKind>

/** Who may open a note's share link: its owner only, the workspace's members, or anyone. */
export const ShareVisibility = z.enum(['private', 'workspace', 'public'])
export type ShareVisibility = z.infer<typeof ShareVisibility>

/** The tools that a note can be posted to. */
export const ConnectionProvider = z.enum(['slack', 'notion', 'hubspot'])
export type ConnectionProvider = z.infer<typeof ConnectionProvider>

/** One voice told apart on a channel: "s1", "s2" and so on. */
const voice = z.string().regex(/^s\d{1,2}$/)
const filled = z.string().min(1)
const noteTitle = text(0, NOTE_TITLE_MAX_CHARS).optional()
const typedNotes = text(0, 50_000)
const question = trimmed(1, 1000)

/** Times count over the recorded audio, from the start of the meeting. */
export const TranscriptLine = record(() => ({
  speaker: Speaker,
  startMs: count,
  endMs: count,
  text: z.string(),
  chunk: count,
  /** Absent until the meeting is written up, and when the voices were not told apart. */
  voice: voice.optional(),
  /** What to show for the speaker: "You", a name that the person gave, "Speaker 2", or "Them". */
  label: z.string().optional(),
}))
export type TranscriptLine = z.infer<typeof TranscriptLine>

/** A voice of the meeting. Its name comes only from the person, never from a guess. */
export const MeetingSpeaker = record(() => ({
  id: voice,
  /** What it is called without a name, such as "Speaker 2". */
  label: z.string(),
  name: z.string().nullable(),
  /** The workspace member that the person said this voice is. */
  personId: id.nullable(),
  /** Names that the voice said of itself. */
  suggestions: z.array(z.string()),
  turns: count,
}))
export type MeetingSpeaker = z.infer<typeof MeetingSpeaker>

/** Names a voice, or says which member it is; null clears either. */
export const SetSpeaker = record(() => ({ name: trimmed(1, 60).nullish(), personId: id.nullish() }))
export type SetSpeaker = z.infer<typeof SetSpeaker>

export const CreateMeeting = record(() => ({
  /** Chosen by the client, so that a repeated creation does no harm. */
  id,
  startedAt: time,
  language: languageTag.optional(),
  title: noteTitle,
  /** Dictionary words that help recognition. */
  words: z.array(text(1, 100)).max(500).optional(),
}))
export type CreateMeeting = z.infer<typeof CreateMeeting>

export const ChunkResult = record(() => ({
  index: count,
  startMs: count,
  durationMs: count,
  /** It had arrived before; nothing was transcribed again. */
  duplicate: z.boolean(),
  /** The channels without sound. */
  silent: z.object({ you: z.boolean(), them: z.boolean() }),
  lines: z.array(TranscriptLine),
}))
export type ChunkResult = z.infer<typeof ChunkResult>

export const MeetingAttendee = record(() => ({ email, name: trimmed(0, 80).optional() }))
export type MeetingAttendee = z.infer<typeof MeetingAttendee>

const guests = z.array(MeetingAttendee).max(100).optional()

export const FinishMeeting = record(() => ({
  /** The client sent the chunks 0 to `chunkCount` - 1. */
  chunkCount: z.int().min(0).max(NOTES_MAX_CHUNKS),
  /** One line a note; they take precedence over what a model writes. */
  typedNotes,
  title: noteTitle,
  endedAt: time,
  attendees: guests,
}))
export type FinishMeeting = z.infer<typeof FinishMeeting>

export const WriteupBullet = record(() => ({ text: filled, from: LineSource }))
export type WriteupBullet = z.infer<typeof WriteupBullet>

export const WriteupSection = record(() => ({ heading: filled, bullets: z.array(WriteupBullet) }))
export type WriteupSection = z.infer<typeof WriteupSection>

/** `owner` is "You" or a name from the meeting; null when nobody was named. */
export const ActionItem = record(() => ({ text: filled, owner: z.string().nullable(), from: LineSource }))
export type ActionItem = z.infer<typeof ActionItem>

export const Writeup = record(() => ({
  title: filled,
  sections: z.array(WriteupSection),
  decisions: z.array(filled),
  actionItems: z.array(ActionItem),
  people: z.array(z.string()),
  model: z.string(),
}))
export type Writeup = z.infer<typeof Writeup>

export const EnhancedLine = record(() => ({ kind: EnhancedLineKind, text: filled, from: LineSource }))
export type EnhancedLine = z.infer<typeof EnhancedLine>

export const EnhanceMeetingRequest = record(() => ({
  typedNotes: typedNotes.optional(),
  template: EnhanceTemplateId.optional(),
  title: noteTitle,
  attendees: z.array(trimmed(1, 120)).max(100).optional(),
  /** They get the notes by mail when this write-up finishes the meeting. */
  guests,
}))
export type EnhanceMeetingRequest = z.infer<typeof EnhanceMeetingRequest>

export const Meeting = record(() => ({
  id,
  workspaceId: z.string(),
  status: MeetingStatus,
  title: z.string().nullable(),
  startedAt: z.int(),
  endedAt: z.int().nullable(),
  language: z.string().nullable(),
  recordedMs: count,
  /** The indexes of the chunks that arrived. */
  chunks: z.array(count),
  transcript: z.array(TranscriptLine),
  writeup: Writeup.nullable(),
  speakers: z.array(MeetingSpeaker).optional(),
  /** The note's own address; it opens only for the people that the note is shared with. */
  link: url.optional(),
  /** The transcript in a browser, for whom `shareVisibility` allows. */
  shareUrl: url.optional(),
  shareVisibility: ShareVisibility.optional(),
  template: EnhanceTemplateId.optional(),
  enhancedLines: z.array(EnhancedLine).optional(),
  /** The workspace members that the person recognised by voice. */
  people: z.array(id).optional(),
  /** What the service's models have cost so far, in US dollars. */
  costUsd: z.number().min(0),
}))
export type Meeting = z.infer<typeof Meeting>

export const NoteShareState = record(() => ({
  visibility: ShareVisibility,
  token: filled,
  url,
  /** Visitors may ask questions about the note. */
  allowChat: z.boolean(),
  showTranscript: z.boolean(),
}))
export type NoteShareState = z.infer<typeof NoteShareState>

/** Absent fields stay as they are. */
export const UpdateNoteShareRequest = record(() => ({
  visibility: ShareVisibility.optional(),
  allowChat: z.boolean().optional(),
  showTranscript: z.boolean().optional(),
}))
export type UpdateNoteShareRequest = z.infer<typeof UpdateNoteShareRequest>

/** The synced setting that sends a person's notes to the guests of their meetings, unless it is `false`. */
export const SEND_NOTES_SETTING_KEY = 'send_notes_to_attendees'

/** Whether a meeting's notes go, or went, to its guests. */
export const AttendeeSendState = record(() => ({
  status: z.enum(['none', 'scheduled', 'sent', 'cancelled', 'failed']),
  sendAt: z.int().nullable(),
  sentAt: z.int().nullable(),
  /** Names; an address only for a nameless guest while the mail waits. */
  recipients: z.array(z.string()),
  count,
  /** The recipients' links still open. */
  linksOn: z.boolean(),
}))
export type AttendeeSendState = z.infer<typeof AttendeeSendState>

export const FollowUpEmailResponse = record(() => ({ subject: filled, body: filled }))
export type FollowUpEmailResponse = z.infer<typeof FollowUpEmailResponse>

/** An earlier turn of the chat on a shared note's page. */
export const PublicChatMessage = record(() => ({
  role: z.enum(['user', 'assistant']),
  content: trimmed(1, 2000),
}))
export type PublicChatMessage = z.infer<typeof PublicChatMessage>

export const PublicChatRequest = record(() => ({
  question,
  history: z.array(PublicChatMessage).max(20).optional(),
}))
export type PublicChatRequest = z.infer<typeof PublicChatRequest>

/** `typedNotes` are those of a meeting that still records. */
export const AskQuestion = record(() => ({ question, typedNotes: typedNotes.optional() }))
export type AskQuestion = z.infer<typeof AskQuestion>

/** A transcript line that the answer used, with its time to play from. */
export const AskSource = record(() => ({
  speaker: Speaker,
  label: z.string().optional(),
  startMs: z.int(),
  quote: z.string(),
}))
export type AskSource = z.infer<typeof AskSource>

export const AskAnswer = record(() => ({ answer: z.string(), sources: z.array(AskSource) }))
export type AskAnswer = z.infer<typeof AskAnswer>

/** One question across every note that the caller can read. */
export const AskAcrossQuestion = record(() => ({
  question,
  /** An IANA name, so that "yesterday" is the asker's. */
  timeZone: text(0, 64).optional(),
  folderId: text(0, 64).optional(),
}))
export type AskAcrossQuestion = z.infer<typeof AskAcrossQuestion>

/** `speaker` and `startMs` are absent when the source is a note's own text. */
export const AskAcrossSource = record(() => ({
  noteId: z.string(),
  noteTitle: z.string().nullable(),
  noteStartedAt: z.int(),
  speaker: Speaker.optional(),
  label: z.string().optional(),
  startMs: z.int().optional(),
  quote: z.string(),
}))
export type AskAcrossSource = z.infer<typeof AskAcrossSource>

export const AskAcrossAnswer = record(() => ({
  answer: z.string(),
  sources: z.array(AskAcrossSource),
  notesRead: count,
  notesTotal: count,
}))
export type AskAcrossAnswer = z.infer<typeof AskAcrossAnswer>

export const ExportNoteRequest = record(() => ({
  title: text(0, 300).default(''),
  markdown: text(0, 1_000_000),
}))
export type ExportNoteRequest = z.infer<typeof ExportNoteRequest>

/** The last words of the transcript, to judge whether a call has ended. */
export const DidMeetingEndRequest = record(() => ({ tailWords: text(0, 4000).optional() }))
export type DidMeetingEndRequest = z.infer<typeof DidMeetingEndRequest>

export const DidMeetingEndResponse = record(() => ({
  ended: z.boolean(),
  verdict: z.enum(['SAID_BYE', 'DID_NOT_SAY_BYE']),
}))
export type DidMeetingEndResponse = z.infer<typeof DidMeetingEndResponse>

export const ConnectionsList = record(() => ({
  connections: z.array(
    z.object({
      provider: ConnectionProvider,
      connected: z.boolean(),
      /** The tool's own workspace. */
      team: z.string().nullable(),
      /** The place last posted to. */
      lastTarget: z.object({ id: z.string(), name: z.string() }).nullable(),
    }),
  ),
}))
export type ConnectionsList = z.infer<typeof ConnectionsList>

export const SendTargets = record(() => ({
  targets: z.array(
    z.object({
      id: z.string(),
      name: z.string(),
      /** A private channel. */
      private: z.boolean().default(false),
      kind: z.enum(['contact', 'deal']).optional(),
    }),
  ),
}))
export type SendTargets = z.infer<typeof SendTargets>

const targetId = text(1, 200)

export const SendNoteRequest = record(() => ({
  provider: ConnectionProvider,
  targetId,
  targetName: text(0, 200).optional(),
}))
export type SendNoteRequest = z.infer<typeof SendNoteRequest>

export const SendNoteResult = record(() => ({ url: z.string().nullable(), targetName: z.string() }))
export type SendNoteResult = z.infer<typeof SendNoteResult>

/** Where new notes of a folder are posted by themselves once they are written up. */
export const FolderSend = record(() => ({
  send: z.object({ provider: ConnectionProvider, targetId: z.string(), targetName: z.string() }).nullable(),
}))
export type FolderSend = z.infer<typeof FolderSend>

export const SetFolderSend = record(() => ({
  provider: ConnectionProvider,
  targetId,
  targetName: text(1, 200),
}))
export type SetFolderSend = z.infer<typeof SetFolderSend>

/** Posted now, posted before, or nothing to post. */
export const AutosendResult = record(() => ({
  status: z.enum(['sent', 'already', 'none']),
  provider: ConnectionProvider.optional(),
  targetName: z.string().optional(),
  url: z.string().nullish(),
}))
export type AutosendResult = z.infer<typeof AutosendResult>
