/*
 * Records one short meeting and passes it on: to the guests of its calendar event, into a Word
 * document, and to Slack by hand and through a folder. The first test makes the note and sets
 * `id`, which the other two use, so they can't run alone or in another order. Where a person would
 * use a browser, the test fetches the page that the application opened.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { AttendeeSendState, SendNoteResult } from '@ravvel/contract/notes'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { Autosent, LocalNote, NoteFolder } from '../src/shared/records/notes'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const missing = missingPrograms(['flite', 'ffmpeg'])
const PATIENCE = { timeout: 60_000, interval: 300 }

describe.skipIf(missing.length > 0)('a finished meeting', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-notes-out-'))
  const exported = join(dataDir, 'note.docx')
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp
  let id: string

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    // Each side gets a single sentence, which is why the transcript is expected to have two
    // entries.
    const say = (voice: string, words: string, file: string) =>
      desktop.run('flite', '-voice', voice, '-t', words, join(desktop.folder, file))
    // The sound files are written before the application starts, since its environment names them.
    await say('awb', 'We decided to meet on Friday.', 'mine.wav')
    await say('rms', 'Can you send me the numbers?', 'theirs.wav')
    const env = {
      RAVVEL_MEETING_MIC_FILE: join(desktop.folder, 'mine.wav'),
      RAVVEL_MEETING_SYSTEM_FILE: join(desktop.folder, 'theirs.wav'),
      RAVVEL_MEETING_SEGMENT_SECONDS: '4',
      RAVVEL_EXPORT_PATH: exported,
    }
    app = await startApp({ desktop, dataDir, fake: false, env, settings: { serviceUrl: service.address } })
    await app.openApp('home')
    // The helper has to be ready before a meeting is started.
    await app.logged(/helper .* ready/)
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  })

  afterAll(async () => {
    // If the setup failed halfway, some of these are unset; the rest must still be closed.
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('goes to the calendar’s guests, unless it is called off in time', async () => {
    await ask('calendar.connect')
    // Gives the compact UTC form that calendars use, without dashes, colons or milliseconds. With
    // -1 and 30 the event began a minute ago and lasts another half hour, so it is on when the
    // recording starts.
    const stamp = (minutes: number) =>
      new Date(Date.now() + minutes * 60_000).toISOString().replace(/[-:]|\.\d+/g, '')
    const event = ['UID:launch', 'SUMMARY:Launch', `DTSTART:${stamp(-1)}`, `DTEND:${stamp(30)}`]
    const guest = 'ATTENDEE;CN=Tom Reed:mailto:tom@acme.com'
    const file = ['BEGIN:VCALENDAR', 'BEGIN:VEVENT', ...event, guest, 'END:VEVENT', 'END:VCALENDAR'].join(
      '\r\n',
    )
    const form = new FormData()
    form.set('file', new File([file], 'Work.ics'))
    // `calendar.connect` has to come first, as it makes the application open this page. The upload
    // then stands for the person who picks a file there.
    await fetch(await app.openedPage('/calendar?'), { method: 'POST', body: form })

    const started = await ask<{ id: string }>('notes.start', 'meeting', 'Launch')
    id = started.id
    const note = () => ask<LocalNote>('notes.get', id)
    // Stopping before both sentences have arrived could cut off one side.
    await expect.poll(async () => (await note()).transcript.length, PATIENCE).toBe(2)
    await ask('notes.stop')
    await expect.poll(async () => (await note()).status, PATIENCE).toBe('done')

    const state = await ask<AttendeeSendState>('notes.attendeeSend', id)
    // The guest is listed by the CN of the calendar line, not by the mail address.
    expect(state).toMatchObject({ status: 'scheduled', recipients: ['Tom Reed'] })
    // The mail is called off while it is still scheduled, so nothing goes out.
    expect(await ask('notes.cancelAttendeeSend', id)).toMatchObject({ status: 'cancelled' })
  })

  it('becomes a Word document', async () => {
    expect(await ask('notes.exportNote', id, 'docx')).toEqual({ ok: true, path: exported })
    // A Word document is a ZIP archive, and those begin with the letters PK.
    expect(readFileSync(exported).subarray(0, 2).toString()).toBe('PK')
  })

  it('is posted by hand, and by its folder', async () => {
    expect(await ask('notes.connect', 'slack')).toMatchObject({ ok: true })
    // The address already has a query, so the team is added with `&`. Fetching it stands for the
    // person who agrees in the browser.
    await fetch(`${await app.openedPage('/connect/slack')}&team=Acme`)
    // An empty object matches any connection, but the length of the list counts: there must be
    // three, with the connected one first.
    expect(await ask('notes.connections')).toMatchObject({
      list: { connections: [{ team: 'Acme' }, {}, {}] },
    })
    const { result } = await ask<{ result: SendNoteResult }>('notes.sendTo', id, 'slack', {
      id: 'C02',
      name: '#product',
    })
    // The words come from the write-up; in the recording the sentence runs "We decided to meet on
    // Friday."
    expect(await (await fetch(result.url!)).text()).toContain('Meet on Friday')

    // The listener has to be there before the note is moved, as the move sets off the sending.
    await app.eval('app', 'window.sent = []; ravvel.notes.onAutosent((it) => sent.push(it)); true')
    const { folder } = await ask<{ folder: NoteFolder }>('notes.createFolder', 'Sales')
    const to = { provider: 'slack', id: 'C03', name: '#sales' }
    // The folder gets its target while it is still empty, so the note is sent because it arrives
    // there.
    expect(await ask('notes.setFolderSend', folder.id, to)).toMatchObject({ ok: true })
    expect(await ask('notes.move', id, 'Sales')).toMatchObject({ ok: true })
    // Exactly one sending is expected, so a note posted twice would fail.
    await expect
      .poll(() => app.eval<Autosent[]>('app', 'sent'), PATIENCE)
      .toMatchObject([{ id, provider: 'slack', targetName: '#sales', error: null }])
  })
})
