import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { StartNoteAnswer } from '../src/shared/records/meeting'
import type { LocalNote, NotesPage } from '../src/shared/records/notes'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const missing = missingPrograms(['flite', 'ffmpeg', 'pocketsphinx_continuous'])
if (missing.length > 0) console.warn(`Notes are not tested: ${missing.join(', ')} not installed`)

const SECONDS = 1000
const PATIENCE = { timeout: 60 * SECONDS, interval: 300 }

describe.skipIf(missing.length > 0)('a meeting', { timeout: 120 * SECONDS }, () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-notes-'))
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  const note = (id: string) => ask<LocalNote>('notes.get', id)
  const statusIs = (id: string, status: string) =>
    expect.poll(async () => (await note(id))?.status, PATIENCE).toBe(status)

  async function open(env = {}): Promise<void> {
    const settings = app ? undefined : { serviceUrl: service.address }
    const speech = {
      RAVVEL_MEETING_MIC_FILE: join(desktop.folder, 'mine.wav'),
      RAVVEL_MEETING_SYSTEM_FILE: join(desktop.folder, 'theirs.wav'),
      RAVVEL_MEETING_SEGMENT_SECONDS: '4',
    }
    app = await startApp({ desktop, dataDir, fake: false, env: { ...speech, ...env }, settings })
    await app.openApp('home')
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    const say = (voice: string, words: string, file: string) =>
      desktop.run('flite', '-voice', voice, '-t', words, join(desktop.folder, file))
    await say('slt', 'We decided to meet on Friday. I will send the report.', 'mine.wav')
    await say('rms', 'Can you send me the numbers? Thank you for your help.', 'theirs.wav')
    await open()
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  }, 60_000)

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('is recorded, sent while it goes on, and written up line by line', async () => {
    await app.eval('app', 'window.told = []; ravvel.notes.onEnhanceEvent((event) => told.push(event)); true')
    const started = await ask<StartNoteAnswer>('notes.start', 'meeting', 'Launch')
    expect(started).toMatchObject({ ok: true })
    const { id } = started as { id: string }
    await expect
      .poll(async () => (await note(id)).transcript.map(({ text }) => text).join(' '), PATIENCE)
      .toMatch(/decided.*report/)
    expect(await ask('notes.stop')).toEqual({ ok: true, id })
    await statusIs(id, 'done')
    const told = await app.eval<Array<{ lines: object[] }>>('app', 'told')
    expect(told.map(({ lines }) => lines.length).filter(Boolean).length).toBeGreaterThan(1)
    const page = await ask<NotesPage>('notes.page', {})
    expect(page).toMatchObject({ signedIn: true, rows: [{ id, title: 'Launch', status: 'done' }] })
  })
})
