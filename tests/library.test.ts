import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { TestService } from '../companions/service/accounts/testing'
import type { HistoryPage } from '../src/shared/records/history'
import type { LibraryView } from '../src/shared/records/library'
import type { PublicSettings } from '../src/shared/records/settings'
import { type RunningApp, startApp } from './control'

/** The application on one computer, used through the calls of its pages. */
class Computer {
  private app!: RunningApp
  private readonly dataDir = mkdtempSync(join(tmpdir(), 'ravvel-library-'))

  constructor(private readonly service: TestService) {}

  async open(): Promise<this> {
    const settings = this.app ? undefined : { serviceUrl: this.service.address }
    this.app = await startApp({ fake: false, dataDir: this.dataDir, settings })
    await this.app.openApp('home')
    return this
  }

  async restart(): Promise<void> {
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
    expect(await this.ask('account.emailVerify', email, devCode)).toMatchObject({ ok: true })
  }

  command = <T>(name: string, args?: Record<string, unknown>) => this.app.command<T>(name, args)
  bar = async () => (await this.app.state()).bar
  signOut = () => this.ask('account.signOut')
  dictate = (text: string) => this.app.seed([{ raw: text, formatted: text, durationMs: 900 }])

  /** Everything that a person would miss, or wouldn't want to find. */
  async belongings() {
    const library = await this.ask<LibraryView>('library.get')
    const history = await this.ask<HistoryPage>('history.page', {})
    const { keepHistory, appearance, readRate, microphone } = await this.ask<PublicSettings>('settings.get')
    return {
      words: library.words.map(({ text }) => text),
      snippets: library.snippets.map(({ phrase, expansion }) => `${phrase} = ${expansion}`),
      styles: library.styles.map(({ kind, tone }) => `${kind} ${tone}`),
      lists: library.styleFormatting.lists,
      history: history.items.map(({ formatted }) => formatted).sort(),
      settings: { keepHistory, appearance, readRate, microphone },
    }
  }

  /** Waits until all that is there is what it should be, wherever it was made. */
  has = (belongings: unknown) => expect.poll(() => this.belongings(), { timeout: 10_000 }).toEqual(belongings)
}

const NOTHING = {
  words: [],
  snippets: [],
  styles: [],
  lists: 'bullets',
  history: [],
  settings: { keepHistory: 'forever', appearance: 'system', readRate: 1, microphone: null },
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

  const ADAS = {
    words: ['Ravvel'],
    snippets: ['my address = Elm Street 4'],
    styles: ['email formal'],
    lists: 'numbers',
    history: ['Before the first sign-in', 'Hello from home'],
    settings: { keepHistory: 'year', appearance: 'dark', readRate: 1.5, microphone: null },
  }

  it('is on each of their computers', async () => {
    await home.dictate('Before the first sign-in')
    await home.signIn('ada@example.com')
    await home.dictate('Hello from home')
    await home.ask('library.addWord', 'Ravvel', 'private')
    await home.ask('library.addSnippet', 'my address', 'Elm Street 4', 'private')
    await home.ask('library.setStyle', 'email', 'formal', {})
    await home.ask('library.setStyleFormatting', { finalPeriod: true, lists: 'numbers' })
    await home.ask('settings.set', { keepHistory: 'year', appearance: 'dark', readRate: 1.5 })

    await office.signIn('ada@example.com')
    await office.has(ADAS)
  })

  it('is hidden from the next person, who inherits nothing', async () => {
    await home.signOut()
    await home.signIn('bob@example.com')
    await home.has(NOTHING)
    await home.ask('settings.set', { keepHistory: '30days' })
    await home.ask('library.addWord', 'Bobsled', 'private')
    await home.signOut()
  })

  it('joins what was made while nobody was signed in, when its owner returns', async () => {
    await home.dictate('Nobody was signed in')
    await home.signIn('ada@example.com')
    const all = { ...ADAS, history: [...ADAS.history, 'Nobody was signed in'] }
    await home.has(all)
    await office.has(all)
  })

  it('stays apart after a restart, too', async () => {
    await home.restart()
    await home.signOut()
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

    await home.command('act', { action: toast!.action!.does })
    expect((await home.bar()).toast).toBeNull()
    await expect.poll(words).toEqual([])
    // The service hears of it with the next sync.
    await home.command('syncNow')
    await home.command('postPasteEdited', edit)
    expect(await words()).toEqual([])
  })

  it('offers what they say again and again as a snippet', async () => {
    for (const day of ['Monday', 'Tuesday', 'Friday'])
      await home.dictate(`${day}: write to carl@example.com.`)
    const suggestions = () => home.ask<LibraryView>('library.get').then((it) => it.suggestedSnippets)
    const [suggestion] = await suggestions()
    expect(suggestion).toMatchObject({ phrase: 'my email', expansion: 'carl@example.com', count: 3 })
    await home.ask('library.acceptSnippetSuggestion', suggestion!.phrase, suggestion!.expansion)
    expect(await suggestions()).toEqual([])
    expect((await home.ask<LibraryView>('library.get')).snippets).toMatchObject([{ source: 'learned' }])
  })
})
