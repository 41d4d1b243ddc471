import { renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { NotesPage } from '../src/shared/records/notes'
import { CHUNK_SECONDS, MeetingRun, missing, PATIENCE } from './meeting-run'

describe.skipIf(missing.length > 0)('a recorded meeting', () => {
  let run: MeetingRun
  beforeAll(async () => {
    run = await MeetingRun.begin()
  })
  afterAll(() => run?.end())

  it('goes on in the same note after the disk was full', async () => {
    const id = await run.start('Long')
    // Whatever is written there finds no space.
    symlinkSync('/dev/full', join(run.dataDir, 'meetings', id, 'm2.wav'))
    await run.app.eval(
      'app',
      'window.stopped = []; ravvel.notes.onAutoStopped((it) => stopped.push(it)); true',
    )
    await run.app.waitFor('app', `stopped.some((it) => it?.reason === 'interrupted')`, PATIENCE.timeout)
    const before = await run.finished(id)
    expect(await run.ask('notes.resumeAfterAutoStop', id)).toEqual({ ok: true, id })
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(8)
    await run.ask('notes.stop')
    await expect.poll(async () => (await run.note(id))?.status, PATIENCE).toBe('done')
    const { transcript } = (await run.note(id))!
    expect(transcript).toHaveLength(8)
    expect(transcript[4]!.startMs).toBeGreaterThanOrEqual(before.recordedMs)
  })

  /** From now on, both sides are silent until the first file of a recording is complete. */
  async function beginLater(): Promise<void> {
    for (const name of ['mine.wav', 'theirs.wav']) {
      const file = join(run.desktop.folder, name)
      const delay = `adelay=${CHUNK_SECONDS * 1000 + 100}`
      await run.desktop.run('ffmpeg', '-i', file, '-af', delay, `${file}.wav`)
      renameSync(`${file}.wav`, file)
    }
  }

  const drills: Record<string, (id: string) => Promise<unknown>> = {
    'the service refuses, is gone, comes back, and breaks off': async () => {
      await run.service.fault({
        route: 'POST /v1/notes',
        refuse: { code: 'internal', message: 'no', status: 500 },
      })
      await run.listen()
      await run.service.stop('SIGKILL')
      await run.ask('notes.stop')
      await run.service.start()
      await run.service.fault({ route: 'POST /v1/notes/:id/enhance', cutAfterBytes: 300 })
    },
    'the helper is killed': async () => {
      await run.listen()
      process.kill(run.app.helperPid(), 'SIGKILL')
      await run.app.logged(/is recorded again/)
      await run.ask('notes.stop')
    },
    'the application is killed': async () => {
      await run.listen()
      run.app.process.kill('SIGKILL')
      await run.app.exited()
      await run.open()
    },
    'the person quits': async () => {
      await run.listen()
      await run.app.quit()
      await run.open()
    },
    'the computer sleeps': async () => {
      await run.listen()
      await run.app.inMain(`electron.powerMonitor.emit('suspend')`)
      await pause(3000)
      expect(await run.ask('notes.current')).toBeNull()
      await run.app.inMain(`electron.powerMonitor.emit('resume')`)
    },
    'somebody else signs in': async () => {
      await run.listen()
      await run.ask('account.signOut')
      await run.signIn('ben@example.com')
      expect(await run.ask<NotesPage>('notes.page', {})).toMatchObject({ rows: [] })
      await run.ask('account.signOut')
      await run.signIn('ada@example.com')
    },
  }

  describe('is kept whole when', () => {
    beforeAll(beginLater)
    it.each(Object.entries(drills))('%s', async (name, drill) => {
      const id = await run.start(name)
      await drill(id)
      await run.finished(id)
    })
  })
})
