/*
 * Plays one story with two people, each at an application of their own, both signed in to the same
 * test service. The tests build on each other and must run in this order: the workspace made in
 * the first is used to the end, the shared meeting is opened again by the test after it, and
 * ownership passes from ada to ben before the last one. Person finds things by their test ids and
 * waits for them, so a step begins once the one before has shown its result. Where the window is
 * not enough, the tests call the page's ravvel object or the service directly.
 */
import { randomUUID } from 'node:crypto'
import { SYNC_PATHS } from '@ravvel/contract/sync'
import { Clock } from '@ravvel/database/clock'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TestService } from '../companions/service/accounts/testing'
import type { AccountView } from '../src/shared/records/account'
import { type RunningApp, startApp } from './control'

/** Somebody at their own computer, who only sees and presses what the window shows. */
class Person {
  private constructor(
    readonly email: string,
    readonly app: RunningApp,
  ) {}

  /**
   * The constructor is private, so a Person comes with an application that is already started and
   * open at home.
   */
  static async at(service: TestService, email: string): Promise<Person> {
    const app = await startApp({ fake: false, settings: { serviceUrl: service.address } })
    await app.openApp('home')
    return new Person(email, app)
  }

  /** Presses what carries this test id; waits until it is there and can be pressed. */
  press = (test: string) =>
    this.app.waitFor(
      'app',
      `(() => {
        const found = [...document.querySelectorAll('[data-test=${JSON.stringify(test)}]:not(:disabled)')].at(-1)
        found?.click()
        return !!found
      })()`,
    )

  /**
   * One match among several elements is enough, and the text may be just a part of what the
   * element holds. A test that cares about additions has to compare the whole text itself.
   */
  sees = (test: string, text: string) =>
    this.app.waitFor(
      'app',
      `[...document.querySelectorAll('[data-test=${JSON.stringify(test)}]')]
        .some((it) => it.textContent.includes(${JSON.stringify(text)}))`,
    )
  /**
   * Also passes at once when the thing has not appeared yet. Wait first for something that shows
   * the screen is there.
   */
  seesNo = (test: string) =>
    this.app.waitFor('app', `!document.querySelector('[data-test=${JSON.stringify(test)}]')`)

  /**
   * Types into whatever has the focus, so the screen opened before must have put it in the right
   * field.
   */
  async write(text: string): Promise<void> {
    await this.app.type(text)
    await this.app.key('Enter')
  }

  async signIn(): Promise<void> {
    await this.press('email-way')
    await this.app.type(this.email)
    await this.press('send-code')
    await this.sees('verify', 'Continue')
    // The window does not give the code away. Calling the start once more from the page returns an
    // answer that carries it.
    const { devCode } = await this.app.eval<{ devCode: string }>(
      'app',
      `ravvel.account.emailStart('${this.email}')`,
    )
    await this.app.type(devCode)
    // Nothing is pressed after the code: typing it is enough to get in, and the workspace label
    // shows that it worked.
    await this.sees('ws', 'workspace')
  }

  /** As from another application, which is when the window looks for news. */
  comeBack = () => this.app.inMain("electron.BrowserWindow.getAllWindows().forEach((it) => it.emit('focus'))")

  async menu(item: string): Promise<void> {
    await this.press('ws')
    await this.press(item)
  }

  async setting(row: string): Promise<void> {
    await this.menu('ws-settings')
    await this.press(`ws-row-${row}`)
  }
}

let service: TestService
let ada: Person
let ben: Person

// The service comes first because the applications are started with its address. The sign-ins
// touch separate applications and can run side by side.
beforeAll(async () => {
  service = await TestService.start()
  ada = await Person.at(service, 'ada@example.com')
  ben = await Person.at(service, 'ben@example.com')
  await Promise.all([ada.signIn(), ben.signIn()])
})
afterAll(async () => {
  await Promise.all([ada?.app.quit(), ben?.app.quit()])
  await service?.close()
})

it('one makes a workspace and invites the other, who joins by the link', async () => {
  await ada.menu('ws-new')
  await ada.write('North Studio')
  await ada.sees('ws-invite-dialog', 'Invite people to North Studio')
  await ada.app.type(ben.email)
  // The scrim would take the press, and the dialog would go with what was typed.
  const atTheCorner = `document.elementFromPoint(innerWidth - 20, 20).closest('button')?.dataset.control`
  expect(await ada.app.eval('app', atTheCorner)).toBe('close')
  await ada.press('ws-send')
  await ada.sees('ws-sent', ben.email)
  await ada.app.key('Enter')
  await ada.sees('ws', 'North Studio')

  await ada.setting('members')
  await ada.press(`ws-more-${ben.email}`)
  await ada.press('ws-copylink')
  await ada.sees('ws-note', 'Invite link copied.')
  // The note seen just before tells that the copying is done, so the clipboard now holds the new
  // link.
  const link = await ada.app.inMain<string>('return electron.clipboard.readText()')

  // Only the last part of the link is carried over: one that ends in /abc opens the join address
  // ending in abc.
  await ben.app.command('openUrl', { url: `ravvel://join/${link.split('/').at(-1)}` })
  await ben.sees('ws-join-card', 'You are invited to North Studio')
  await ben.press('ws-join-go')
  await ben.sees('ws', 'North Studio')
})

it('a note that one shares is read by the other, who can’t change it', async () => {
  const id = await ada.app.eval<string>(
    'app',
    `ravvel.notes.createQuickNote({ typed: 'Paper samples on Friday' })
      .then(({ id }) => ravvel.notes.share(id, true).then(() => id))`,
  )
  await ben.app.openApp('notes')
  await ben.app.waitFor('app', `!!document.querySelector('[data-test="note-row"]')`)
  await ben.press('note-row')
  await ben.sees('quick-note', 'Paper samples on Friday')
  // Focuses the editor and then reports whether it exists, so the typing below lands in it if it
  // takes any.
  await ben.app.waitFor(
    'app',
    `(document.querySelector('.ProseMirror')?.focus(), !!document.querySelector('.ProseMirror'))`,
  )
  await ben.app.type('Nobody wants this.')
  // This would still pass if the typed words had been added to the note. The exact comparison
  // below rules that out.
  await ben.sees('quick-note', 'Paper samples on Friday')
  await ben.seesNo('quick-speak')
  // Goes past the window, where a missing button would be the only hurdle. The refusal comes as an
  // answer with ok: false, not as an exception.
  expect(await ben.app.eval('app', `ravvel.notes.type('${id}', 'x')`)).toMatchObject({ ok: false })
  const typed = await ben.app.eval('app', `ravvel.notes.get('${id}').then((note) => note.typed)`)
  expect(typed).toBe('Paper samples on Friday')

  // Taking the note back must also clear it from the screen where ben has it open, not just from
  // his list.
  await ada.app.eval('app', `ravvel.notes.share('${id}', false)`)
  await ben.seesNo('quick-note')
  await ben.seesNo('note-row')
  await ben.app.openApp('home')
})

const MEETING = randomUUID()

it('in a shared meeting, "You" is whoever recorded it', async () => {
  // A second client signed in as ada, which sends a finished meeting without any recording.
  const phone = await service.signIn(ada.email)
  const { activeWorkspaceId: workspaceId } = await ada.app.eval<AccountView>('app', 'ravvel.account.get()')
  const line = { startMs: 0, endMs: 900, chunk: 0 }
  const lines = [
    { ...line, speaker: 'You', text: 'I send the numbers.' },
    { ...line, startMs: 5000, speaker: 'Them', text: 'Thank you.' },
  ]
  const actionItems = [{ text: 'Send the numbers', owner: 'You', from: 'transcript' }]
  const writeup = { title: 'Launch', sections: [], decisions: [], actionItems, people: ['You'], model: '' }
  const enhancedLines = [{ kind: 'bullet', text: 'Numbers are on their way', from: 'transcript' }]
  const record = { v: 1, lines, writeup, enhancedLines, typed: '', ticked: [], recordedMs: 9000 }
  const id = MEETING
  const at = service.now()
  await phone.call('POST /v1/notes', { id, startedAt: at })
  const attendees = [{ email: 'tom@example.com' }]
  const finish = { chunkCount: 0, typedNotes: 'Numbers', endedAt: at, attendees }
  await phone.call(`POST /v1/notes/${id}/finish`, finish)
  const hlc = new Clock('phone', () => at).next()
  const times = { created_at: at, updated_at: at, started_at: at, ended_at: at, deleted_at: null }
  const texts = { kind: 'meeting', title: 'Launch', body_text: 'Launch', transcript: JSON.stringify(record) }
  const row = { id, hlc, owner_id: phone.id, visibility: 'shared', ...times, ...texts }
  // The change and its row carry the same hlc, and the transcript inside the row is the whole
  // record as a JSON string. The visibility 'shared' is what lets ben see it.
  await phone.call(`POST ${SYNC_PATHS.push}`, {
    changes: [{ entity: 'note', id, workspaceId, op: 'upsert', hlc, row }],
  })

  await ben.app.openApp('notes')
  // His window looks for news when it gets the focus, and the meeting came in from elsewhere.
  await ben.comeBack()
  await ben.sees('note-row', 'Launch')
  await ben.app.openApp('notes', { id })
  await ben.sees('action-owner', 'ada')
  await ben.press('post-transcript-toggle')
  await ben.sees('speaker-name', 'ada')
  await ben.seesNo('speaker-you')
  await ben.app.openApp('home')
})

it('guests read a meeting by their own links, until its owner makes it private', async () => {
  service.pass(11 * 60_000)
  await ada.app.openApp('notes', { id: MEETING })
  // The link belongs to the attendee who was named when the meeting was finished in the test
  // before.
  await ada.sees('attendee-links-off', 'Turn off link')
  await ada.press('share-trigger')
  await ada.press('share-vis-public')
  await ada.sees('share-trigger', 'Shared')
  // The menu is still open from the choice before, so it is not opened again. Escape closes it at
  // the end.
  await ada.press('share-vis-private')
  await ada.sees('attendee-link-off', 'Link off')
  await ada.app.key('Escape')
  await ada.app.openApp('home')
})

it('roles change, and who has lost one is told so in a sentence', async () => {
  const role = async (name: string) => {
    await ada.press(`ws-more-${ben.email}`)
    await ada.press(`ws-role-${name}`)
  }
  await ada.setting('members')
  await ada.sees(`ws-person-${ben.email}`, 'Member')
  await role('admin')
  await ada.sees(`ws-person-${ben.email}`, 'Admin')

  // Ben opens the name while he is an admin, and loses the role with the field still on his
  // screen. In the other order he would not get to send the change that is to be refused. The
  // refusal also keeps the name that the later tests look for.
  await ben.setting('name')
  await role('member')
  await ada.sees(`ws-person-${ben.email}`, 'Member')
  await ben.write(' Two')
  await ben.sees('ws-error', 'Only an owner or an admin can do that.')
  await ben.app.key('Escape')
})

it('the owner hands over and leaves, and comes back through the domain', async () => {
  // Handing over comes before leaving, and both are done from the same settings. The name typed to
  // confirm may differ in case: 'north studio' does for 'North Studio'.
  await ada.setting('transfer')
  await ada.press(`ws-pick-${ben.email}`)
  await ada.press('ws-transfer-go')
  await ada.press('ws-row-leave')
  await ada.write('north studio')
  await ada.sees('ws', 'workspace')

  await ben.setting('who')
  await ben.press('ws-rule-auto')
  await ben.press('ws-save')
  await ben.sees('ws-row-who', 'People at example.com can join without asking')

  // Ben's new rule reaches her window when it gets the focus, and the menu then offers the
  // workspace of her domain.
  await ada.comeBack()
  await ada.menu('ws-domain-North Studio')
  await ada.press('ws-join-go')
  await ada.sees('ws', 'North Studio')
})

it('a workspace that is to be deleted can be kept', async () => {
  await ben.setting('delete')
  await ben.write('North Studio')
  await ben.sees('ws-delete-banner', 'North Studio is scheduled to be deleted on')
  // They look elsewhere meanwhile.
  const { workspaces, ownWorkspaceId } = await ben.app.eval<AccountView>('app', 'ravvel.account.get()')
  // His own workspace is found by its id, as its name is not fixed here. The banner belongs to the
  // workspace on show: it goes with the switch, and after the return it takes ws-keep to remove
  // it.
  await ben.menu(`ws-item-${workspaces.find(({ id }) => id === ownWorkspaceId)!.name}`)
  await ben.seesNo('ws-delete-banner')
  await ben.menu('ws-item-North Studio')
  await ben.menu('ws-settings')
  await ben.press('ws-keep')
  await ben.seesNo('ws-delete-banner')
  await ben.sees('ws-row-delete', 'Delete workspace')
})
