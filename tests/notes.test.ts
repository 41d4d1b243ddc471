import { mkdtempSync, readFileSync, renameSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { NoteShareState } from '@ravvel/contract/notes'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { StartNoteAnswer } from '../src/shared/records/meeting'
import type { LocalNote, NotesPage } from '../src/shared/records/notes'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const missing = missingPrograms(['flite', 'ffmpeg'])
if (missing.length > 0) console.warn(`Notes are not tested: ${missing.join(', ')} not installed`)

const CHUNK_SECONDS = 4
const PATIENCE = { timeout: 60_000, interval: 300 }
const MINE = ['We decided to meet on Friday.', 'I will be ten minutes late.']
const THEIRS = ['Can you send me the numbers?', 'Thank you for your help.']
const BOUNDS = `electron.BrowserWindow.getAllWindows().find((it) => it.getTitle() === 'Ravvel').getBounds()`

describe.skipIf(missing.length > 0)('a meeting', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-notes-'))
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  const note = (id: string) => ask<LocalNote | null>('notes.get', id)

  async function open(): Promise<void> {
    const settings = app ? undefined : { serviceUrl: service.address }
    const env = {
      RAVVEL_MEETING_MIC_FILE: join(desktop.folder, 'mine.wav'),
      RAVVEL_MEETING_SYSTEM_FILE: join(desktop.folder, 'theirs.wav'),
      RAVVEL_EXPORT_PATH: join(dataDir, 'Meeting.md'),
      RAVVEL_MEETING_SEGMENT_SECONDS: String(CHUNK_SECONDS),
    }
    app = await startApp({ desktop, dataDir, fake: false, env, settings })
    await app.openApp('home')
    await app.logged(/helper .* ready/)
  }

  async function signIn(email: string): Promise<void> {
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', email)
    expect(await ask('account.emailVerify', email, devCode)).toMatchObject({ ok: true })
  }

  async function start(title: string): Promise<string> {
    const answer = await ask<StartNoteAnswer>('notes.start', 'meeting', title)
    if (!answer.ok) throw new Error(answer.message)
    return answer.id
  }

  /** Long enough that everything was said, in a file that isn't complete. */
  const listen = () => pause((CHUNK_SECONDS * 2 + 0.5) * 1000)

  /** The finished note, which has every sentence of both sides. */
  async function finished(id: string): Promise<LocalNote> {
    await expect.poll(async () => (await note(id))?.status, PATIENCE).toBe('done')
    const done = (await note(id))!
    const said = done.transcript.map(({ speaker, text }) => `${speaker}: ${text}`)
    expect(said.sort()).toEqual(
      [...THEIRS.map((it) => `Them: ${it}`), ...MINE.map((it) => `You: ${it}`)].sort(),
    )
    return done
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    const say = (voice: string, words: string[], file: string) =>
      desktop.run('flite', '-voice', voice, '-t', words.join(' '), join(desktop.folder, file))
    await say('awb', MINE, 'mine.wav')
    await say('kal16', THEIRS, 'theirs.wav')
    await open()
    await signIn('ada@example.com')
  })

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('is recorded beside the call, sent while it goes on, and written up line by line', async () => {
    await app.eval('app', 'window.told = []; ravvel.notes.onEnhanceEvent((event) => told.push(event)); true')
    const before = await app.inMain<{ width: number }>(`return ${BOUNDS}`)
    const id = await start('Launch')
    await expect.poll(() => app.inMain(`return ${BOUNDS}`), PATIENCE).toMatchObject({ width: 400 })
    await expect.poll(async () => (await note(id))?.transcript.length, PATIENCE).toBe(4)
    expect(await ask('notes.stop')).toEqual({ ok: true, id })
    await finished(id)

    const lines = await app.eval<number[]>('app', 'told.map(({ lines }) => lines.length)')
    expect(new Set(lines).size).toBeGreaterThan(3)
    const page = await ask<NotesPage>('notes.page', {})
    expect(page).toMatchObject({
      rows: [{ id, title: 'Launch', status: 'done', length: 'under a minute' }],
      counts: { all: 1, meetings: 1 },
    })
    await expect.poll(() => app.inMain(`return ${BOUNDS}`), PATIENCE).toEqual(before)
  })

  it('is followed on the screen from its first second until the others have its notes', async () => {
    const press = (test: string) =>
      app.waitFor(
        'app',
        `(() => {
          const it = document.querySelector('[data-test="${test}"]:not(:disabled)')
          it?.click()
          return Boolean(it)
        })()`,
        PATIENCE.timeout,
      )
    const shows = (test: string, text = '') =>
      app.waitFor(
        'app',
        `[...document.querySelectorAll('[data-test="${test}"]')].some((it) => (it.value || it.textContent).includes(${JSON.stringify(text)}))`,
        PATIENCE.timeout,
      )
    await app.openApp('notes')
    await press('notes-record')
    await shows('note-clock', '0:02')
    await app.waitFor(
      'app',
      `[...document.querySelectorAll('.live-levels span')].some((it) => it.offsetHeight > 4)`,
    )
    await press('toggle-transcript')
    await shows('turn-Them', 'numbers')
    await press('note-more')
    await press('note-pause')
    await shows('note-paused')
    await press('note-resume')
    await expect
      .poll(async () => (await note((await ask('notes.current'))!))?.transcript.length, PATIENCE)
      .toBe(4)
    const id = (await ask<string | null>('notes.current'))!
    await press('note-stop')
    await shows('enhanced-line')
    await finished(id)

    await press('action-tick')
    await expect.poll(async () => (await note(id))!.ticked, PATIENCE).toEqual([0])
    await press('view-enhanced')
    await press('template-option-standup')
    await expect.poll(async () => (await note(id))!.template, PATIENCE).toBe('standup')
    await press('post-transcript-toggle')
    await app.waitFor('app', `Boolean(document.querySelector('button.speaker-name'))`)
    await app.eval('app', `document.querySelector('button.speaker-name').click()`)
    await app.waitFor('app', `document.activeElement.dataset.test === 'speaker-input'`)
    await app.type('Ben')
    await press('speaker-save')
    await shows('speaker-name', 'Ben')

    await press('share-quick-link')
    await shows('note-message', 'Public link copied')
    const { shareUrl } = (await note(id))!
    expect((await fetch(shareUrl!)).status).toBe(200)
    await press('share-trigger')
    await press('share-reset-link')
    await shows('note-message', 'Share link reset')
    expect((await fetch(shareUrl!)).ok).toBe(false)
    await press('note-more')
    await press('menu-send')
    await press('menu-export')
    await shows('note-message', 'Exported as a Markdown file.')
    expect(readFileSync(join(dataDir, 'Meeting.md'), 'utf8')).toContain('numbers')
    await press('write-followup-email')
    await app.waitFor('app', `document.querySelector('[data-test="followup-body"]')?.value.length > 20`)
  })

  it('is asked about, shared, named, filed and deleted', async () => {
    const id = await start('Budget')
    await expect.poll(async () => (await note(id))?.transcript.length, PATIENCE).toBe(4)
    await ask('notes.stop')
    await finished(id)

    expect(await ask('notes.ask', id, 'When do we meet?')).toMatchObject({
      ok: true,
      answer: { sources: [{ quote: MINE[0] }] },
    })
    expect(await ask('notes.askAll', 'When do we meet?')).toMatchObject({ ok: true })
    expect(await ask('notes.followUpEmail', id)).toMatchObject({
      ok: true,
      draft: { body: expect.any(String) },
    })

    const shared = await ask<{ share: NoteShareState }>('notes.updateShare', id, { visibility: 'public' })
    expect((await fetch(shared.share.url)).status).toBe(200)
    expect(await ask('notes.updateShare', id, { visibility: 'private' })).toMatchObject({ ok: true })
    expect((await fetch(shared.share.url)).ok).toBe(false)

    const { speakers } = (await note(id))!
    expect(await ask('notes.nameVoice', id, speakers![0]!.id, 'Ben')).toEqual({ ok: true })
    expect((await note(id))!.transcript.map(({ label }) => label)).toContain('Ben')
    expect(await ask('notes.move', id, 'Money')).toEqual({ ok: true })
    expect(await ask('notes.page', { query: 'budget' })).toMatchObject({ rows: [{ id, folder: 'Money' }] })

    expect(await ask('notes.remove', id)).toEqual({ ok: true })
    expect(await note(id)).toBeNull()
  })

  it('isn’t needed for a note: one is typed, spoken, and there after a restart', async () => {
    const press = (test: string) =>
      app.waitFor(
        'app',
        `(() => {
        const button = document.querySelector('[data-test="${test}"]:not(:disabled)')
        button?.click()
        return !!button
      })()`,
      )
    const shown = () => app.eval<string>('app', `document.querySelector('.ProseMirror')?.innerText ?? ''`)
    await app.openApp('notes')
    await press('notes-quick')
    await app.waitFor('app', `!!document.querySelector('.ProseMirror:focus')`)
    await app.type('Milk')
    const speak = async (file: string) => {
      await app.command('sourceFile', { path: join(desktop.folder, file), pace: 4 })
      await press('quick-speak')
      await expect.poll(async () => (await app.state()).bar.phase, PATIENCE).toBe('listening')
      await pause(2000)
      await press('quick-speak')
    }
    await speak('mine.wav')
    await expect.poll(shown, PATIENCE).toMatch(/^Milk\s+We decided to meet on Friday\./)

    await service.stop('SIGKILL')
    await speak('theirs.wav')
    await app.waitFor('app', `document.body.innerText.includes('Couldn’t reach Ravvel')`)
    await app.eval('app', `document.querySelector('.ProseMirror').focus()`)
    await app.key('Home', ['control'])
    await app.type('Oat ')
    await app.quit()
    await service.start()
    await open()
    await app.openApp('notes')
    await press('note-row')
    await expect
      .poll(shown, PATIENCE)
      .toMatch(/^Oat Milk\s+We decided to meet on Friday\..*\s+Can you send me the numbers\?/)
    expect((await ask<NotesPage>('notes.page', {})).rows[0]!.title).toBe('Oat Milk')
  })

  it('goes on in the same note after the disk was full', async () => {
    const id = await start('Long')
    // Whatever is written there finds no space.
    symlinkSync('/dev/full', join(dataDir, 'meetings', id, 'm2.wav'))
    await app.eval('app', 'window.stopped = []; ravvel.notes.onAutoStopped((it) => stopped.push(it)); true')
    await app.waitFor('app', `stopped.some((it) => it?.reason === 'interrupted')`, PATIENCE.timeout)
    const before = await finished(id)
    expect(await ask('notes.resumeAfterAutoStop', id)).toEqual({ ok: true, id })
    await expect.poll(async () => (await note(id))?.transcript.length, PATIENCE).toBe(8)
    await ask('notes.stop')
    await expect.poll(async () => (await note(id))?.status, PATIENCE).toBe('done')
    const { transcript } = (await note(id))!
    expect(transcript).toHaveLength(8)
    expect(transcript[4]!.startMs).toBeGreaterThanOrEqual(before.recordedMs)
  })

  /** From now on, both sides are silent until the first file of a recording is complete. */
  async function beginLater(): Promise<void> {
    for (const name of ['mine.wav', 'theirs.wav']) {
      const file = join(desktop.folder, name)
      const delay = `adelay=${CHUNK_SECONDS * 1000 + 100}`
      await desktop.run('ffmpeg', '-i', file, '-af', delay, `${file}.wav`)
      renameSync(`${file}.wav`, file)
    }
  }

  const drills: Record<string, (id: string) => Promise<unknown>> = {
    'the service refuses, is gone, comes back, and breaks off': async () => {
      await service.fault({
        route: 'POST /v1/notes',
        refuse: { code: 'internal', message: 'no', status: 500 },
      })
      await listen()
      await service.stop('SIGKILL')
      await ask('notes.stop')
      await service.start()
      await service.fault({ route: 'POST /v1/notes/:id/enhance', cutAfterBytes: 300 })
    },
    'the helper is killed': async () => {
      await listen()
      process.kill(app.helperPid(), 'SIGKILL')
      await app.logged(/is recorded again/)
      await ask('notes.stop')
    },
    'the application is killed': async () => {
      await listen()
      app.process.kill('SIGKILL')
      await app.exited()
      await open()
    },
    'the person quits': async () => {
      await listen()
      await app.quit()
      await open()
    },
    'the computer sleeps': async () => {
      await listen()
      await app.inMain(`electron.powerMonitor.emit('suspend')`)
      await pause(3000)
      expect(await ask('notes.current')).toBeNull()
      await app.inMain(`electron.powerMonitor.emit('resume')`)
    },
    'somebody else signs in': async () => {
      await listen()
      await ask('account.signOut')
      await signIn('ben@example.com')
      expect(await ask<NotesPage>('notes.page', {})).toMatchObject({ rows: [] })
      await ask('account.signOut')
      await signIn('ada@example.com')
    },
  }

  describe('is kept whole when', () => {
    beforeAll(beginLater)
    it.each(Object.entries(drills))('%s', async (name, drill) => {
      const id = await start(name)
      await drill(id)
      await finished(id)
    })
  })
})
