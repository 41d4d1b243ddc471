/*
 * Translates between the application and a core handle: calls get the current scope added, and the
 * handle's rows come back in the application's own shapes. Words, snippets, dictations and listen
 * items are listed in the workspace that is picked at the moment of the call, while styles and
 * settings depend on the person alone. Most changes run through one private method that reports
 * them after they succeed. Some handle methods are optional, and then a fallback, a null or no
 * action takes their place. Long lists are read page by page up to a bound.
 */
import type {
  CompetitorChoice,
  CompetitorReport,
  CoreHandle,
  CoreHomeSummary,
  CorePage,
  CorePageRequest,
  CoreSnippetRow,
  CoreStyleRow,
  CoreTimeSaved,
  CoreWordRow,
  DictationDetails,
  DictationInput,
  DictationRange,
  DictationRow,
  DictationSums,
  ListenGroup,
  ListenItemRow,
  ListenListRow,
  Scope,
} from '@ravvel/contract/core-module'
import { DEVICE_PROFILE_KEY, profileKind } from '@ravvel/contract/device-profile'
import type { Whole } from '@ravvel/contract/record'
import { StyleCategory } from '@ravvel/contract/styles'
import { t } from '../../shared/i18n'
import type {
  HistoryItem,
  HistoryPage,
  HistoryPageRequest,
  HistorySources,
} from '../../shared/records/history'
import type {
  SnippetRow,
  StyleFormatting,
  StyleKind,
  StyleOptions,
  StyleRow,
  StyleTone,
  Visibility,
  WordRow,
} from '../../shared/records/library'
import { MOST_WORDS } from '../service/metadata'
import {
  parseOptions,
  parseStyleFormatting,
  STYLE_FORMATTING_SETTING_KEY,
  serializeStyleFormatting,
} from './style-texts'

/** A dictation to keep; a style kind that we don't know is left out, not refused. */
export interface HistoryInput
  extends DictationDetails,
    Pick<HistoryItem, 'formatted' | 'raw' | 'durationMs'> {
  /** Now, unless it was spoken earlier. */
  createdAt?: number
}

/** `before`: only dictations made earlier than this. */
export interface HistoryRequest extends HistoryPageRequest {
  before?: number
}

export interface AccountSetting {
  /** The value that holds on every device. */
  accountValue: string | null
  /** The value that an older version stored for one device. */
  legacyDeviceValue: string | null
  /**
   * The rows that setAccountSetting deletes; rows without an id can't be listed here.
   */
  deviceRowIds: string[]
}

/**
 * What a store works with. until() and inEachWorkspace() copy it and replace single members, so
 * copies share the handle and onWrite.
 */
export interface CoreStoreDeps {
  handle: CoreHandle
  /** The workspace picked in the switcher; null for the person's own. */
  workspace(): string | null
  /**
   * Called once after a change has succeeded; a change that throws doesn't get here.
   */
  onWrite?(): void
  /** The store refuses every call once this has aborted. */
  until?: AbortSignal
}

const GRID_DAYS = 731
const PAGE = 50
const LARGEST_PAGE = 200
const ROWS_AT_ONCE = 500
const MOST_ROWS = 5000

/** The application's view of one database file. */
export class CoreStore {
  readonly kind = 'core'

  constructor(private readonly deps: CoreStoreDeps) {}

  /**
   * The class reaches the database through this getter, so a store whose signal has aborted throws
   * the signal's reason before the handle is touched. Code that used deps.handle directly would
   * lose that.
   */
  get handle(): CoreHandle {
    this.deps.until?.throwIfAborted()
    return this.deps.handle
  }

  /** The same store in the workspace that is open now, for as long as `signal` doesn't abort. */
  until(signal: AbortSignal): CoreStore {
    // The workspace is read once, here. The copy's callback returns that id, so a later change in
    // the switcher doesn't move work that is under way.
    const { workspaceId } = this.scope()
    return new CoreStore({ ...this.deps, workspace: () => workspaceId, until: signal })
  }

  /** The same store in each workspace where the person has dictated. */
  inEachWorkspace(): CoreStore[] {
    const { ownerId, workspaceId } = this.scope()
    // A handle that can't name the workspaces leaves just the current one.
    const workspaces = this.handle.dictationWorkspaces?.(ownerId) ?? [workspaceId]
    return workspaces.map((id) => new CoreStore({ ...this.deps, workspace: () => id }))
  }

  /** The workspace that the person works in. Styles and settings follow the person into every workspace. */
  scope(): Scope {
    const own = this.handle.localScope()
    // Null falls back to the person's own workspace, so a scope has a workspace even when none is
    // picked.
    return { ...own, workspaceId: this.deps.workspace() || own.workspaceId }
  }

  me(): string {
    return this.scope().ownerId
  }

  /**
   * The handle answers synchronously; being async turns a refusal into a rejected promise instead
   * of a throw at the call.
   */
  async add(input: HistoryInput): Promise<HistoryItem> {
    return historyItem(this.write(() => this.handle.addDictation(this.scope(), dictationInput(input))))
  }

  /**
   * Reads a single page and drops its cursor, so more than `limit` dictations are cut off without
   * a sign.
   */
  async list(limit = 500): Promise<HistoryItem[]> {
    return this.handle.listDictations(this.scope(), { limit }).items.map(historyItem)
  }

  async page({ limit, cursor, query: given = '', before }: HistoryRequest): Promise<HistoryPage> {
    const page = pageRequest(historyPageSize(limit), cursor)
    const query = given.trim()
    // A blank query is trimmed to nothing and gets the plain list, as does a handle without a
    // search. Only the plain list takes `before`.
    const found =
      (query && this.handle.searchDictationsPage?.(this.scope(), query, page)) ||
      this.handle.listDictations(this.scope(), before === undefined ? page : { ...page, before })
    return { items: found.items.map(historyItem), nextCursor: found.nextCursor ?? null }
  }

  /**
   * Null stands for a failed read as well as for a row that is still there but marked as deleted.
   */
  async get(id: string): Promise<HistoryItem | null> {
    const row = orNull(() => this.handle.getDictation(id))
    return row && !row.deletedAt ? historyItem(row) : null
  }

  /**
   * Takes one call for all ids where the handle has it, otherwise one for each. Either way onWrite
   * hears of it once.
   */
  async delete(...ids: string[]): Promise<void> {
    this.write(() => {
      if (this.handle.deleteDictations) this.handle.deleteDictations(ids)
      else for (const id of ids) this.handle.deleteDictation(id)
    })
  }

  /** Those that a first sync has yet to bring are deleted as they come. */
  deleteComing(): void {
    // Goes past write(), so onWrite isn't told.
    this.handle.deleteComingDictations?.(this.scope())
  }

  /**
   * The vocabulary of a dictation: every word once, in the person's own spelling where there are several. Of too many,
   * the person's own and the newest stay.
   */
  async words(): Promise<string[]> {
    const words = this.personalFirst((scope) => readAll((page) => this.handle.listWords(scope, page)))
    // The order of these steps matters. Which spelling wins and which words survive the cut both
    // depend on the order from personalFirst, so the alphabetical sort has to come last.
    return firstOfEach(words, ({ text }) => text.toLowerCase())
      .slice(0, MOST_WORDS)
      .map(({ text }) => text)
      .sort((a, b) => a.localeCompare(b))
  }

  /**
   * The account's value wins; a device's value answers only where the account has none.
   */
  async getSetting(key: string): Promise<string | null> {
    const { accountValue, legacyDeviceValue } = this.inspectAccountSetting(key)
    return accountValue ?? legacyDeviceValue
  }

  async setSetting(key: string, value: string): Promise<void> {
    this.setAccountSetting(key, value)
  }

  sources(): HistorySources {
    const rows = this.handle.settingsOfEveryDevice?.(this.me(), DEVICE_PROFILE_KEY) ?? []
    // Rows without a device or with a kind that profileKind doesn't recognize are dropped. Should
    // a device occur twice, the later row wins in Object.fromEntries.
    const kinds = rows.flatMap(({ deviceId, value }) => {
      const kind = profileKind(value)
      return deviceId && kind ? [[deviceId, kind] as const] : []
    })
    return {
      thisDeviceId: this.handle.localIdentity().deviceId,
      thisKind: thisKind(),
      kinds: Object.fromEntries(kinds),
    }
  }

  /** Tells the person's other devices what kind of computer this is. */
  publishDeviceProfile(): void {
    const { deviceId } = this.handle.localIdentity()
    const profile = JSON.stringify({ kind: thisKind() })
    const rows = this.handle.settingsOfEveryDevice?.(this.me(), DEVICE_PROFILE_KEY)
    // Without the list nobody can tell whether the profile is stored already, so nothing is
    // written. An unchanged profile is skipped too, which keeps repeated calls from reporting a
    // write each time.
    if (!rows || rows.some((row) => row.deviceId === deviceId && row.value === profile)) return
    this.write(() => this.handle.setSetting(this.me(), DEVICE_PROFILE_KEY, profile, true))
  }

  /**
   * Splits the rows of one key into the account's, which has no deviceId, and those of single
   * devices. A handle without listSettings gives at most the one row that getSetting finds.
   */
  inspectAccountSetting(key: string): AccountSetting {
    const rows =
      this.handle.listSettings?.(this.me()).filter((row) => row.key === key) ??
      [this.handle.getSetting(this.me(), key)].filter((row) => row != null)
    const deviceRows = rows.filter(({ deviceId }) => deviceId)
    return {
      accountValue: rows.find(({ deviceId }) => !deviceId)?.value ?? null,
      legacyDeviceValue: deviceRows[0]?.value ?? null,
      deviceRowIds: deviceRows.flatMap(({ id }) => id || []),
    }
  }

  /** Also removes what older versions stored for single devices, which would hide the new value there. */
  setAccountSetting(key: string, value: string): void {
    // The new value is stored first, so if the handle refuses it, the device rows are still there.
    // Both steps share one write() and are reported once.
    this.write(() => {
      this.handle.setSetting(this.me(), key, value, false)
      const outdated = this.handle.listSettings ? this.inspectAccountSetting(key).deviceRowIds : []
      for (const id of outdated) this.handle.deleteSetting?.(id)
    })
  }

  deleteSettingRow(id: string): void {
    // Asked before write(), so that onWrite stays quiet when the handle can't delete settings.
    if (this.handle.deleteSetting) this.write(() => this.handle.deleteSetting?.(id))
  }

  /**
   * Shows the open workspace as it is: equal words in different spellings stay separate, unlike in
   * words().
   */
  listWords(): WordRow[] {
    return readAll((page) => this.handle.listWords(this.scope(), page)).map(wordRow)
  }

  wordCount(): number {
    // Without countWords the list is read instead, so the count is then bounded as readAll is.
    return this.handle.countWords?.(this.scope()) ?? this.listWords().length
  }

  /**
   * A refusal, such as for a duplicate or an overlong word, is thrown to the caller; coreMessage
   * makes a sentence of it.
   */
  addWord(text: string, visibility: Visibility): WordRow {
    return wordRow(this.write(() => this.handle.addWord(this.scope(), text, visibility)))
  }

  editWord(id: string, text: string, visibility: Visibility): WordRow {
    return wordRow(this.write(() => this.handle.updateWord(id, text, visibility)))
  }

  removeWord(id: string): void {
    this.write(() => this.handle.deleteWord(id))
  }

  listSnippets(): SnippetRow[] {
    return readAll((page) => this.handle.listSnippets(this.scope(), page)).map(snippetRow)
  }

  /** One snippet for each phrase, the person's own before a colleague's. */
  snippetsForDictation(): SnippetRow[] {
    const here = this.scope().workspaceId
    const snippets = this.personalFirst((scope) => {
      // The handle's dictation list serves the workspace that is open. When personalFirst also
      // asks for the person's own workspace, that one is read as an ordinary list.
      const rows =
        scope.workspaceId === here
          ? this.handle.snippetsForDictation(scope)
          : readAll((page) => this.handle.listSnippets(scope, page))
      // Sorts a copy. personalFirst filters without reordering, so the phrases stay sorted within
      // each of its groups.
      return rows.toSorted((a, b) => a.phrase.localeCompare(b.phrase))
    })
    // "My Sig" and " my sig" count as one phrase, and the first, the more personal one, stays.
    return firstOfEach(snippets, ({ phrase }) => phrase.trim().toLowerCase()).map(snippetRow)
  }

  addSnippet(phrase: string, expansion: string, visibility: Visibility): SnippetRow {
    return snippetRow(this.write(() => this.handle.addSnippet(this.scope(), phrase, expansion, visibility)))
  }

  editSnippet(id: string, phrase: string, expansion: string, visibility: Visibility): SnippetRow {
    return snippetRow(this.write(() => this.handle.updateSnippet(id, phrase, expansion, visibility)))
  }

  removeSnippet(id: string): void {
    this.write(() => this.handle.deleteSnippet(id))
  }

  listStyles(): StyleRow[] {
    // Uses localScope() and not scope(), which is what makes styles independent of the picked
    // workspace; setStyle has to do the same.
    return this.handle.listStyles(this.handle.localScope()).map(styleRow)
  }

  setStyle(kind: StyleKind, tone: StyleTone, picked: StyleOptions = {}): StyleRow {
    // Options are kept as JSON text, which styleRow parses again on the way out.
    const options = JSON.stringify(picked)
    return styleRow(this.write(() => this.handle.setStyle(this.handle.localScope(), kind, tone, options)))
  }

  getStyleFormatting(): StyleFormatting {
    return parseStyleFormatting(this.storedFormatting())
  }

  setStyleFormatting(formatting: StyleFormatting): StyleFormatting {
    // The stored text goes in as well, because it can hold fields that StyleFormatting lacks, such
    // as a tone, and these have to survive. The answer is parsed from the new text, so the caller
    // sees what a later read will give.
    const text = serializeStyleFormatting(formatting, this.storedFormatting())
    this.setAccountSetting(STYLE_FORMATTING_SETTING_KEY, text)
    return parseStyleFormatting(text)
  }

  /**
   * To be asked before addListen, which relies on the method being there.
   */
  get hasListen(): boolean {
    return this.handle.addListenItem !== undefined
  }

  /** A page without the texts, for lists. */
  listenRows(group: ListenGroup | null, cursor: string | null | undefined, limit: number) {
    const page = pageRequest(limit, cursor)
    const found = this.handle.listListenRows?.(this.scope(), '', group, page)
    if (found) return { items: found.items, nextCursor: found.nextCursor ?? null }
    // Without listListenRows the full items are read and their texts dropped here, so callers get
    // the same shape at a higher cost.
    const { items, nextCursor = null } = this.handle.listListenItems(this.scope(), group, page)
    return { items: items.map(withoutText), nextCursor }
  }

  listListen(): ListenItemRow[] {
    return readAll((page) => this.handle.listListenItems(this.scope(), null, page))
  }

  /**
   * Requires hasListen; on a handle without addListenItem this throws a TypeError.
   */
  addListen(title: string, bodyText: string, sourceUrl: string | null): ListenItemRow {
    return this.write(() => this.handle.addListenItem!(this.scope(), title, bodyText, sourceUrl))
  }

  /**
   * Goes past write(), so a measured length isn't reported as a change.
   */
  setListenBookLength(id: string, words: number, chars: number): void {
    this.handle.setListenBookLength?.(id, words, chars)
  }

  /** Whoever saves a place also says when sync shall take it. */
  setListenPosition(id: string, positionChars: number, finished: boolean): void {
    this.handle.setListenPosition?.(id, positionChars, finished)
  }

  restartListen(id: string): void {
    this.write(() => this.handle.restartListenItem(id))
  }

  renameListen(id: string, title: string): ListenItemRow {
    return this.write(() => this.handle.renameListenItem(id, title))
  }

  deleteListen(id: string): void {
    this.write(() => this.handle.deleteListenItem?.(id))
  }

  /**
   * A read that throws gives null, whatever the reason.
   */
  getListen(id: string): ListenItemRow | null {
    return orNull(() => this.handle.getListenItem(id))
  }

  /**
   * The offset is that of `nowMs` itself, so summer or winter time is the one in force at that
   * moment.
   */
  timeSaved(nowMs: number, gridDays = GRID_DAYS): CoreTimeSaved {
    return this.handle.timeSaved(this.scope(), { nowMs, gridDays, utcOffsetMinutes: utcOffsetMinutes(nowMs) })
  }

  /**
   * Null means that this handle can't add up dictations, which differs from an empty list.
   */
  sumDictations(range: DictationRange): DictationSums[] | null {
    return this.handle.sumDictations?.(this.scope(), range) ?? null
  }

  homeSummary(nowMs: number): CoreHomeSummary | null {
    const request = { nowMs, gridDays: 0, utcOffsetMinutes: utcOffsetMinutes(nowMs) }
    return this.handle.homeSummary?.(this.scope(), request) ?? null
  }

  get hasCompetitorImport(): boolean {
    return this.handle.importCompetitor !== undefined
  }

  async *importCompetitor({ customDir, ...choice }: CompetitorChoice): AsyncGenerator<CompetitorReport> {
    // As this is a generator, the error comes with the first report asked for, not with the call.
    if (!this.handle.importCompetitor) throw new Error('competitor import is unavailable in this core build')
    // Taken once before the import starts, so all of it goes to one person and workspace even if
    // the switcher moves meanwhile.
    const { ownerId: personId, workspaceId } = this.scope()
    const folder = customDir ? { customDir } : {}
    for await (const report of this.handle.importCompetitor({
      ...choice,
      ...folder,
      personId,
      workspaceId,
    })) {
      yield report
      // The caller may have held the report for long, so the signal is checked before the next one
      // is fetched. Throwing here also closes the handle's own iterator.
      this.deps.until?.throwIfAborted()
    }
  }

  close(): void {
    this.handle.close?.()
  }

  /**
   * Reports a change only after `work` has returned; if it throws, onWrite isn't called and the
   * error goes on to the caller. Steps that belong together go into one call, so that they count
   * once.
   */
  private write<T>(work: () => T): T {
    const answer = work()
    this.deps.onWrite?.()
    return answer
  }

  private storedFormatting(): string | null {
    const { accountValue, legacyDeviceValue } = this.inspectAccountSetting(STYLE_FORMATTING_SETTING_KEY)
    return accountValue ?? legacyDeviceValue
  }

  /**
   * The entries that count in the current workspace: first the person's private ones there, then those of their own
   * workspace, last what others share.
   */
  private personalFirst<T extends { visibility: Visibility; ownerId: string }>(
    read: (scope: Scope) => T[],
  ): T[] {
    const here = this.scope()
    const own = this.handle.localScope()
    // Private alone isn't enough: the row must also belong to the local person.
    const isPersonal = (row: T) => row.visibility === 'private' && row.ownerId === own.ownerId
    const rows = read(here)
    // In the person's own workspace `read(own)` would bring the same rows a second time, so it is
    // left out. In a team, shared rows of the own workspace are dropped, and shared rows of the
    // team come last, the person's own among them.
    return [
      ...rows.filter(isPersonal),
      ...(own.workspaceId === here.workspaceId ? [] : read(own).filter(isPersonal)),
      ...rows.filter((row) => !isPersonal(row)),
    ]
  }
}

/** Reads a list to its end, or to 5,000 rows. */
export function readAll<T>(read: (page: CorePageRequest) => CorePage<T>): T[] {
  const rows: T[] = []
  let cursor: string | null | undefined
  do {
    const page = read(pageRequest(ROWS_AT_ONCE, cursor))
    rows.push(...page.items)
    // The bound is checked between pages: full pages of 500 stop after the tenth, while a list of
    // uneven pages can end somewhat above 5,000.
    cursor = page.nextCursor
  } while (cursor && rows.length < MOST_ROWS)
  return rows
}

/**
 * Keeps a page between 1 and 200 rows: 0 becomes 1, 1,000 becomes 200, and no limit gives 50.
 */
export function historyPageSize(limit = PAGE): number {
  return Math.min(LARGEST_PAGE, Math.max(1, limit))
}

/** The sentence that a page shows for a refused write. */
export function coreMessage(error: unknown): string {
  // Also takes thrown values that are no Error. An empty message matches nothing below and gets
  // the general sentence.
  const message = String((error as Error | null)?.message ?? error)
  // The order counts: a refusal that names the range 1 to 10000 also holds the text "1 to 100".
  if (/conflict|already/i.test(message)) return t('main.store.alreadyInList')
  // The lookahead turns away "1 to 10000", where another digit follows the 100.
  if (/1 to 100(?!\d)/.test(message)) return t('main.store.maxShortChars', { count: 100 })
  // Matches the number with and without an underscore.
  if (/10_?000/.test(message)) return t('main.store.maxTextChars', { count: 10_000 })
  if (/invalid/i.test(message)) return t('main.store.invalid')
  if (/not.?found/i.test(message)) return t('main.store.removedElsewhere')
  return t('main.store.saveFailed')
}

/**
 * Leaves the cursor out when there is none, which asks for the first page.
 */
function pageRequest(limit: number, cursor: string | null | undefined): CorePageRequest {
  return cursor ? { limit, cursor } : { limit }
}

/**
 * Renames the texts and fits the rest to the core: a duration of 1499.6 becomes 1500, one of -3.6
 * becomes 0, and an unknown style kind becomes undefined.
 */
export function dictationInput({ raw, formatted, ...rest }: HistoryInput): DictationInput {
  return {
    ...rest,
    rawText: raw,
    formattedText: formatted,
    durationMs: Math.max(0, Math.round(rest.durationMs)),
    styleKind: styleKind(rest.styleKind),
  }
}

/**
 * The core's nulls become undefined, as the application's optional fields expect; an empty
 * deviceId does too.
 */
function historyItem(row: DictationRow): Whole<HistoryItem> {
  return {
    id: row.id,
    formatted: row.formattedText,
    raw: row.rawText,
    appName: row.appName ?? undefined,
    appBundleId: row.appBundleId ?? undefined,
    language: row.language ?? undefined,
    styleKind: styleKind(row.styleKind),
    durationMs: row.durationMs,
    createdAt: row.createdAt,
    audioPath: row.audioPath ?? undefined,
    deviceId: row.deviceId || undefined,
  }
}

/**
 * Returns the kind only if it is among the known ones, so stored rows with a foreign kind are
 * shown without one.
 */
function styleKind(kind: string | null | undefined): StyleKind | undefined {
  return StyleCategory.options.find((known) => known === kind)
}

function wordRow({ id, text, visibility, ownerId, createdAt }: CoreWordRow): WordRow {
  return { id, text, visibility, ownerId, createdAt }
}

function snippetRow({ id, phrase, expansion, visibility, ownerId, createdAt }: CoreSnippetRow): SnippetRow {
  return { id, phrase, expansion, visibility, ownerId, createdAt }
}

/**
 * `set` is true because a row exists only for a style that was stored.
 */
function styleRow({ kind, tone, options }: CoreStyleRow): StyleRow {
  return { kind, tone, picked: parseOptions(options), set: true }
}

/**
 * Keeps the length, in UTF-16 units, so that a list can tell how long an item is without holding
 * its text.
 */
function withoutText({ bodyText, ...row }: ListenItemRow): ListenListRow {
  return { ...row, bodyLength: bodyText.length }
}

function firstOfEach<T>(rows: T[], key: (row: T) => string): T[] {
  const seen = new Set<string>()
  // Set.add returns the set, which is truthy, so the first row of a key is kept and remembered in
  // one expression. The order of `rows` decides who is first.
  return rows.filter((row) => !seen.has(key(row)) && seen.add(key(row)))
}

/**
 * Swallows every error from `read`, including the one that an aborted store throws.
 */
function orNull<T>(read: () => T): T | null {
  try {
    return read()
  } catch {
    return null
  }
}

function thisKind(): 'mac' | 'windows' | 'linux' {
  // Any platform other than macOS and Windows counts as linux.
  return process.platform === 'darwin' ? 'mac' : process.platform === 'win32' ? 'windows' : 'linux'
}

/** Positive east of UTC, where the platform counts the other way. */
function utcOffsetMinutes(at: number): number {
  // Two hours east of UTC the platform says -120, and this gives 120.
  return -new Date(at).getTimezoneOffset()
}
