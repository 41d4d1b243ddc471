/*
 * Builds the table of commands by which an automated run looks into the running application and
 * steers it. `testCommands` closes over the application's parts and returns one handler, which
 * finds a command by name and passes its arguments on. Arguments come from outside as `unknown`,
 * so commands narrow them with `text`, `number` or a check of their own. Results travel as JSON,
 * which is why windows and menu items are reduced to plain values. A command that throws or
 * rejects is answered as a failure by the caller in `server.ts`.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { app, type BrowserWindow, clipboard } from 'electron'
import { APP_PAGES } from '../../shared/ipc'
import type { AccountView } from '../../shared/records/account'
import type { AppStatus } from '../../shared/records/app'
import type { BarView } from '../../shared/records/bar'
import type { LibraryView } from '../../shared/records/library'
import type { PermissionName, PermissionState } from '../../shared/records/permissions'
import type { Settings } from '../../shared/records/settings'
import type { AccountManager } from '../account/manager'
import type { Secrets } from '../account/secrets'
import type { WorkspaceClient } from '../account/workspace-client'
import type { DictationController } from '../dictation/controller'
import type { HelperKeys } from '../helper/keys'
import type { AnyCommand, HelperManager } from '../helper/manager'
import type { PermissionKeeper } from '../helper/permissions'
import type { Outside } from '../launch/outside'
import type { Learning } from '../library/learning'
import type { Notes } from '../notes/notes'
import type { BarReader } from '../read-selection/reader'
import type { FakeDictationService, FakeSessionApi } from '../service/fakes'
import type { SettingsFile } from '../settings'
import type { SetupHost } from '../setup/host'
import type { HistoryInput } from '../store/core'
import type { StoreHub } from '../store/hub'
import type { SyncManager } from '../store/sync'
import type { MenuItems } from '../tray/menu'
import type { Update } from '../updates/policy'
import type { Updates } from '../updates/updates'
import type { Bar } from '../windows/bar'
import type { OpenWindows } from '../windows/open-windows'
import type { TestHandler } from './server'
import type { PosedApp, TestTarget } from './target'

/**
 * Members such as `account()` and `secrets()` are functions because their value can change while
 * the application runs; commands call them each time instead of keeping an answer.
 */
export interface TestCommandDeps {
  dictation: DictationController
  bar: Bar
  act(action: string): unknown
  helper: HelperManager
  keys: HelperKeys
  permissions: PermissionKeeper
  store: StoreHub
  settings: SettingsFile
  windows: OpenWindows
  outside: Outside
  target: TestTarget
  learning: Learning
  sync: SyncManager
  fakes: { dictation: FakeDictationService; sessions: FakeSessionApi }
  updates: Updates
  secrets(): Secrets
  person: Pick<AccountManager, 'refreshMe' | 'activeWorkspaceId'>
  workspaces: WorkspaceClient
  /** The menu of the menu-bar icon, which only a Mac shows. */
  trayMenu(): Promise<MenuItems>
  reader: BarReader
  /** `asked`: the chunks whose sound was asked of the service. */
  listen: { asked: string[] }
  notes: Notes
  setupSteps: SetupHost
  status(): AppStatus
  account(): AccountView | null
  libraryView(): Promise<LibraryView>
  /** What a change of the settings file means for the running application. */
  settingsChanged(): void
  historyChanged(): void
  activate(): void
  handleUrl(url: string): void
}

type Args = Record<string, unknown>

/**
 * Neither helper converts: a number given as the string "30" yields the fallback, not 30.
 */
const text = (value: unknown, otherwise = ''): string => (typeof value === 'string' ? value : otherwise)
const number = (value: unknown, otherwise: number): number => (typeof value === 'number' ? value : otherwise)
const LOAD_MS = 10_000
const HOOK_MS = 5000
/** A simulated answer to a permission comes after as long as a person takes. */
const SIMULATED_MS = 800

/** Waits until the window's page can be spoken to, though not for ever. */
async function loaded({ webContents }: BrowserWindow): Promise<void> {
  // For a page that has already loaded, `did-finish-load` would not come again, and the wait would
  // last the full ten seconds.
  if (!webContents.isLoadingMainFrame()) return
  // Running out of time resolves too, so the caller goes on with a page that may still be loading.
  await Promise.race([
    new Promise<void>((resolve) => webContents.once('did-finish-load', () => resolve())),
    pause(LOAD_MS),
  ])
}

const SECRETS = ['deviceCredential', 'deviceId', 'session', 'sharedKey'] as const

/**
 * JSON drops members that are `undefined`, so a missing `id` or `sublabel` becomes null and stays
 * visible in the answer.
 */
const shownItem = ({ type, id, label, sublabel }: MenuItems[number]) =>
  type === 'separator' ? { type } : { id: id ?? null, label, sublabel: sublabel ?? null }

/** Every command that an automated run can give; each answers what its name says. */
export function testCommands(deps: TestCommandDeps): TestHandler {
  const { dictation, bar, helper, store, settings, windows, target, fakes, updates } = deps

  // Any name but `bar` and `setup`, also a missing one, means the application window. Throws when
  // the window is closed, so that a command fails with a clear message.
  function windowFor(name: unknown): BrowserWindow {
    const wanted = name === 'bar' || name === 'setup' ? name : 'app'
    const window = windows[wanted]
    if (!window || window.isDestroyed()) throw new Error(`no ${wanted} window`)
    return window
  }

  const commands: Record<string, (args: Args) => unknown> = {
    state: () => ({
      dictation: dictation.current,
      bar: bar.compose(),
      timing: dictation.timing,
      reading: deps.reader.view,
      shortcuts: deps.keys.registeredShortcuts,
      app: deps.status(),
      permissions: deps.permissions.current,
      account: deps.account(),
      settings: settings.get(),
      windows: { app: windows.app !== null, setup: windows.setup !== null },
    }),
    pid: () => process.pid,
    // Electron gives `workingSetSize` in kilobytes: 204,800 becomes 200 MB.
    metrics: () =>
      app.getAppMetrics().map(({ type, pid, memory }) => ({
        type,
        pid,
        mb: Math.round(memory.workingSetSize / 1024),
      })),
    quit: () => {
      // The delay leaves time for the answer to be written before the application goes.
      setTimeout(() => app.quit(), 50)
      return true
    },
    throwInMain: ({ message }) => {
      // Thrown from a timer, the error is outside the command's promise. Thrown directly, it would
      // only become a failed answer and never reach the process as an uncaught exception.
      setTimeout(() => {
        throw new Error(text(message, 'thrown by the reports walk'))
      }, 10)
      return true
    },

    settings({ patch }) {
      // Without a patch nothing is changed, but `settingsChanged` still runs.
      const now = settings.set((patch ?? {}) as Partial<Settings>)
      deps.settingsChanged()
      return now
    },
    serviceUrl({ url }) {
      settings.set({ serviceUrl: text(url) })
      return true
    },
    async simulatePermission({ name, state }) {
      deps.permissions.simulateGrant(name as PermissionName, state as PermissionState)
      // The reply waits for the simulated answer; taken at once, it could still show the state
      // before it.
      await pause(SIMULATED_MS)
      return deps.permissions.current
    },

    // The cast lets a run send any command name with any fields, past the types that `helper.call`
    // otherwise checks.
    helper: ({ cmd, fields, timeoutMs }) =>
      (helper as AnyCommand).call(text(cmd), (fields ?? {}) as object, number(timeoutMs, 15_000)),
    async realDevices() {
      const { devices } = await helper.call('listDevices', {}, 5000)
      return devices
    },

    async act({ action }) {
      await deps.act(text(action))
      return true
    },
    reports: () => dictation.reports,
    preview({ view }) {
      // Leaving out `view` ends the preview; `send` is needed in both cases for the bar to show
      // the change.
      bar.preview = (view ?? null) as BarView | null
      bar.send()
      return true
    },
    barLook({ look }) {
      bar.look = (look ?? null) as BarView['preview'] | null
      bar.send()
      return true
    },
    sourceFile({ path, pace }) {
      dictation.setSourceFile(
        typeof path === 'string' ? path : undefined,
        typeof pace === 'number' ? pace : undefined,
      )
      return true
    },
    testPaste({ on }) {
      // The target page is looked up when the paste happens, so a target posed after this command
      // is used as well.
      dictation.setTestPaste(on === true ? () => target.page?.paste() : null)
      return true
    },

    fakeAnswer({ formatted }) {
      const answer = text(formatted)
      // Raw and formatted text are made equal, and the other members of the fake answer stay as
      // they were.
      fakes.dictation.answer = { ...fakes.dictation.answer, formatted: answer, raw: answer }
      return true
    },
    fakeSessionTiming({ tailMs, stallMs, failFrom }) {
      if (typeof tailMs === 'number') fakes.sessions.tailMs = tailMs
      if (typeof stallMs === 'number') fakes.sessions.stallMs = stallMs
      // Here a missing value and null differ: without `failFrom` the setting stays, while null or
      // another value that isn't a number clears it.
      if (failFrom !== undefined) fakes.sessions.failFrom = typeof failFrom === 'number' ? failFrom : null
      return true
    },
    fakeSessionDown({ down }) {
      fakes.sessions.down = down === true
      return true
    },
    fakeSessionLimit({ after }) {
      // Unlike `failFrom`, a missing `after` takes the limit away.
      fakes.sessions.limitAfter = typeof after === 'number' ? after : null
      return true
    },

    history: () => store.list(),
    async seed({ items }) {
      const added = Array.isArray(items) ? (items as HistoryInput[]) : []
      // Added one after another, so that the items go in in the order given; the change is
      // announced once, after the last.
      for (const item of added) await store.add(item)
      if (added.length > 0) deps.historyChanged()
      return store.list()
    },

    library: () => deps.libraryView(),
    sync: () => ({ status: deps.sync.status(), person: store.personId, kind: store.kind }),
    // Waits up to ten seconds by default, where the manager's own default is five. The answer is
    // false when sync isn't running, fails or takes too long.
    syncNow: ({ timeoutMs }) => deps.sync.syncNow(number(timeoutMs, 10_000)),
    async postPasteEdited({ before, pasted, after, current }) {
      await deps.learning.autoLearnFromPostPasteEdit({
        before: text(before),
        pasted: text(pasted),
        after: text(after),
        current: text(current),
      })
      return true
    },

    secrets() {
      const kept = deps.secrets()
      // Tells only whether each secret is there, so that the values stay out of this answer.
      return Object.fromEntries(SECRETS.map((name) => [name, kept.get(name) !== null]))
    },
    deviceId: () => deps.secrets().get('deviceId'),
    async refreshAccount() {
      await deps.person.refreshMe()
      return deps.account()
    },
    async wsLoad() {
      const id = deps.person.activeWorkspaceId()
      // No active workspace and a failed load both end in null, so a caller can't tell them apart.
      const page = id ? await deps.workspaces.load(id) : null
      return page?.ok ? page.detail : null
    },
    setupQuiet: () => deps.setupSteps.simulateQuiet(),
    async notes() {
      const workspaceId = deps.person.activeWorkspaceId()
      // Renamed because `store` is already the store hub in this function.
      const { meeting, store: kept } = deps.notes
      const notes = workspaceId ? await kept.list(workspaceId, { isWhole: true }) : []
      return { current: meeting.current, notes }
    },
    listenItems: () => store.listen()?.listListen() ?? [],
    listenAsked: () => deps.listen.asked,
    home: () => store.homeSummary(Date.now()),
    timeSaved: () => store.timeSaved(Date.now()),

    async update({ check }) {
      // The check is awaited, so that the state returned is the one after it.
      if (check) await updates.updater.check(true)
      return updates.updater.current
    },
    updateQuiet({ simulate, tick }) {
      if (simulate) updates.host.simulate(simulate)
      // The verdict is taken before `tick` runs, so it describes the moment at which the restart
      // is decided. Without `tick` nothing can restart.
      return { verdict: updates.host.verdict(), restarted: tick ? updates.host.tick() : false }
    },
    updateShow({ state }) {
      updates.updater.showForTest(state as Update)
      return updates.shown()
    },
    updateRestart() {
      updates.restartToUpdate('test')
      return true
    },
    whatsNew: () => updates.host.whatsNew(),
    async trayMenu({ click }) {
      // The menu is built for each call, so a click goes to an item as it stands now. Without
      // `click` the command only lists the items.
      const items = await deps.trayMenu()
      if (click === undefined) return items.map(shownItem)
      const item = items.find(({ id }) => id === click)
      if (!item) throw new Error(`no menu item ${click}`)
      ;(item.click as () => void)()
      return { clicked: click }
    },

    clipboardText: () => clipboard.readText(),
    opened: () => [...deps.outside.opened],
    openUrl({ url }) {
      deps.handleUrl(text(url))
      return true
    },

    async openSetup() {
      windows.openSetup('inactive')
      await loaded(windowFor('setup'))
      return true
    },
    async openApp({ page, ...place }) {
      const wanted = text(page, 'history')
      const isPage = wanted === 'library' || (APP_PAGES as readonly string[]).includes(wanted)
      // An unknown page opens `home` only when there is no window; an open window stays where it
      // is. The page's hook gets the name as it was asked for in either case.
      if (isPage || !windows.app) windows.openApp(isPage ? wanted : 'home', 'inactive')
      if (!windows.app) return false
      await loaded(windows.app)
      const { id, pane, sub, open } = place
      const asked = { page: wanted, id: text(id), pane: text(pane), sub: text(sub), open: text(open) }
      // An answer comes after everything that was pushed before: the page has then gone where it was sent.
      const script = `ravvel.window.isMaximized().then(() => window.__ravvelTest?.(${JSON.stringify(asked)}))`
      // The limit keeps the command from hanging when the page doesn't answer. A page without the
      // hook passes at once, because the call is optional.
      await Promise.race([windows.app.webContents.executeJavaScript(script), pause(HOOK_MS)])
      return true
    },
    closeApp() {
      windows.app?.close()
      return true
    },
    async dockClick() {
      deps.activate()
      // Gives the window time to appear before its visibility is read.
      await pause(800)
      return { visible: windows.app?.isVisible() === true }
    },

    async key({ key, modifiers, waitMs }) {
      const { webContents } = windowFor('app')
      const keyCode = text(key)
      const held = (Array.isArray(modifiers) ? modifiers : []) as Electron.KeyboardInputEvent['modifiers']
      webContents.sendInputEvent({ type: 'keyDown', keyCode, modifiers: held })
      // Names such as `Escape` or `Tab` are longer than one character and not in the list, so they
      // send no `char` event.
      const types = keyCode.length === 1 || /^(enter|return|space)$/i.test(keyCode)
      // The `char` event is what enters text; `keyDown` alone only reaches key handlers. With a
      // modifier held the key counts as a shortcut: "a" sends three events, "a" with control sends
      // two.
      if (types && !held?.length) webContents.sendInputEvent({ type: 'char', keyCode })
      webContents.sendInputEvent({ type: 'keyUp', keyCode, modifiers: held })
      await pause(number(waitMs, 30))
      return true
    },
    async type({ text: typed, each, gapMs }) {
      const { webContents } = windowFor('app')
      // By default the whole text goes in at once, without key events. With `each`, characters
      // arrive singly, for pages that react to every one.
      if (!each) await webContents.insertText(text(typed))
      else {
        // `for...of` walks whole code points, so an emoji made of two UTF-16 units isn't split.
        for (const keyCode of text(typed)) {
          webContents.sendInputEvent({ type: 'char', keyCode })
          await pause(number(gapMs, 0))
        }
      }
      return true
    },
    eval: ({ target: name, js }) => windowFor(name).webContents.executeJavaScript(text(js)),
    async capture({ target: name, path }) {
      const window = windowFor(name)
      const image = await window.capturePage()
      const file = text(path)
      mkdirSync(dirname(file), { recursive: true })
      writeFileSync(file, image.toPNG())
      // Pictures in this folder get a file of marks beside them: `bar.png` is joined by
      // `bar.png.json`, also when the list is empty.
      if (file.includes('/e2e-shots/')) {
        const degraded = await degradedMarks(window, deps)
        writeFileSync(`${file}.json`, JSON.stringify({ degraded }, null, 2))
      }
      return image.getSize()
    },

    // Without `end` the selection closes at `start`: a `start` of 4 alone gives a caret at 4, and
    // neither gives one at 0.
    target: ({ app: posed, text: content, secure, start, end }) =>
      target.pose(posed as Partial<PosedApp>, {
        text: text(content),
        secure: secure === true,
        start: number(start, 0),
        end: number(end, number(start, 0)),
      }),
    targetRead: () => target.read(),
    targetClose: () => target.close(),
    richTarget: () => target.poseRich(),
    richRead: () => target.readRich(),
  }

  return (name, args) => {
    // The check for own members keeps inherited names such as `toString` from being run as
    // commands.
    const command = Object.hasOwn(commands, name) ? commands[name] : undefined
    if (!command) throw new Error(`unknown test command ${name}`)
    // A promise is returned as it is; the caller awaits it, so late failures are answered too.
    return command(args)
  }
}

/** What was out of order while a picture was taken, so that nobody takes the picture for the usual state. */
async function degradedMarks(window: BrowserWindow, { helper, account }: TestCommandDeps): Promise<string[]> {
  // The page itself marks what is degraded, through `data-degraded` attributes; these come after
  // the marks for the helper and the service.
  const marks = await window.webContents.executeJavaScript(
    `[...document.querySelectorAll('[data-degraded]')].map((it) => it.dataset.degraded)`,
  )
  return [
    ...(helper.state === 'ready' ? [] : [`the helper is ${helper.state}`]),
    ...(account()?.offline ? ['the service is unreachable'] : []),
    ...marks,
  ]
}
