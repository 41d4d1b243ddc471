/*
 * Builds the settings and the canned answers behind the Settings pages of the gallery. The query
 * string and the platform choose the starting state. Small builders return handlers keyed by
 * request name, and `settingsAnswers` spreads them into one object next to its own. State that has
 * to change, such as the connections, the deletion date and the calendar, lives in closures, so it
 * lasts as long as the object built around it. The update check and the microphone test also
 * report through `push`.
 */
import type { ToolConnection } from '@ravvel/contract/ai-tools'
import { t } from '../../shared/i18n'
import type { PublicSettings } from '../../shared/records/settings'
import type { KeyboardInfo } from '../../shared/records/setup'
import { defaultHotkeyForPlatform, defaultShortcutsForPlatform } from '../../shared/shortcuts'
import type { Answers, FakeBridge } from './fake-bridge'

/** `?settings={"language":"de"}` changes what is set. */
export const madeUpSettings = (wish: URLSearchParams, platform: string) =>
  ({
    hotkey: defaultHotkeyForPlatform(platform),
    shortcuts: defaultShortcutsForPlatform(platform),
    accent: wish.get('accent') ?? 'mono',
    appearance: 'system',
    uiLanguage: 'en',
    setupDone: true,
    usageAnalytics: false,
    dismissedMobilePromo: false,
    microphone: null,
    language: null,
    translateInto: 'en',
    keepHistory: 'forever',
    voice: 'ada',
    openAtLogin: true,
    openAtLoginStatus: 'enabled',
    minimizeToTray: true,
    soundEffects: true,
    meetingNotifications: true,
    scheduledMeetingNotifications: true,
    autoDetectedMeetingNotifications: true,
    autoStartCalendarMeetings: false,
    silencedMeetingApps: [],
    sendNotesToAttendees: true,
    autoLearnDictionary: true,
    training: true,
    devControls: true,
    hasDeviceKey: false,
    fakeService: false,
    serviceUrl: 'http://localhost:8790',
    ...JSON.parse(wish.get('settings') ?? '{}'),
  }) as PublicSettings

const MICROPHONES = [
  { uid: 'built-in', name: 'Built-in microphone', default: true },
  { uid: 'desk', name: 'Desk microphone', default: false },
]

/**
 * Spreading `false` adds nothing, so `linux` is a key on that platform alone: `win32` gives `{
 * kind: 'pc', layout: 'ansi' }`.
 */
const usualKeyboard = (platform: string): KeyboardInfo => ({
  kind: platform === 'darwin' ? 'macbook' : 'pc',
  layout: 'ansi',
  ...(platform === 'linux' && { linux: true }),
})

const WHO = 'mira.lindqvist@example.com'

/** Somebody who has connected Claude, also to read dictations. */
function toolAnswers(): Answers {
  // The id is made from the name, so names must differ: `toolsRemove` filters by id and would drop
  // both of a pair.
  const connection = (name: string): ToolConnection => ({
    id: `c-${name}`,
    client: { name, uri: null, logoUri: null },
    scopes: ['notes:read', 'vocabulary:read', 'dictations:read'],
    summary: 'can read notes, words and dictations',
    workspaceId: 'w-north',
    connectedAs: WHO,
    createdAt: 0,
    lastUsedAt: null,
  })
  // Two clients of one tool, which the page has to gather into one row. A removal puts a new array
  // here, so a list handed out earlier stays as it was.
  let connections = [connection('Claude'), connection('Claude Desktop')]
  return {
    toolsList: () => ({ ok: true, connections, mcpUrl: 'https://api.example.com/mcp' }),
    toolsRemove(id) {
      connections = connections.filter((it) => it.id !== id)
      return { ok: true }
    },
    toolsConnect(tool) {
      // `gemini` gives `gemini mcp add --transport http ravvel …`. For a tool other than `gemini`
      // and `agents` the answer has no `command` key at all.
      const command = `${tool} mcp add --transport http ravvel https://api.example.com/mcp`
      const isCommand = tool === 'gemini' || tool === 'agents'
      return { ok: true, finish: 'Finish connecting there', ...(isCommand && { command }) }
    },
  }
}

function accountAnswers(): Answers {
  // Null means that no deletion is set. `meSchedule` and `meKeep` write it, and `meDeletion` reads
  // it when the page asks again.
  let deleteAt: number | null = null
  return {
    meDeletion: () => ({ ok: true, deleteAt, blockers: [] }),
    meSchedule() {
      // Two days in milliseconds: 2 × 86,400,000 = 172,800,000.
      deleteAt = Date.now() + 2 * 86_400_000
      return { ok: true, deleteAt }
    },
    meKeep() {
      deleteAt = null
      return { ok: true }
    },
    meExport: () => ({ ok: true, message: 'We’re preparing your data.' }),
    meWeb: () => ({ ok: true }),
  }
}

function dataAnswers(): Answers {
  const found = { source: 'wispr_flow' as const, detectedPath: '/there' }
  // 212 words are on offer here while a run reports 208, so a receipt can be told from the offer.
  const counts = { dictionaryCount: 212, snippetsCount: 9, notesCount: 0, historyCount: 4830 }
  return {
    settingsTraining: () => ({ training: true, pendingOptOut: false, unavailable: false }),
    dataImportWords: () => ({ ok: true, count: 42 }),
    // `ok` is false here too; `cancelled` is what tells it from a failure.
    dataExport: () => ({ ok: false, message: t('main.export.cancelled'), cancelled: true }),
    dataDeleteHistory: () => ({ ok: true, count: 60 }),
    competitorImportDetect: () => ({
      sources: [{ ...found, ...counts }],
      needsFolderPick: false,
      available: true,
    }),
    competitorImportPickFolder: () => ({ ok: true, cancelled: false, sources: [] }),
    // The counts follow the ticks: without `includeHistory` it is 208 words, 9 snippets and 0
    // dictations.
    competitorImportRun: ({ source, ...wanted }) => ({
      ok: true,
      source,
      wordsImported: wanted.includeDictionary ? 208 : 0,
      snippetsImported: wanted.includeSnippets ? 9 : 0,
      notesImported: 0,
      historyImported: wanted.includeHistory ? 4830 : 0,
    }),
  }
}

function aboutAnswers(push: FakeBridge['push']): Answers {
  const version = '1.4.2'
  return {
    appStatus: () => ({ version, helper: 'ready', hotkey: 'active', store: 'core', service: 'real' }),
    updateCurrentNotes: () => ({ version, notes: ['Longer notes open at once', 'Four new voices'] }),
    updateCheck() {
      // Pushed as well as returned, so that listeners to `updateChanged` hear the same state as
      // the one who asked.
      const state = { state: 'upToDate', version, checkedAt: Date.now() } as const
      push('updateChanged', state)
      return state
    },
  }
}

/** What the pages of Settings ask, besides the settings themselves. */
export function settingsAnswers(wish: URLSearchParams, platform: string, push: FakeBridge['push']): Answers {
  // Kept outside the handlers so that a disconnection lasts. The cast leaves room for the null
  // that comes with it.
  const calendar = { configured: true, connected: true, account: WHO as string | null }
  let test: ReturnType<typeof setInterval> | undefined
  return {
    // `?keyboard={"kind":"apple","layout":"jis"}` is another one than usual.
    keyboardInfo: () => JSON.parse(wish.get('keyboard') ?? 'null') ?? usualKeyboard(platform),
    settingsDevices: () => (wish.get('microphones') === 'none' ? [] : MICROPHONES),
    settingsLanguages: () => [
      { code: 'en', name: 'English', nativeName: 'English' },
      { code: 'de', name: 'German', nativeName: 'Deutsch' },
      { code: 'ja', name: 'Japanese', nativeName: '日本語' },
    ],
    ...toolAnswers(),
    ...accountAnswers(),
    ...dataAnswers(),
    ...aboutAnswers(push),
    calendarGet: () => ({ ok: true, ...calendar }),
    // Changes nothing by itself. A test finishes the connecting by replacing `calendarGet` and
    // pushing `calendarChanged`.
    calendarConnect: () => ({ ok: true }),
    calendarDisconnect() {
      Object.assign(calendar, { connected: false, account: null })
      return { ok: true }
    },
    calendarAppleStatus: () => ({ status: 'notDetermined', eventCount: 0 }),
    calendarConnectApple: () => ({ status: 'authorized', eventCount: 12 }),
    micTestStart(probeId) {
      const speak = () => {
        // Swings between 0.05 and 0.65, as the sine runs from −1 to 1. One wave takes 2π × 180,
        // about 1131 ms, or some 11 pushes.
        const level = 0.35 + 0.3 * Math.sin(performance.now() / 180)
        push('micTestState', { probeId, state: { phase: 'testing', level, quiet: false } })
      }
      // There is room for one timer, so a test has to be stopped before the next one starts.
      test = setInterval(speak, 100)
      return null
    },
    micTestStop(probeId) {
      // With the timer gone, no `testing` can follow the `idle`. A stop without a start clears
      // nothing and still pushes `idle`.
      clearInterval(test)
      push('micTestState', { probeId, state: { phase: 'idle' } })
    },
  }
}
