/*
 * Puts two people through random events and checks after each one that the recorder, the page and
 * the notes agree. `World` holds the weighted events and its own record of what each note must
 * contain, which `look` compares after every step and `end` once all faults are cleared. Time
 * moves only through the faked timers and the rig's clock, while file work is real, so that
 * `settled` has to wait for it between steps. A failure is thrown again with the story of the run.
 */
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setImmediate as turn } from 'node:timers/promises'
import { afterAll, afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Store } from '../../../companions/core'
import { type Chance, randomRuns } from '../../../scripts/random-runs'
import type { NotesCore } from './notes-core'
import { Recorder } from './testing/recorder'
import { NotesRig, personOf } from './testing/rig'

const SECOND = 1000
/**
 * The events are measured against these spans: a silence of 45 s outlasts `inactivityStop`, while
 * the longest single wait, 20 s, stays below `inactivityWarning`.
 */
const TIMING = {
  patience: {
    inactivityStop: 40 * SECOND,
    inactivityWarning: 30 * SECOND,
    callGrace: 5 * SECOND,
    countdown: 3 * SECOND,
  },
  minAutoStopMs: 5 * SECOND,
}

/** Two databases serve all runs, as it takes long to make one. */
const folder = mkdtempSync(join(tmpdir(), 'ravvel-any-order-'))
const databases = [0, 1].map((number) => Store.open(join(folder, `${number}.db`)))
let opened = 0
/**
 * Hands the databases out by turns: the first three calls give number 0, number 1 and number 0
 * again.
 */
const inTurn = { open: () => databases[opened++ % 2]! }

beforeEach(() => {
  // `setImmediate` stays real, as `settled` needs it to let the event loop turn.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
})
afterEach(() => vi.useRealTimers())
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/** Two people share a computer on which anything may happen. What holds all the same stands in `look` and `end`. */
class World {
  /**
   * The weight is how many entries an event gets in the list that is drawn from: 20 for 'say'
   * against 2 for 'sleep'. Where `void` drops a promise, the next event can come while that work
   * is still under way.
   */
  readonly events: Array<[weight: number, name: string, event: () => unknown]> = [
    [20, 'say', () => this.say()],
    [14, 'wait', () => this.pass(this.chance.pick([1, 4, 20]))],
    [2, 'silence', () => this.pass(45)],
    [12, 'start', () => this.start()],
    [10, 'pause', () => void this.rig.meeting.pause()],
    [14, 'resume', () => void this.rig.meeting.resumeRecording()],
    [4, 'stop', () => void this.rig.meeting.stop()],
    [8, 'go on', () => this.goOn()],
    [4, 'call', () => this.rig.meeting.handleActiveAppsActive()],
    [5, 'call over', () => void this.rig.meeting.handleActiveAppsDropped()],
    [2, 'sleep', () => this.sleep()],
    [5, 'helper restarts', () => this.recorder.restart(this.chance.pick([0.5, 30]) * SECOND)],
    [12, 'helper is slow', () => this.recorder.delay(this.chance.pick([2, 18]) * SECOND)],
    [2, 'no microphone', () => this.unplug()],
    [2, 'network', () => Object.assign(this.rig.service, { down: !this.rig.service.down })],
    [3, 'disk', () => this.fillDisk(!this.isDiskFull)],
    [3, 'sign out', () => this.signOut()],
    [10, 'sign in', () => this.signIn(this.chance.pick(this.people))],
    [5, 'quit', () => this.restart()],
    [9, 'rename', () => this.write('title')],
    [7, 'type', () => this.write('typed')],
    [5, 'rename elsewhere', () => this.renameElsewhere()],
    [2, 'delete elsewhere', () => this.deleteElsewhere()],
  ]

  private readonly rig = new NotesRig(inTurn, TIMING)
  private readonly recorder = new Recorder(this.rig)
  private readonly people = [this.rig.core, this.rig.newPerson()].map((core) => this.onDisk(core))
  /** By note: what was said while the page showed that it records, and what people wrote last. */
  private readonly notes = new Map<string, { said: number[]; title: string; typed: string }>()
  private isDiskFull = false
  /**
   * Numbers every title and text, so that no two are alike and an outdated one can't pass for the
   * latest.
   */
  private texts = 0

  constructor(private readonly chance: Chance) {
    // The rig's own core has to give way to its wrapped form, or else the first person could still
    // write while the disk is full.
    this.rig.core = this.people[0]!
    // An answer takes half a second of the rig's clock, so that events can fall between a request
    // and its words.
    this.rig.words = () => new Promise((resolve) => void this.rig.clock.after(SECOND / 2, () => resolve([])))
  }

  /** The page shows what is so, unless the helper is still at it, and each note has its latest title and text. */
  look(): void {
    const { rig, recorder } = this
    const shown = rig.live.at(-1)
    if (recorder.isIdle) {
      // While the page shows a paused note, or one with a lane, the idle recorder must hold no
      // note at all.
      const isRecording = shown && !shown.paused && !shown.lane
      expect(recorder.note, 'the note that is recorded').toBe(isRecording ? shown.id : null)
      if (shown) expect(rig.store.get(shown.id)?.ownerId, 'whose it is').toBe(rig.person?.personId)
    }
    for (const [id, { title, typed }] of this.notes) {
      const note = rig.store.get(id)
      // A note that the open store doesn't have is passed over here, as it may be the other
      // person's; `end` looks for it under both.
      if (note) expect([note.title, note.typed], 'title and text').toEqual([title, typed])
    }
  }

  /** Once everything works again and both people have come back, their notes have every word, in its order. */
  async end(): Promise<void> {
    const { rig, recorder, notes } = this
    recorder.hasMicrophone = true
    rig.service.down = false
    this.fillDisk(false)
    // Each note must turn up for one of the two people, and what is left in this set at the end
    // was lost.
    const missing = new Set(notes.keys())
    for (const person of this.people) {
      // `signIn` does nothing while somebody is signed in, so that the sign-out has to come first.
      this.signOut()
      // Longer than any span that an event hands out; the longest is 30 s, for a restart of the
      // helper.
      await this.pass(40)
      this.signIn(person)
      // Ends after 200 rounds of 5 s, so that a queue that never empties can't hang the test.
      for (let turns = 0; turns < 200 && rig.store.pending.length > 0; turns++) await this.pass(5)
      this.look()
      for (const [id, { said }] of notes) {
        const note = rig.store.get(id)
        if (!note) continue
        missing.delete(id)
        // The text `word 7` becomes 7, to be compared with the numbers that `say` noted.
        const words = note.transcript.map(({ text }) => Number(text.replace('word ', '')))
        expect(note.status).toBe('done')
        expect(words).toEqual(words.toSorted((a, b) => a - b))
        // The transcript may hold more than was noted, since `say` also lets words be heard while
        // the helper is busy.
        expect(words).toEqual(expect.arrayContaining(said))
      }
    }
    expect([...missing], 'notes that are gone').toEqual([])
  }

  /** How things stand, for the story of a run. */
  get scene(): string {
    const { rig, recorder } = this
    const shown = rig.live.at(-1)
    const page = shown
      ? `${shown.id.slice(0, 4)} ${shown.paused ? 'paused' : (shown.lane ?? 'recording')}`
      : '-'
    // Gives -1 while nobody is signed in.
    const person = this.people.findIndex(({ personId }) => personId === rig.person?.personId)
    const microphone = `${recorder.note?.slice(0, 4) ?? '-'}${recorder.isIdle ? '' : ', busy'}`
    return `${rig.clock.elapsed() / SECOND} s, person ${person}, page ${page}, microphone ${microphone}`
  }

  close(): void {
    this.rig.close()
  }

  private async pass(seconds: number): Promise<void> {
    // Both clocks go second by second with a pause for pending work after each, so that what one
    // second sets off can go on before the next begins.
    for (let second = 0; second < seconds; second++) {
      vi.advanceTimersByTime(SECOND)
      this.rig.clock.pass(SECOND)
      await settled()
    }
  }

  private say(): void {
    const { note, isIdle } = this.recorder
    if (!note) return
    // Only a word said while the helper is idle is owed to the note; for one that falls into a
    // change, `end` accepts either outcome.
    if (isIdle) this.notes.get(note)!.said.push(this.rig.said)
    this.recorder.hear(this.chance.next() < 0.6)
  }

  private start(): void {
    const title = `Title ${this.texts++}`
    void this.rig.meeting.start(this.chance.pick(['meeting', 'voice']), title).then((answer) => {
      // The answer may name a note that is already known, and a new entry would forget the words
      // that it is owed.
      if (answer.ok && !this.notes.has(answer.id)) this.notes.set(answer.id, { said: [], title, typed: '' })
    })
  }

  private goOn(): void {
    const stopped = this.rig.meeting.currentAutoStopped
    if (stopped) void this.rig.meeting.resumeAfterAutoStop(stopped.id)
  }

  /**
   * `renameElsewhere` passes its own note, so that the typing meets the one just renamed;
   * otherwise one is drawn, and null means that there is nothing to write to.
   */
  private write(field: 'title' | 'typed', id = this.someNote()): void {
    if (!id) return
    const text = `Text ${this.texts++}`
    this.notes.get(id)![field] = text
    this.rig.store.update(id, (note) => ({ ...note, [field]: text }), { typing: field === 'typed' })
  }

  /** Another computer is heard once sync has brought its change, or when this one writes the next. */
  private renameElsewhere(): void {
    const id = this.someNote()
    if (!id || this.isDeleted(id)) return
    const title = `Text ${this.texts++}`
    this.notes.get(id)!.title = title
    this.rig.core.updateNote(id, { title })
    if (this.chance.next() < 0.5) this.rig.store.takeIn()
    else this.write('typed', id)
    // Runs the faked timers that are due within 2 s, without moving the rig's clock, before `look`
    // compares the title.
    vi.advanceTimersByTime(2 * SECOND)
  }

  /** A running recording stays, and brings the note back. */
  private deleteElsewhere(): void {
    const id = this.someNote()
    if (!id || this.isDeleted(id)) return
    this.rig.core.deleteNote(id)
    this.rig.store.takeIn()
    void this.rig.uploads.removeDeleted()
    // If the store still has the note, it stays in the record, and its words, title and text are
    // still checked.
    if (!this.rig.store.get(id)) this.notes.delete(id)
  }

  /**
   * The store may still have a note that the core counts as deleted, so that changes from
   * elsewhere have to ask the core.
   */
  private isDeleted = (id: string) => this.rig.core.deletedNotes!([id]).length > 0

  /** One that the person can change now. */
  private someNote(): string | null {
    const ids = [...this.notes.keys()].filter((id) => this.rig.store.get(id))
    // With a full disk the core refuses the change, and the record would then expect a text that
    // was never written.
    return ids.length === 0 || !this.rig.person || this.isDiskFull ? null : this.chance.pick(ids)
  }

  private async sleep(): Promise<void> {
    this.rig.meeting.onSystemSleep()
    await this.pass(1)
    void this.rig.meeting.onSystemWake()
  }

  private signOut(): void {
    const { rig } = this
    // The suspension may end after the next sign-in has opened a store. If the store has changed
    // hands by then, it isn't closed, and the last line opens it for whoever is signed in. If the
    // same person is back, it is closed and opened afresh.
    const leaving = rig.store.personId
    rig.person = null
    const suspended = rig.meeting.suspend()
    rig.hasCore = false
    void suspended.then(() => {
      if (rig.store.personId === leaving) rig.store.open(null)
      rig.store.open(rig.person?.personId ?? null)
    })
  }

  private signIn(core: NotesCore): void {
    const { rig } = this
    if (rig.person) return
    Object.assign(rig, { person: personOf(core), core, hasCore: true })
    rig.store.open(core.personId)
    rig.meeting.resume()
  }

  private restart(): void {
    this.recorder.restartApplication()
    // Without this entry, `look` would still compare the recorder with what the page showed before
    // the restart.
    this.rig.live.push(null)
    this.rig.meeting.resume()
  }

  private unplug(): void {
    this.recorder.hasMicrophone = false
    this.rig.clock.after(15 * SECOND, () => {
      this.recorder.hasMicrophone = true
    })
  }

  private fillDisk(isFull: boolean): void {
    this.isDiskFull = isFull
    const files = this.people.flatMap(({ personId }) => [
      `${personId}.json.tmp`,
      `${personId}.typed.json.tmp`,
    ])
    for (const name of files) {
      // A directory under the name of the temporary file makes writing that file fail, so that no
      // disk has to be filled.
      const inTheWay = join(this.rig.dataDir, 'notes', name)
      if (isFull) mkdirSync(inTheWay, { recursive: true })
      else rmSync(inTheWay, { recursive: true, force: true })
    }
  }

  /** A database that a full disk stops, too. */
  private onDisk(core: NotesCore): NotesCore {
    const refuse = () => {
      throw new Error('the disk is full')
    }
    // The flag is read on each call, so that a full disk takes effect at once. Only adding and
    // updating are refused; everything else goes to the core as before.
    return {
      ...core,
      addNote: (...given) => (this.isDiskFull ? refuse() : core.addNote(...given)),
      updateNote: (...given) => (this.isDiskFull ? refuse() : core.updateNote(...given)),
    }
  }
}

/** Completes when all waits: for the clock, or for the next event. */
async function settled(): Promise<void> {
  // Asks for three turns in a row without open file work. A pending request sets the count to -1,
  // which the loop raises to 0, so that all three begin again.
  for (let quiet = 0; quiet < 3; quiet++) {
    await turn()
    if (process.getActiveResourcesInfo().some((name) => /^FSReq|^CloseReq/.test(name))) quiet = -1
  }
}

it('a recording is what the page shows, and keeps every word, title and text, in any order of events', () =>
  randomRuns(200, async (chance) => {
    const world = new World(chance)
    const events = world.events.flatMap(([weight, ...event]) => Array<typeof event>(weight).fill(event))
    const story: string[] = []
    try {
      for (let step = 0; step < 60; step++) {
        const [name, event] = chance.pick(events)
        await event()
        await settled()
        story.push(`${name.padEnd(16)} ${world.scene}`)
        world.look()
      }
      await world.end()
    } catch (error) {
      // The story gets its line after an event has settled: a failure in `look` belongs to the
      // last line, while one inside an event belongs to a step that isn't listed yet.
      throw new Error([...story, error].join('\n'), { cause: error })
    } finally {
      world.close()
    }
  }))
