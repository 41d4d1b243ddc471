/*
 * Uses the application the way people do, on one or two computers with one service between them,
 * and checks that words, snippets, styles, history, settings and notes follow the person and not
 * the computer. `Computer` wraps a running application and its data folder, and `belongings` boils
 * its state down to a value that can be compared. The tests of the first group build on each
 * other: accounts, settings and history made in one are expected in the next. The second group
 * needs a desktop, and checks how the library shapes dictated text and learns from corrections.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it, onTestFinished } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { TestService } from '../companions/service/accounts/testing'
import { DEFAULT_SETTINGS } from '../src/main/settings'
import { PROFILE_SETTING_KEYS, type ProfileField } from '../src/main/store/profile-sync'
import type { HistoryPage } from '../src/shared/records/history'
import type { LibraryView } from '../src/shared/records/library'
import type { LocalNote } from '../src/shared/records/notes'
import type { PublicSettings, Settings } from '../src/shared/records/settings'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

/** The application on one computer, used through the calls of its pages. */
class Computer {
  /**
   * Set by `open`, not by the constructor, so the other methods need an opened computer.
   */
  private app!: RunningApp
  /**
   * Made once for each object and kept over restarts: this folder is what makes it the same
   * computer.
   */
  private readonly dataDir = mkdtempSync(join(tmpdir(), 'ravvel-library-'))

  constructor(
    private readonly service: TestService,
    private readonly desktop?: VirtualDesktop,
  ) {}

  async open(): Promise<this> {
    // Just the first start is given settings. After that the application has to find the service's
    // address in what it left in its data folder.
    const settings = this.app ? undefined : { serviceUrl: this.service.address }
    this.app = await startApp({ fake: false, dataDir: this.dataDir, settings, desktop: this.desktop })
    await this.app.openApp('home')
    return this
  }

  async restart(): Promise<void> {
    // The old process has to be gone before the next one opens the same folder.
    await this.app.quit()
    await this.open()
  }

  async remove(): Promise<void> {
    await this.app.quit()
    rmSync(this.dataDir, { recursive: true, force: true })
  }

  ask<T>(call: string, ...args: unknown[]): Promise<T> {
    return this.app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  }

  async signIn(email: string): Promise<void> {
    const { devCode } = await this.ask<{ devCode: string }>('account.emailStart', email)
    // A refused sign-in shows up here, and not later as belongings that don't arrive.
    expect(await this.ask('account.emailVerify', email, devCode)).toMatchObject({ ok: true })
  }

  /** The only one. */
  async openNote(): Promise<void> {
    await this.app.openApp('notes')
    // The list and the editor appear some time after the page does. Clicking a row that isn't
    // there throws, and typing before the editor is editable would be lost.
    await this.app.waitFor('app', `!!document.querySelector('[data-test=note-row]')`)
    await this.app.eval('app', `document.querySelector('[data-test=note-row]').click()`)
    await this.app.waitFor('app', `!!document.querySelector('.ProseMirror[contenteditable=true]')`)
  }

  /** At the end of the open note. */
  async writeParagraph(text: string): Promise<void> {
    await this.app.eval('app', `document.querySelector('.ProseMirror').focus()`)
    // Control+End goes to the end of the document, not of the line, and Enter begins a paragraph
    // there. Without it the text would land wherever the cursor was left.
    await this.app.key('End', ['control'])
    await this.app.key('Enter')
    await this.app.type(text)
  }

  command = <T>(name: string, args?: Record<string, unknown>) => this.app.command<T>(name, args)
  bar = async () => (await this.app.state()).bar
  signOut = () => this.ask('account.signOut')
  /**
   * No sound is involved: it puts a finished dictation into the history, with the same raw and
   * formatted text.
   */
  dictate = (text: string) => this.app.seed([{ raw: text, formatted: text, durationMs: 900 }])

  /** Everything that a person would miss, or wouldn't want to find. */
  async belongings() {
    const library = await this.ask<LibraryView>('library.get')
    const history = await this.ask<HistoryPage>('history.page', {})
    const settings = await this.ask<PublicSettings>('settings.get')
    // Leaves out ids and times, which the expected values can't know. History is sorted, so
    // expected histories have to be written in alphabetical order.
    return {
      words: library.words.map(({ text }) => text),
      snippets: library.snippets.map(({ phrase, expansion }) => `${phrase} = ${expansion}`),
      styles: library.styles.map(({ kind, tone }) => `${kind} ${tone}`),
      lists: library.styleFormatting.lists,
      history: history.items.map(({ formatted }) => formatted).sort(),
      settings: Object.fromEntries(SYNCED.map((name) => [name, settings[name]])),
    }
  }

  /** Waits until all that is there is what it should be, wherever it was made. */
  has = (belongings: unknown) => expect.poll(() => this.belongings()).toEqual(belongings)
}

const HOUR = 3_600_000
/**
 * Taken from the table of the sync itself, so a setting that is added there is compared here as
 * well.
 */
const SYNCED = Object.keys(PROFILE_SETTING_KEYS) as ProfileField[]

/**
 * What somebody has who never used the application: empty lists and the default settings.
 */
const NOTHING = {
  words: [],
  snippets: [],
  styles: [],
  lists: 'bullets',
  history: [],
  settings: Object.fromEntries(SYNCED.map((name) => [name, DEFAULT_SETTINGS[name]])),
}

describe('what belongs to a person', () => {
  let service: TestService
  let home: Computer
  let office: Computer

  beforeAll(async () => {
    service = await TestService.start()
    home = await new Computer(service).open()
    office = await new Computer(service).open()
  })

  afterAll(async () => {
    await home?.remove()
    await office?.remove()
    await service?.close()
  })

  // Its settings are chosen to be told from the defaults, and `satisfies` asks for a value for
  // each synced field: a new one doesn't compile until it is given here.
  const ADAS = {
    words: ['Ravvel'],
    snippets: ['my address = Elm Street 4'],
    styles: ['email formal'],
    lists: 'numbers',
    history: ['Before the first sign-in', 'Hello from home'],
    settings: {
      appearance: 'dark',
      accent: 'sky',
      language: 'de',
      translateInto: 'fr',
      autoLearnDictionary: false,
      keepHistory: 'year',
      voice: 'nova',
      readRate: 1.5,
      soundEffects: false,
      scheduledMeetingNotifications: false,
      autoDetectedMeetingNotifications: false,
      silencedMeetingApps: ['Zoom'],
      dismissedMobilePromo: true,
      usageAnalytics: false,
      sendNotesToAttendees: false,
    } satisfies Pick<Settings, ProfileField>,
  }

  it('is on each of their computers', async () => {
    // Made before there is an account, and still expected among Ada's belongings on the other
    // computer.
    await home.dictate('Before the first sign-in')
    await home.signIn('ada@example.com')
    await home.dictate('Hello from home')
    await home.ask('library.addWord', 'Ravvel', 'private')
    await home.ask('library.addSnippet', 'my address', 'Elm Street 4', 'private')
    await home.ask('library.setStyle', 'email', 'formal', {})
    await home.ask('library.setStyleFormatting', { finalPeriod: true, lists: 'numbers' })
    await home.ask('settings.set', ADAS.settings)

    // The office signs in after everything was made at home, so what it shows has come through the
    // service.
    await office.signIn('ada@example.com')
    await office.has(ADAS)
  })

  it('has every word of a note that they write at both at once', async () => {
    const { id } = await home.ask<LocalNote>('notes.createQuickNote', { title: 'Trip', typed: 'Pack' })
    const note = (computer: Computer) => computer.ask<LocalNote | null>('notes.get', id)
    await expect.poll(() => note(office)).toMatchObject({ typed: 'Pack' })
    // Both editors are open before anything is written, so the changes below meet in open notes
    // and not just in stored ones.
    for (const computer of [home, office]) await computer.openNote()

    await home.ask('notes.rename', id, 'Lisbon')
    for (let turn = 0; turn < 4; turn++) {
      // Both write a paragraph in the same turn, four times over. With "Pack" that makes nine
      // paragraphs.
      await Promise.all([home.writeParagraph(`home${turn}`), office.writeParagraph(`office${turn}`)])
    }
    const written = ['Pack', ...[0, 1, 2, 3].flatMap((turn) => [`home${turn}`, `office${turn}`])]
    // Which paragraph comes first isn't settled when two are written at once, so they are sorted.
    // A lost, doubled or torn one still fails.
    await expect.poll(async () => (await note(home))!.typed.split('\n\n').sort()).toEqual(written.sort())
    // Here nothing is sorted: whatever the order turned out to be, both computers have to show the
    // same.
    await expect.poll(() => note(office)).toMatchObject({ title: 'Lisbon', typed: (await note(home))!.typed })
    await home.ask('notes.remove', id)
  })

  it('is hidden from the next person, who inherits nothing', async () => {
    await home.signOut()
    await home.signIn('bob@example.com')
    await home.has(NOTHING)
    // Bob's own setting and word must not reach Ada, whose `keepHistory` is expected to be `year`
    // again when she returns. The word also marks his account in a later test.
    await home.ask('settings.set', { keepHistory: '30days' })
    await home.ask('library.addWord', 'Bobsled', 'private')
    await home.signOut()
  })

  it('joins what was made while nobody was signed in, when its owner returns', async () => {
    await home.dictate('Nobody was signed in')
    await home.signIn('ada@example.com')
    // The new entry stands last because it comes last in the alphabet, too.
    const all = { ...ADAS, history: [...ADAS.history, 'Nobody was signed in'] }
    await home.has(all)
    // The office stayed signed in as Ada all the while, and gets the entry without doing anything.
    await office.has(all)
  })

  it('loses nothing old to a wrong clock', async () => {
    // 2e10 milliseconds are about 231 days: too old for `30days`, but young enough for `year`.
    const old = { formatted: 'From last summer', raw: '', durationMs: 900, createdAt: Date.now() - 2e10 }
    const history = async () => (await home.belongings()).history
    await home.ask('settings.set', { keepHistory: '30days' })
    // Waits until the shorter time has reached the service, seen by its arrival at the office. The
    // history isn't the point here, so whatever it holds will do.
    await office.has({
      ...ADAS,
      history: expect.anything(),
      settings: { ...ADAS.settings, keepHistory: '30days' },
    })
    // From here the clocks of service and computer are an hour apart. The entry has to outlast a
    // start and a successful sync in that state, since its age can't be relied on.
    service.pass(HOUR)
    await home.command('seed', { items: [old] })
    await home.restart()
    expect(await home.command('syncNow')).toBe(true)
    expect(await history()).toContain(old.formatted)
    // The clocks agree again, and now the same entry has to go. This shows that the clock had kept
    // it, and not a rule that was never applied.
    service.pass(-HOUR)
    await home.restart()
    await expect.poll(history).not.toContain(old.formatted)
  })

  it('stays theirs when they leave in the middle of an import', async () => {
    // So many that signing out falls into the middle of the import.
    const words = Array.from({ length: 2000 }, (_, n) => `Word ${n}`)
    // Not awaited on purpose: the change of person has to happen while it runs.
    const importing = home.ask<{ imported: number; failed: number }>('library.import', words, 'private')
    await home.signOut()
    await home.signIn('bob@example.com')
    const { imported, failed } = await importing
    // How many got in before the sign-out depends on timing, so just the sum is fixed: no word
    // goes unreported.
    expect(imported + failed).toBe(words.length)
    // Bob finds the word he added earlier and none of the 2000, though the import may have ended
    // after he signed in.
    expect((await home.belongings()).words).toEqual(['Bobsled'])
    await home.signOut()
  })

  it('stays apart after a restart, too', async () => {
    await home.restart()
    await home.signOut()
    // Carl is new to the service, so he has to find the defaults in a data folder that Ada and Bob
    // have used before him.
    await home.signIn('carl@example.com')
    await home.has(NOTHING)
  })

  it('grows by what they correct, until they take it back', async () => {
    const edit = { pasted: 'See you, Jon', current: 'See you, John' }
    await home.command('postPasteEdited', edit)
    const { toast } = await home.bar()
    expect(toast).toMatchObject({ text: 'Added “John” to your dictionary', action: { label: 'Undo' } })
    const words = () => home.ask<LibraryView>('library.get').then((it) => it.words)
    await expect.poll(words).toMatchObject([{ text: 'John', source: 'learned' }])

    // Does what pressing Undo would do, by passing on the action that the toast carries.
    await home.command('act', { action: toast!.action!.does })
    expect((await home.bar()).toast).toBeNull()
    await expect.poll(words).toEqual([])
    // The service hears of it with the next sync.
    await home.command('syncNow')
    await home.command('postPasteEdited', edit)
    // Once taken back, the same correction teaches nothing, even though it is made again.
    expect(await words()).toEqual([])
  })

  it('offers what they say again and again as a snippet', async () => {
    // Just the day differs between the three, and what is offered is the address alone, with a
    // count of 3.
    for (const day of ['Monday', 'Tuesday', 'Friday'])
      await home.dictate(`${day}: write to carl@example.com.`)
    const suggestions = () => home.ask<LibraryView>('library.get').then((it) => it.suggestedSnippets)
    const [suggestion] = await suggestions()
    expect(suggestion).toMatchObject({ phrase: 'my email', expansion: 'carl@example.com', count: 3 })
    await home.ask('library.acceptSnippetSuggestion', suggestion!.phrase, suggestion!.expansion)
    // An accepted suggestion isn't offered again, although the dictations that led to it are still
    // in the history.
    expect(await suggestions()).toEqual([])
    expect((await home.ask<LibraryView>('library.get')).snippets).toMatchObject([{ source: 'learned' }])
  })
})

const missing = missingPrograms(['zenity', 'ffmpeg'])
describe.skipIf(missing.length > 0)('a dictation', () => {
  let desktop: VirtualDesktop

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
  })
  afterAll(() => desktop?.close())

  it('is shaped by what the person has set on the screens of the library', async () => {
    const service = await SpeakingService.start()
    // Registered right after the start, so the service is closed even if a later step fails.
    onTestFinished(() => service.close())
    const settings = { serviceUrl: service.address }
    const app = await startApp({ desktop, fake: false, settings })
    onTestFinished(async () => void (await app.quit()))
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    await app.eval(
      'app',
      `ravvel.account.emailStart('ada@example.com')
        .then(({ devCode }) => ravvel.account.emailVerify('ada@example.com', devCode))`,
    )
    const shown = (test: string) => app.waitFor('app', `!!document.querySelector('[data-test="${test}"]')`)
    // Waits for the element first, as a click on one that hasn't appeared yet would throw.
    const click = async (test: string) => {
      await shown(test)
      await app.eval('app', `document.querySelector('[data-test="${test}"]').click()`)
    }
    const fill = async (test: string, text: string) => {
      await shown(test)
      await app.eval('app', `document.querySelector('[data-test="${test}"]').focus()`)
      await app.type(text)
    }
    const add = async (page: string, fields: Record<string, string>) => {
      await app.openApp(page)
      await click(page === 'dictionary' ? 'add-word' : 'add-snippet')
      for (const [field, text] of Object.entries(fields)) await fill(field, text)
      await click('dialog-save')
      // The next page is opened after the dialog has closed, so that saving isn't cut short.
      await app.waitFor('app', `!document.querySelector('[role="dialog"]')`)
    }
    const typedInto = async (name: string) => {
      // Makes the named application the target, with an empty field, so that what is read at the
      // end comes from this dictation alone.
      await app.command('target', { app: { name }, text: '' })
      const before = (await app.history()).length
      await app.dictate(desktop, 'Thank you for your help.')
      // The history grows by one when the dictation is finished; reading earlier would return the
      // entry before it.
      await expect.poll(async () => (await app.history()).length).toBe(before + 1)
      const [item] = await app.history()
      // Polishing the stored dictation again has to give the same text, so both ways must apply
      // the same words, snippets and styles.
      const again = await app.eval('app', `ravvel.history.repolish('${item!.id}')`)
      expect(again).toEqual({ ok: true, formatted: item!.formatted })
      const { value } = await app.command<{ value: string }>('targetRead')
      return value.trim()
    }

    await add('dictionary', { 'word-field': 'ThankYou' })
    // In JavaScript's `replace`, `$&` in the new text stands for what was found. Put in that way,
    // the snippet would come out as "the your help lift".
    await add('snippets', { 'snippet-say': 'your help', 'snippet-type': 'the $& lift' })
    await app.openApp('style')
    await click('style-messaging')
    await click('style-formatting-open')
    await click('opt-capitals-off')
    await click('opt-punctuation-light')
    await click('style-formatting-done')
    await click('style-email')
    await fill('style-instructions-email', 'All uppercase')
    // What was typed last is saved on leaving.
    await app.openApp('home')

    // "Thank you" becomes the dictionary's "ThankYou", "your help" becomes the snippet, the first
    // letter is made small and the last period goes: "thankYou for the $& lift".
    expect(await typedInto('Slack')).toBe('thankYou for the $& lift')
    // The mail keeps its period, and the instruction puts its words in capitals. The snippet's
    // text stays as the person typed it.
    expect(await typedInto('Mail')).toBe('THANKYOU FOR the $& lift.')
    expect((await app.history())[0]).toMatchObject({ styleKind: 'email' })
  })

  it('teaches a word when the person corrects it where it was typed', async () => {
    const service = await TestService.start()
    onTestFinished(() => service.close())
    const computer = await new Computer(service, desktop).open()
    onTestFinished(() => computer.remove())
    await computer.signIn('ada@example.com')
    const helper = (cmd: string, fields = {}) =>
      computer.command<Record<string, unknown>>('helper', { cmd, fields })

    // A small window of another program with a text field, so that the helper deals with a real
    // one.
    desktop.spawn('zenity', ['--entry', '--title=Letter'])
    await desktop.windowInFront('Letter')
    // The window can be in front before its field has the focus, and text inserted then would go
    // nowhere.
    await expect.poll(() => helper('focus')).toMatchObject({ textField: true })
    await helper('insert', { text: 'See you, Jon' })
    await helper('watchPostPaste', { pasted: 'See you, Jon', windowMs: 9000, pollMs: 20, idleMs: 300 })
    // BackSpace makes "Jon" into "Jo", and the two keys then make it "John". This relies on the
    // cursor standing at the end of the inserted text.
    await desktop.run('xdotool', 'key', 'BackSpace', 'h', 'n')
    await expect
      .poll(async () => (await computer.bar()).toast)
      .toMatchObject({ text: 'Added “John” to your dictionary' })
  })
})
