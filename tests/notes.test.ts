/*
 * Follows a meeting through its whole life: recorded, written up, edited, shared, filed and
 * deleted, with the application quitting or the service gone at awkward moments. One `MeetingRun`
 * is shared by the tests, and each makes its own note. Some tests call the page's `ravvel` object
 * directly; others press what is on the screen, found by its `data-test` name, and type into
 * whatever has the focus. That is why they wait for the focus before they type.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { NoteShareState } from '@ravvel/contract/notes'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import type { AccountView } from '../src/shared/records/account'
import type { NotesPage } from '../src/shared/records/notes'
import { MeetingRun, MINE, missing, PATIENCE } from './meeting-run'

/**
 * Source text for the main process, evaluated afresh each time it is used. It throws if the window
 * isn't there.
 */
const BOUNDS = `electron.BrowserWindow.getAllWindows().find((it) => it.getTitle() === 'Ravvel').getBounds()`

describe.skipIf(missing.length > 0)('a meeting', () => {
  let run: MeetingRun
  beforeAll(async () => {
    run = await MeetingRun.begin()
  })
  afterAll(() => run?.end())

  it('is recorded beside the call, sent while it goes on, and written up line by line', async () => {
    // Set before the recording starts, so that no step of the write-up is missed.
    await run.app.eval(
      'app',
      'window.told = []; ravvel.notes.onEnhanceEvent((event) => told.push(event)); true',
    )
    // Recording narrows the window to 400; these bounds are kept to check at the end that it gets
    // back its exact place and size.
    const before = await run.app.inMain<{ width: number }>(`return ${BOUNDS}`)
    const id = await run.start('Launch')
    await expect.poll(() => run.app.inMain(`return ${BOUNDS}`), PATIENCE).toMatchObject({ width: 400 })
    // Two sentences from each side must be there before `notes.stop` is called, so they were sent
    // during the recording.
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(4)
    expect(await run.ask('notes.stop')).toEqual({ ok: true, id })
    await run.finished(id)

    const lines = await run.app.eval<number[]>('app', 'told.map(({ lines }) => lines.length)')
    // At least four different lengths must have been seen. A write-up that came in one piece would
    // give a single one.
    expect(new Set(lines).size).toBeGreaterThan(3)
    const page = await run.ask<NotesPage>('notes.page', {})
    expect(page).toMatchObject({
      rows: [{ id, title: 'Launch', status: 'done', length: 'under a minute' }],
      counts: { all: 1, meetings: 1 },
    })
    await expect.poll(() => run.app.inMain(`return ${BOUNDS}`), PATIENCE).toEqual(before)
  })

  it('is followed on the screen from its first second until the others have its notes', async () => {
    // Tries again until the element exists and is enabled. The try that clicks is also the one
    // that answers true, so there is one click. Focus is set by hand, because `click()` from a
    // script doesn't move it.
    const press = (test: string) =>
      run.app.waitFor(
        'app',
        `(() => {
          const it = document.querySelector('[data-test="${test}"]:not(:disabled)')
          it?.focus()
          it?.click()
          return Boolean(it)
        })()`,
        PATIENCE.timeout,
      )
    // A field's typed text isn't part of its `textContent`, so `value` is looked at first. One
    // matching element among several is enough.
    const shows = (test: string, text = '') =>
      run.app.waitFor(
        'app',
        `[...document.querySelectorAll('[data-test="${test}"]')].some((it) => (it.value || it.textContent).includes(${JSON.stringify(text)}))`,
        PATIENCE.timeout,
      )
    await run.app.openApp('notes')
    await press('notes-record')
    // The clock shows this for only about a second, so nothing slow may come between the press and
    // this wait.
    await shows('note-clock', '0:02')
    await run.app.waitFor(
      'app',
      `[...document.querySelectorAll('.live-levels span')].some((it) => it.offsetHeight > 4)`,
    )
    await press('toggle-transcript')
    await shows('turn-Them', 'numbers')
    await press('note-more')
    await press('note-pause')
    await shows('note-paused')
    // Whoever comes back must find it paused, as nothing more is heard of it.
    await run.app.openApp('settings')
    // Waits until the notes have really left the page; otherwise the old page could pass for the
    // reopened one.
    await run.app.waitFor('app', `!document.querySelector('[data-test="note-dock"]')`)
    await run.app.openApp('notes', { id: (await run.ask<string>('notes.current'))! })
    await press('note-resume')
    // The four sentences must be complete although the recording was paused in between.
    await expect
      .poll(async () => (await run.note((await run.ask('notes.current'))!))?.transcript.length, PATIENCE)
      .toBe(4)
    // Read before the stop, as `notes.current` names the note that is being recorded.
    const id = (await run.ask<string | null>('notes.current'))!
    await press('note-stop')
    await shows('enhanced-line')
    await run.finished(id)

    await press('action-tick')
    // Ticks are kept as positions, so ticking the first action gives [0].
    await expect.poll(async () => (await run.note(id))!.ticked, PATIENCE).toEqual([0])
    await press('view-enhanced')
    await press('template-option-standup')
    await expect.poll(async () => (await run.note(id))!.template, PATIENCE).toBe('standup')
    await press('post-transcript-toggle')
    await run.app.waitFor('app', `Boolean(document.querySelector('button.speaker-name'))`)
    await run.app.eval('app', `document.querySelector('button.speaker-name').click()`)
    // The click turns the name into a field. Typing goes to whatever has the focus, so the name
    // would be lost if it began sooner.
    await run.app.waitFor('app', `document.activeElement.dataset.test === 'speaker-input'`)
    await run.app.type('Ben')
    await press('speaker-save')
    await shows('speaker-name', 'Ben')

    await press('share-quick-link')
    await shows('note-message', 'Public link copied')
    // This is the link from before the reset. It is tried again below, where it must no longer
    // work.
    const { shareUrl } = (await run.note(id))!
    expect((await fetch(shareUrl!)).status).toBe(200)
    await press('share-trigger')
    await press('share-reset-link')
    await shows('note-message', 'Share link reset')
    expect((await fetch(shareUrl!)).ok).toBe(false)
    await press('note-more')
    await press('menu-send')
    await press('menu-export')
    await shows('note-message', 'Exported as a Markdown file.')
    // The file lies where `RAVVEL_EXPORT_PATH` of the run points. "numbers" is a word of the other
    // side, so the export carries more than the person's own words.
    expect(readFileSync(join(run.dataDir, 'Meeting.md'), 'utf8')).toContain('numbers')
    await press('write-followup-email')
    await run.app.waitFor('app', `document.querySelector('[data-test="followup-body"]')?.value.length > 20`)
  })

  it('keeps what is typed in it as its recording ends by itself, and as the person quits', async () => {
    const id = await run.start('')
    await run.app.openApp('notes', { id })
    // The cursor must be in the note without a click, as typing follows at once.
    await run.app.waitFor('app', `!!document.querySelector('.note-typed :focus')`)
    await run.app.type('Ask Ben')
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(4)
    // The focus isn't set again between the three pieces of text. They end up as one line only if
    // the field keeps its cursor and its content while the recording stops and the write-up
    // arrives.
    await run.ask('notes.stop')
    await run.app.type(' for the numbers')
    await run.finished(id)
    await run.app.type(' again')
    // Selecting the whole title makes the typing replace it instead of adding to it.
    await run.app.eval('app', `document.querySelector('[data-test="note-title"]').select()`)
    await run.app.type('Contract with the printer')
    // Quitting right after the last key leaves no time for a delayed save, so the quit itself has
    // to keep the text.
    await run.app.quit()
    await run.open()
    expect(await run.note(id)).toMatchObject({
      typed: 'Ask Ben for the numbers again',
      title: 'Contract with the printer',
    })
    await run.app.openApp('notes', { id })
    await run.app.waitFor('app', `!!document.querySelector('[data-test="add-thoughts-input"]')`)
    await run.app.eval('app', `document.querySelector('[data-test="add-thoughts-input"]').focus()`)
    await run.app.type('And the paper')
    // The listener comes before `close()`, so the event can't be missed. The application runs on
    // without this window, and what was just typed must have been kept on the way out.
    await run.app.inMain(`return new Promise((resolve) => {
      const window = electron.BrowserWindow.getAllWindows().find((it) => it.getTitle() === 'Ravvel')
      window.once('closed', resolve)
      window.close()
    })`)
    await run.app.openApp('notes', { id })
    // What is typed in the field for further thoughts is added to the note's text as a line of its
    // own.
    expect((await run.note(id))!.typed).toBe('Ask Ben for the numbers again\nAnd the paper')

    // Used before and after a restart: it opens the drawer and returns once the question field has
    // the focus.
    const ask = async () => {
      await run.app.openApp('notes', { id })
      await run.app.waitFor('app', `!!document.querySelector('[data-test="ask-drawer-toggle"]')`)
      await run.app.eval('app', `document.querySelector('[data-test="ask-drawer-toggle"]').click()`)
      return run.app.waitFor('app', `document.activeElement.dataset.test === 'ask-input'`)
    }
    await ask()
    await run.app.type('How many')
    await run.app.quit()
    await run.open()
    await ask()
    // The question was never sent, yet its draft must be there after the restart.
    expect(await run.app.eval('app', 'document.activeElement.value')).toBe('How many')
    await run.app.waitFor('app', `!!document.querySelector('[data-test="add-thoughts-input"]')`)
    await run.app.eval('app', `document.querySelector('[data-test="add-thoughts-input"]').focus()`)
    await run.app.type('And the ink')
    await run.app.quit()
    await run.open()
    // The lines must stand at the very end in the order in which they were typed, each once, after
    // a closed window and a quit.
    expect((await run.note(id))!.typed).toMatch(/\nAnd the paper\nAnd the ink$/)
  })

  it('is asked about, shared, named, filed and deleted', async () => {
    const id = await run.start('Budget')
    await expect.poll(async () => (await run.note(id))?.transcript.length, PATIENCE).toBe(4)
    await run.ask('notes.stop')
    await run.finished(id)

    // The source must quote the spoken sentence word for word, not the write-up.
    expect(await run.ask('notes.ask', id, 'When do we meet?')).toMatchObject({
      ok: true,
      answer: { sources: [{ quote: MINE[0] }] },
    })
    expect(await run.ask('notes.askAll', 'When do we meet?')).toMatchObject({ ok: true })
    expect(await run.ask('notes.followUpEmail', id)).toMatchObject({
      ok: true,
      draft: { body: expect.any(String) },
    })

    // The same address is fetched twice: it answers 200 while the note is public and fails once it
    // is private.
    const shared = await run.ask<{ share: NoteShareState }>('notes.updateShare', id, { visibility: 'public' })
    expect((await fetch(shared.share.url)).status).toBe(200)
    expect(await run.ask('notes.updateShare', id, { visibility: 'private' })).toMatchObject({ ok: true })
    expect((await fetch(shared.share.url)).ok).toBe(false)

    const { speakers } = (await run.note(id))!
    expect(await run.ask('notes.nameVoice', id, speakers![0]!.id, 'Ben')).toEqual({ ok: true })
    // Naming one speaker must change the labels in the transcript, not just the list of speakers.
    expect((await run.note(id))!.transcript.map(({ label }) => label)).toContain('Ben')
    expect(await run.ask('notes.move', id, 'Money')).toEqual({ ok: true })
    // The search in small letters has to find the title "Budget".
    expect(await run.ask('notes.page', { query: 'budget' })).toMatchObject({
      rows: [{ id, folder: 'Money' }],
    })

    // Whoever deletes it and leaves has deleted it: sync tells a service that never answers.
    await run.service.fault({ route: 'DELETE /v1/notes/:id', silent: true })
    // `void` leaves both calls without waiting, so the sign-out begins while the deletion is still
    // unanswered.
    await run.app.eval('app', `void ravvel.notes.remove('${id}'); void ravvel.account.signOut(); true`)
    const status = async () => (await run.ask<AccountView>('account.get')).status
    await expect.poll(status, PATIENCE).not.toBe('signedIn')
    await run.signIn('ada@example.com')
    // The note must stay away after signing in again, even if the service hasn't yet carried out
    // the deletion.
    expect(await run.note(id)).toBeNull()
    // Looks straight into the service's database, opened anew for each try. `get` gives undefined
    // once the row is gone.
    const kept = () => {
      const db = new Database(run.service.dataFile)
      const note = db.get('SELECT 1 FROM meeting WHERE id = ?', id)
      db.close()
      return note
    }
    await expect.poll(kept, PATIENCE).toBeUndefined()
    // Asked once more after the service has deleted it, so that a sync in between can't have
    // brought it back.
    expect(await run.note(id)).toBeNull()
  })

  it('isn’t needed for a note: one is typed, spoken, and there after a restart', async () => {
    // Clicks without moving the focus, so the cursor stays where it was.
    const press = (test: string) =>
      run.app.waitFor(
        'app',
        `(() => {
        const button = document.querySelector('[data-test="${test}"]:not(:disabled)')
        button?.click()
        return !!button
      })()`,
      )
    const shown = () => run.app.eval<string>('app', `document.querySelector('.ProseMirror')?.innerText ?? ''`)
    /** Windows asks each window whether the person's session may end; answers which of them hold it up. */
    const endSession = () =>
      run.app.inMain(`return electron.BrowserWindow.getAllWindows().map((window) => {
        let isHeldUp = false
        window.emit('query-session-end', { preventDefault: () => { isHeldUp = true } })
        return isHeldUp
      })`)
    await run.app.openApp('notes')
    await press('notes-quick')
    await run.app.waitFor('app', `!!document.querySelector('.ProseMirror:focus')`)
    await run.app.type('Milk')
    const speak = async (file: string) => {
      // The source is chosen before the button is pressed. The two seconds count only from when
      // the application is listening; a second press then ends the speech.
      await run.app.command('sourceFile', { path: join(run.desktop.folder, file), pace: 4 })
      await press('quick-speak')
      await expect.poll(async () => (await run.app.state()).bar.phase, PATIENCE).toBe('listening')
      await pause(2000)
      await press('quick-speak')
    }
    await speak('mine.wav')
    // The spoken words must follow what was typed. `\s+` allows either a space or a new line
    // between them.
    await expect.poll(shown, PATIENCE).toMatch(/^Milk\s+We decided to meet on Friday\./)

    // The service is gone before the second speech, so its words can't arrive until after the
    // restart.
    await run.service.stop('SIGKILL')
    await speak('theirs.wav')
    await run.app.waitFor('app', `document.body.innerText.includes('Couldn’t reach Ravvel')`)
    await run.app.eval('app', `document.querySelector('.ProseMirror').focus()`)
    // Moves the cursor to the very start, so the note is edited in front of "Milk" while the
    // spoken words are still owed.
    await run.app.key('Home', ['control'])
    await run.app.type('Oat ')
    // Both windows must hold up the end of the session, which gives the application time to save.
    // The question is put again until they do.
    await expect.poll(endSession, PATIENCE).toEqual([true, true])
    // Nothing here asks the application to quit: the end of the session alone must lead to an
    // orderly exit.
    expect(await run.app.exited()).toBe(0)
    await run.service.start()
    await run.open()
    await run.app.openApp('notes')
    await press('note-row')
    // The edit, the first speech and the one spoken without a service must all be there, in this
    // order.
    await expect
      .poll(shown, PATIENCE)
      .toMatch(/^Oat Milk\s+We decided to meet on Friday\..*\s+Can you send me the numbers\?/)
    // The title follows the edited first line: "Milk" has become "Oat Milk".
    expect((await run.ask<NotesPage>('notes.page', {})).rows[0]!.title).toBe('Oat Milk')
  })
})
