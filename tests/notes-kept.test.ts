/*
 * Records meetings, breaks something in the middle of them, and checks that the finished note
 * still has each sentence exactly once. One run serves all the tests. A drill does the damage and
 * brings the note to where it can finish, and `MeetingRun.finished` then judges the transcript.
 * The test of the full disk goes first, with the sound files as they were made; `beginLater`
 * rewrites them for the tests after it.
 */
import { renameSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Session } from '@ravvel/contract/account'
import type { InvitationsCreated } from '@ravvel/contract/workspaces'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { AccountView } from '../src/shared/records/account'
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
    // The events gather in the page, so one that comes before the wait begins is still found.
    await run.app.eval(
      'app',
      'window.stopped = []; ravvel.notes.onAutoStopped((it) => stopped.push(it)); true',
    )
    await run.app.waitFor('app', `stopped.some((it) => it?.reason === 'interrupted')`, PATIENCE.timeout)
    const before = await run.finished(id)
    expect(await run.ask('notes.resumeAfterAutoStop', id)).toEqual({ ok: true, id })
    // Four sentences come from before the interruption and four from after it, as both sides say
    // the same again.
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(8)
    await run.ask('notes.stop')
    await expect.poll(async () => (await run.note(id))?.status, PATIENCE).toBe('done')
    const { transcript } = (await run.note(id))!
    expect(transcript).toHaveLength(8)
    // Index 4 is the first sentence after the resumption. It must not start before the end of what
    // was already recorded, so the times of the second part can't begin again at zero.
    expect(transcript[4]!.startMs).toBeGreaterThanOrEqual(before.recordedMs)
  })

  /** From now on, both sides are silent until the first file of a recording is complete. */
  async function beginLater(): Promise<void> {
    for (const name of ['mine.wav', 'theirs.wav']) {
      const file = join(run.desktop.folder, name)
      // With chunks of 4 seconds this is 4100 ms of silence, 100 ms more than the first file
      // holds.
      const delay = `adelay=${CHUNK_SECONDS * 1000 + 100}`
      // ffmpeg can't write to the file it is reading, so the result goes to `mine.wav.wav` and is
      // then renamed over the original.
      await run.desktop.run('ffmpeg', '-i', file, '-af', delay, `${file}.wav`)
      renameSync(`${file}.wav`, file)
    }
  }

  // The keys serve as names of the tests and titles of the notes. Some drills call `notes.stop`;
  // the others leave it to the application to finish the note after a restart, a sleep or a change
  // of account.
  const drills: Record<string, (id: string) => Promise<unknown>> = {
    'the service refuses, is gone, comes back, and breaks off': async () => {
      await run.service.fault({
        route: 'POST /v1/notes',
        refuse: { code: 'internal', message: 'no', status: 500 },
      })
      // The wait is 4 × 2 + 0.5 = 8.5 seconds, which falls inside the third file: that one would
      // be complete only at 12.
      await run.listen()
      await run.service.stop('SIGKILL')
      // The recording is stopped while the service is gone, so nothing can be sent until it is
      // back. Then the write-up is cut off after 300 bytes as well.
      await run.ask('notes.stop')
      await run.service.start()
      await run.service.fault({ route: 'POST /v1/notes/:id/enhance', cutAfterBytes: 300 })
    },
    'the helper is killed': async () => {
      await run.listen()
      process.kill(run.app.helperPid(), 'SIGKILL')
      // Stopping any sooner would test a recording without a helper instead of one that was taken
      // up again.
      await run.app.logged(/is recorded again/)
      await run.ask('notes.stop')
    },
    'the application is killed': async () => {
      await run.listen()
      run.app.process.kill('SIGKILL')
      // The old process has to be gone before `open` starts another one on the same data folder.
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
      // Only the event is sent; the machine stays awake. Within three seconds the recording must
      // have ended by itself.
      await run.app.inMain(`electron.powerMonitor.emit('suspend')`)
      await pause(3000)
      expect(await run.ask('notes.current')).toBeNull()
      await run.app.inMain(`electron.powerMonitor.emit('resume')`)
    },
    'somebody else signs in': async () => {
      await run.listen()
      await run.ask('account.signOut')
      await run.signIn('ben@example.com')
      // The second person must not see the note that the first one was recording on the same
      // computer.
      expect(await run.ask<NotesPage>('notes.page', {})).toMatchObject({ rows: [] })
      await run.ask('account.signOut')
      await run.signIn('ada@example.com')
    },
  }

  describe('is kept whole when', () => {
    // Runs after the test of the full disk, which belongs to the outer group and comes earlier.
    beforeAll(beginLater)
    it.each(Object.entries(drills))('%s', async (name, drill) => {
      const id = await run.start(name)
      await drill(id)
      await run.finished(id)
    })

    it('the person is removed from the team in which they record it', async () => {
      const { service } = run
      // The second person deals with the service directly, while the application stays signed in
      // as the first.
      const session = await service.ask('POST /test/sign-in', { email: 'ben@example.com' })
      const { accessToken } = (await session.json()) as Session
      const asBen = async <T>(call: string, body: object) => {
        const headers = { 'Content-Type': 'application/json', Authorization: `Bearer ${accessToken}` }
        return (await service.ask(call, body, headers)).json() as Promise<T>
      }
      const { id: team } = await asBen<{ id: string }>('POST /v1/workspaces', { name: 'Team' })
      const emails = ['ada@example.com']
      const { invitations } = await asBen<InvitationsCreated>(`POST /v1/workspaces/${team}/invitations`, {
        emails,
      })
      expect(await run.ask('ws.accept', invitations[0]!.token)).toMatchObject({ ok: true })
      const { personId, ownWorkspaceId } = await run.ask<AccountView>('account.get')

      const id = await run.start('In the team')
      // Having accepted the invitation, the person records into the team. Without this check, the
      // move tested below would prove nothing.
      expect(await run.note(id)).toMatchObject({ workspaceId: team })
      await run.listen()
      await asBen(`DELETE /v1/workspaces/${team}/members/${personId}`, { confirm: emails[0] })
      await run.ask('notes.stop')
      // The removal came in mid-recording, so the finished note belongs to the person's own
      // workspace. It keeps its id and is listed once: moved, not copied.
      expect(await run.finished(id)).toMatchObject({ workspaceId: ownWorkspaceId })
      const { rows } = await run.ask<NotesPage>('notes.page', {})
      expect(rows.filter(({ title }) => title === 'In the team')).toMatchObject([{ id }])
    })
  })
})
