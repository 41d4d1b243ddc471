/*
 * Runs the application on a virtual desktop against a speaking service, with two spoken sound
 * files standing in for the two sides of a meeting. `begin` makes the files, opens the application
 * and signs in, so it comes before anything else; `ask` then reaches the page's `ravvel` object,
 * and the note helpers are built on it. The data folder outlives a quit, which lets a test call
 * `open` again and find the same notes. `calendarNow` needs none of this and just builds text.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { expect } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { StartNoteAnswer } from '../src/shared/records/meeting'
import type { LocalNote } from '../src/shared/records/notes'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

export const missing = missingPrograms(['flite', 'ffmpeg'])
if (missing.length > 0) console.warn(`Notes are not tested: ${missing.join(', ')} not installed`)

export const CHUNK_SECONDS = 4
export const PATIENCE = { timeout: 60_000, interval: 300 }
export const MINE = ['We decided to meet on Friday.', 'I will be ten minutes late.']
const THEIRS = ['Can you send me the numbers?', 'Thank you for your help.']

/** The application on a desktop of its own, with somebody signed in; in each meeting, both sides say the same. */
export class MeetingRun {
  /**
   * Made once per run and shared by every start of the application; `end` removes it.
   */
  readonly dataDir = mkdtempSync(join(tmpdir(), 'ravvel-notes-'))
  app!: RunningApp

  private constructor(
    readonly desktop: VirtualDesktop,
    readonly service: SpeakingService,
  ) {}

  static async begin(): Promise<MeetingRun> {
    // The spread relies on the order of the two promises: desktop first, then service, as the
    // constructor takes them.
    const run = new MeetingRun(...(await Promise.all([VirtualDesktop.start(), SpeakingService.start()])))
    const { desktop } = run
    const say = (voice: string, words: string[], file: string) =>
      desktop.run('flite', '-voice', voice, '-t', words.join(' '), join(desktop.folder, file))
    // Both files must exist before `open`, which hands their paths to the application.
    await say('awb', MINE, 'mine.wav')
    await say('kal16', THEIRS, 'theirs.wav')
    await run.open()
    await run.signIn('ada@example.com')
    return run
  }

  async end(): Promise<void> {
    // The application quits before the service and the desktop it uses go away, and its folder is
    // deleted last.
    await this.app.quit()
    await this.service.close()
    await this.desktop.close()
    rmSync(this.dataDir, { recursive: true, force: true })
  }

  /**
   * The arguments travel as JSON inside source text, so functions can't be passed and `undefined`
   * arrives as null.
   */
  ask = <T>(call: string, ...args: unknown[]) =>
    this.app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  note = (id: string) => this.ask<LocalNote | null>('notes.get', id)

  async open(): Promise<void> {
    const { desktop, dataDir } = this
    // `this.app` is unset only at the first start. A later one passes no settings, just the same
    // data folder.
    const settings = this.app ? undefined : { serviceUrl: this.service.address }
    const env = {
      RAVVEL_MEETING_MIC_FILE: join(desktop.folder, 'mine.wav'),
      RAVVEL_MEETING_SYSTEM_FILE: join(desktop.folder, 'theirs.wav'),
      RAVVEL_EXPORT_PATH: join(dataDir, 'Meeting.md'),
      RAVVEL_MEETING_SEGMENT_SECONDS: String(CHUNK_SECONDS),
    }
    this.app = await startApp({ desktop, dataDir, fake: false, env, settings })
    await this.app.openApp('home')
    await this.app.logged(/helper .* ready/)
  }

  async signIn(email: string): Promise<void> {
    const { devCode } = await this.ask<{ devCode: string }>('account.emailStart', email)
    expect(await this.ask('account.emailVerify', email, devCode)).toMatchObject({ ok: true })
  }

  async start(title: string): Promise<string> {
    const answer = await this.ask<StartNoteAnswer>('notes.start', 'meeting', title)
    if (!answer.ok) throw new Error(answer.message)
    return answer.id
  }

  /** Long enough that everything was said, in a file that isn't complete. */
  listen = () => pause((CHUNK_SECONDS * 2 + 0.5) * 1000)

  /** The finished note, which has every sentence of both sides. */
  async finished(id: string): Promise<LocalNote> {
    await expect.poll(async () => (await this.note(id))?.status, PATIENCE).toBe('done')
    const done = (await this.note(id))!
    const said = done.transcript.map(({ speaker, text }) => `${speaker}: ${text}`)
    // Both lists are sorted because the order of the two sides isn't fixed. A sentence heard twice
    // fails too, as there must be exactly four.
    expect(said.sort()).toEqual(
      [...THEIRS.map((it) => `Them: ${it}`), ...MINE.map((it) => `You: ${it}`)].sort(),
    )
    return done
  }
}

/** A calendar with one event, which began so many minutes ago. */
export function calendarNow(title: string, minutesAgo = 5): string {
  // Drops dashes, colons and milliseconds, so a time of 09:30:00.000Z ends up as 093000Z. Negative
  // minutes lie in the past.
  const stamp = (minutes: number) =>
    new Date(Date.now() + minutes * 60_000).toISOString().replace(/[-:]|\.\d+/g, '')
  // By default the event began 5 minutes ago and ends in 25, so it is going on now. The last,
  // empty item makes the text end with a line break.
  return [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'BEGIN:VEVENT',
    'UID:budget',
    `DTSTAMP:${stamp(0)}`,
    `DTSTART:${stamp(-minutesAgo)}`,
    `DTEND:${stamp(25)}`,
    `SUMMARY:${title}`,
    'ATTENDEE;CN=Ben:mailto:ben@example.com',
    'END:VEVENT',
    'END:VCALENDAR',
    '',
  ].join('\r\n')
}
