/*
 * Puts a note through random events and checks after each one what nine kinds of reader can see
 * and be told. A State records what ought to be true beside the real service: each event changes
 * both, and MAY_READ works out from the State which words a reader may find. Single words stand
 * for the parts of a note, so a leak shows up as a word too many and a loss as a word too few.
 */
import { randomUUID } from 'node:crypto'
import type { AskAnswer, Meeting, NoteShareState, ShareVisibility } from '@ravvel/contract/notes'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Chance, randomRuns } from '../../../scripts/random-runs'
import type { Someone } from '../accounts/testing'
import { Meetings } from './testing'

let meetings: Meetings
beforeAll(async () => {
  meetings = await Meetings.start()
})
afterAll(() => meetings.service.close())

/** The last sentence is too short for any write-up. */
const TALK = ['Shall we begin?', '> We decided to launch in March. We are in Porto.']
/**
 * None of these occurs in the talk, so a word found tells which typed line it came from.
 */
const THOUGHTS = ['Lisbon', 'Madrid', 'Vienna', 'Athens']

interface State {
  visibility: ShareVisibility
  includesTranscript: boolean
  allowsChat: boolean
  /** Thoughts, each a word of its own. */
  typed: string[]
  /**
   * What was typed by the time of the last write-up. It lags behind the typed lines until the next
   * one, and pages in a browser show this state.
   */
  writtenUp: string[]
  /** Null until the mail has gone. */
  mailed: string[] | null
  /**
   * Once false it stays false: sharing the note again doesn't bring a mailed link back.
   */
  guestsMayOpen: boolean
}

/**
 * In the app a reader gets the transcript and the newest typed lines, whatever the page is set to
 * show.
 */
const whole = ({ typed }: State) => ['March', 'Porto', ...typed]
/**
 * "March" is in the write-up itself, while "Porto" stands only in the transcript and goes when
 * that is left out.
 */
const pageWith = (thoughts: string[], { includesTranscript }: State) =>
  includesTranscript ? ['March', 'Porto', ...thoughts] : ['March', ...thoughts]
const pageNow = (state: State) => pageWith(state.writtenUp, state)
const isShared = ({ visibility }: State) => visibility !== 'private'

/** Who may read what of a note. */
const MAY_READ = {
  'its owner': whole,
  'its owner in a browser': pageNow,
  'a colleague': (it: State) => (isShared(it) ? whole(it) : []),
  'a colleague in a browser': (it: State) => (isShared(it) ? pageNow(it) : []),
  'a colleague with the link': (it: State) => (isShared(it) ? pageNow(it) : []),
  'somebody else': () => [],
  'somebody else in a browser': () => [],
  'a visitor with the link': (it: State) => (it.visibility === 'public' ? pageNow(it) : []),
  'a guest': (it: State) => (it.mailed && it.guestsMayOpen ? pageWith(it.mailed, it) : []),
}
type Reader = keyof typeof MAY_READ

/** A note that is typed in, written up anew, shared and mailed in any order. */
class World {
  private readonly state: State = {
    visibility: 'private',
    includesTranscript: true,
    allowsChat: true,
    typed: [],
    writtenUp: [],
    mailed: null,
    guestsMayOpen: true,
  }
  private note!: Meeting
  private link!: string
  private readonly guest = `tom-${randomUUID()}@example.com`
  private guestLink: string | undefined

  private constructor(
    private readonly anna: Someone,
    private readonly bob: Someone,
    private readonly eve: Someone,
    private readonly team: string,
  ) {}

  /**
   * Bob joins Anna's workspace by invitation and Eve stays outside. The addresses are random
   * because all worlds share one service.
   */
  static async begin(): Promise<World> {
    const { service } = meetings
    const [anna, bob, eve] = await Promise.all(
      ['anna', 'bob', 'eve'].map((name) => service.signIn(`${name}-${randomUUID()}@example.com`)),
    )
    const { id: team } = await anna!.call<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
    const invited = await anna!.call<{ invitations: { token: string }[] }>(
      `POST /v1/workspaces/${team}/invitations`,
      { emails: [bob!.session.person.email] },
    )
    await bob!.call(`POST /v1/invitations/${invited.invitations[0]!.token}/accept`)
    const world = new World(anna!, bob!, eve!, team)
    // Only the id is known until the write-up answers with the whole meeting, which is also where
    // the share link comes from.
    world.note = { id: await meetings.record(anna!, TALK) } as Meeting
    await world.sync()
    await world.writeUp()
    world.link = world.note.shareUrl!
    return world
  }

  readonly events: Record<string, (chance: Chance) => unknown> = {
    type: async () => {
      // Adds the next thought, as from Lisbon to Lisbon and Madrid. After all four, nothing more
      // is added. The write-up stays as it was.
      this.state.typed = THOUGHTS.slice(0, this.state.typed.length + 1)
      await this.sync()
    },
    'write up': () => this.writeUp(),
    share: (chance) => this.share({ visibility: chance.pick(['private', 'workspace', 'public']) }),
    transcript: (chance) => this.share({ showTranscript: chance.pick([true, false]) }),
    chat: (chance) => this.share({ allowChat: chance.pick([true, false]) }),
    'new link': async () => {
      const { url } = await this.anna.call<NoteShareState>(`POST /v1/notes/${this.note.id}/share/rotate`)
      this.link = url
      this.closeToGuests()
    },
    mail: async () => {
      // Goes once in a world. After "forget" the list is empty but not null, so that still counts
      // as mailed.
      if (this.state.mailed) return
      meetings.service.pass(11 * 60_000)
      await this.anna.call(`GET /v1/notes/${this.note.id}/attendee-send`)
      const [, text] = meetings.mails.find(([address]) => address === this.guest)!
      // A copy, because the guest keeps reading the note as mailed while later write-ups change
      // the original.
      this.state.mailed = [...this.state.writtenUp]
      // The mail never carries "Porto", even while the page includes the transcript.
      expect(wordsIn(text)).toEqual(['March', ...this.state.mailed].sort())
      this.guestLink = /http\S+\/t\/\S+/.exec(text)![0]
    },
    // A mail of before its text was kept: nobody knows what of the typed lines was in it.
    forget: () => {
      const db = new Database(meetings.service.dataFile)
      db.run('UPDATE guest_mail SET note = NULL WHERE meeting_id = ?', this.note.id)
      db.close()
      // The guest's page is then expected to show none of the typed thoughts, just "March", and
      // "Porto" if the transcript is included.
      if (this.state.mailed) this.state.mailed = []
    },
  }

  private async sync(): Promise<void> {
    const { typed, visibility } = this.state
    const transcript = JSON.stringify({
      v: 1,
      typed: typed.map((word) => `- ${word} is theirs`).join('\n'),
      lines: this.note.transcript,
      enhancedLines: this.note.enhancedLines,
      writeup: this.note.writeup,
    })
    // The pushed row knows two states only, so "workspace" and "public" both go out as "shared".
    const row = {
      kind: 'meeting',
      title: 'Plan',
      transcript,
      visibility: visibility === 'private' ? 'private' : 'shared',
    }
    await meetings.push(this.anna, 'note', this.note.id, row, this.team)
  }

  private async writeUp(): Promise<void> {
    this.state.writtenUp = [...this.state.typed]
    // The answer replaces the note before it is synced, so the pushed row holds the new write-up
    // and not the old one.
    this.note = await this.anna.call<Meeting>(`POST /v1/notes/${this.note.id}/finish`, {
      chunkCount: TALK.length,
      typedNotes: this.state.typed.map((word) => `- ${word} is theirs`).join('\n'),
      endedAt: meetings.service.now(),
      attendees: [{ email: this.guest }],
    })
    await this.sync()
  }

  private async share(patch: {
    visibility?: ShareVisibility
    showTranscript?: boolean
    allowChat?: boolean
  }) {
    const share = await this.anna.call<NoteShareState>(`PUT /v1/notes/${this.note.id}/share`, patch)
    // Has to come before the State takes the new visibility, as it asks whether the note was
    // shared until now. A note that was private all along stays open to its guest when it is set
    // to private again.
    if (patch.visibility === 'private' && isShared(this.state)) this.closeToGuests()
    // Taken from the service's answer, so a patch with one setting leaves the other two as the
    // service has them.
    this.state.visibility = share.visibility
    this.state.includesTranscript = share.showTranscript
    this.state.allowsChat = share.allowChat
    await this.sync()
  }

  private closeToGuests(): void {
    // Before the mail has gone there is nothing to close: a link renewed earlier doesn't shut out
    // a guest who is mailed later.
    if (this.state.mailed) this.state.guestsMayOpen = false
  }

  async look(story: string): Promise<void> {
    const { id } = this.note
    const [app, page] = [`/v1/notes/${id}`, `/n/${id}`]
    const link = new URL(this.link).pathname
    // Until the mail has gone, the guest tries a token that belongs to no note and is expected to
    // find nothing.
    const guestLink = this.guestLink ? new URL(this.guestLink).pathname : '/t/none'
    const doors: Record<Reader, [address: string, who?: Someone]> = {
      'its owner': [app, this.anna],
      'its owner in a browser': [page, this.anna],
      'a colleague': [app, this.bob],
      'a colleague in a browser': [page, this.bob],
      'a colleague with the link': [link, this.bob],
      'somebody else': [app, this.eve],
      'somebody else in a browser': [page, this.eve],
      'a visitor with the link': [link],
      'a guest': [guestLink],
    }
    const [found, expected]: Record<string, object>[] = [{}, {}]
    for (const [reader, [address, who]] of Object.entries(doors)) {
      // Sorting in place leaves the State alone, since each rule builds a new array.
      const may = MAY_READ[reader as Reader](this.state).sort()
      const isPage = !address.startsWith('/v1')
      // App addresses are only asked, never read as pages, and answer whether or not chat is
      // allowed. On a public note with chat off, a visitor with the link sees "March" but hears
      // nothing.
      expected![reader] = { sees: isPage ? may : [], hears: isPage && !this.state.allowsChat ? [] : may }
      found![reader] = {
        sees: isPage ? wordsIn(await read(address, who)) : [],
        hears: wordsIn(await ask(address, who)),
      }
    }
    expect(found, story).toEqual(expected)
  }
}

/**
 * Sorted and without repeats, so that it can be compared with the sorted expectation.
 */
const wordsIn = (text: string): string[] =>
  ['March', 'Porto', ...THOUGHTS].filter((word) => text.includes(word)).sort()

/**
 * The status isn't checked: a sign-in page or a refusal simply holds none of the words.
 */
const read = async (address: string, who?: Someone): Promise<string> =>
  (await fetch(meetings.service.address + address, { headers: who?.headers })).text()

/** All that is answered to questions about each word, and to those that everybody asks. */
async function ask(address: string, who?: Someone): Promise<string> {
  const questions = ['What was decided?', 'Summarize this', 'Draft a follow-up email']
  for (const word of ['March', 'Porto', ...THOUGHTS]) questions.push(`What about ${word}?`)
  // Quotes count as much as the answer, since a source can give away a line that the answer leaves
  // out. A refused question counts as silence.
  const answers = questions.map((question) =>
    meetings.service
      .call<AskAnswer>(`POST ${address}/ask`, { question }, who?.headers)
      .then(({ answer, sources }) => [answer, ...sources.map(({ quote }) => quote)].join('\n'))
      .catch(() => ''),
  )
  return (await Promise.all(answers)).join('\n')
}

it('lets each reader read what is theirs to read, whatever happens to the note', async () => {
  await randomRuns(3, async (chance) => {
    const world = await World.begin()
    let story = ''
    for (let step = 0; step < 12; step++) {
      const name = chance.pick(Object.keys(world.events))
      // The story names the events so far, so a failed look tells which order led to it.
      story += `${name}, `
      await world.events[name]!(chance)
      await world.look(story)
    }
  })
})
