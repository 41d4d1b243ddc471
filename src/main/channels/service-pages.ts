/*
 * Serves pages that work with the account's service, and with the computer's own calendar. Most
 * handlers run inside meCall: input that needs parsing is parsed before the request goes out
 * through the account, and an error anywhere on the way reaches the page as a refusal with one
 * sentence. The computer's calendar goes through the helper instead, and its last known status
 * lives in the shared localCalendar object, which these handlers read and change. The account and
 * the service address are asked for at each use, so a handler works with the current ones.
 */
import { ToolConnectionList } from '@ravvel/contract/ai-tools'
import { CalendarConnect, CalendarState } from '@ravvel/contract/calendar'
import {
  CategoryInstructions,
  CategoryInstructionsInput,
  CategoryInstructionsList,
  CustomStyleTry,
  CustomStyleTryResult,
  StyleCategory,
} from '@ravvel/contract/styles'
import { t } from '../../shared/i18n'
import type { AppleCalendarState } from '../../shared/records/calendar'
import { recordIn, servicePath } from '../account/call'
import type { AccountManager } from '../account/manager'
import type { HelperManager } from '../helper/manager'
import type { Outside } from '../launch/outside'
import { connectWay } from '../notes/ai-tools'
import { serviceRoot } from '../service/client'
import type { Answers } from './answer'
import { meCall } from './service-call'

export interface ServicePageDeps {
  account(): AccountManager
  isSignedIn(): boolean
  serviceUrl(): string
  outside: Outside
  copy(text: string): Promise<void>
  helper: Pick<HelperManager, 'state' | 'call'>
  localCalendar: LocalCalendar
  /** A calendar came or went: Home and the meeting detector look again. */
  calendarChanged(): void
  platform: string
}

/** The computer's own calendar, as the helper reads it. */
interface LocalCalendar extends AppleCalendarState {
  /** Reads the events again, which also tells the status. */
  refresh(): Promise<void>
}

/**
 * One minute, far longer than a plain call needs, because a person may have to answer the
 * permission request.
 */
const ASK_MS = 60_000
const CALENDAR_PANE = 'x-apple.systempreferences:com.apple.preference.security?Privacy_Calendars'
const UNAVAILABLE: AppleCalendarState = { status: 'unavailable', eventCount: 0 }

/** What the service does for the pages of Style, Sources and AI tools. */
export function servicePageAnswers(deps: ServicePageDeps) {
  const { account, isSignedIn, serviceUrl, outside, copy, helper, platform } = deps
  const { localCalendar, calendarChanged } = deps
  const toolsUrl = () => `${serviceRoot(serviceUrl())}/mcp`
  // Copies just the two plain fields, so the page gets a snapshot and not the live object with its
  // refresh method.
  const calendarState = (): AppleCalendarState => ({
    status: localCalendar.status,
    eventCount: localCalendar.eventCount,
  })

  return {
    styleInstructionsList: () =>
      meCall(async () => {
        const answer = await account().authed('GET', '/v1/styles/instructions')
        return { ok: true as const, categories: recordIn(CategoryInstructionsList, answer).categories }
      }),
    styleInstructionsSave: (_asker, kind, instructions) =>
      meCall(async () => {
        // Parsing throws on an unknown category before the path is used, so only a category from
        // the contract can become part of the address.
        const path = `/v1/styles/instructions/${StyleCategory.parse(kind)}`
        const body = CategoryInstructionsInput.parse({ instructions })
        const answer = await account().authed('PUT', path, body)
        return { ok: true as const, category: recordIn(CategoryInstructions, answer) }
      }),
    styleInstructionsTry: (_asker, input) =>
      meCall(async () => {
        const answer = await account().authed('POST', '/v1/styles/custom/try', CustomStyleTry.parse(input))
        return { ok: true as const, result: recordIn(CustomStyleTryResult, answer) }
      }),

    calendarGet: () =>
      meCall(async () => {
        const answer = await account().authed('GET', '/v1/calendar')
        const { configured, connected, account: name } = recordIn(CalendarState, answer)
        return { ok: true as const, configured, connected, account: name }
      }),
    calendarConnect: () =>
      meCall(async () => {
        const answer = await account().authed('POST', '/v1/calendar/connect')
        // The answer says that the address was handed over to be opened, not that a calendar is
        // connected. The page learns that from calendarGet.
        await outside.openFromService(recordIn(CalendarConnect, answer).url)
        return { ok: true as const }
      }),
    calendarDisconnect: () =>
      meCall(async () => {
        await account().authed('DELETE', '/v1/calendar')
        // Runs only once the service has removed the calendar: a refusal throws past this line,
        // and nobody looks again for nothing.
        calendarChanged()
        return { ok: true as const }
      }),
    async calendarAppleStatus() {
      // While the helper isn't ready, the page gets the last known status without a new reading.
      if (helper.state === 'ready') await localCalendar.refresh()
      return calendarState()
    },
    async calendarConnectApple() {
      if (helper.state !== 'ready') return UNAVAILABLE
      // A failed call counts as no answer. It says nothing about permission, so localCalendar
      // keeps its status and isn't marked as denied.
      const answer = await helper.call('requestCalendarPermission', {}, ASK_MS).catch(() => null)
      if (!answer) return UNAVAILABLE
      if (answer.status === 'authorized') {
        // The events are read before the others are told, so that they find the new ones when they
        // look again.
        await localCalendar.refresh()
        calendarChanged()
        return calendarState()
      }
      // Whatever answer isn't 'authorized' counts as denied. The shared object is changed, so a
      // later snapshot without a refresh says the same.
      Object.assign(localCalendar, { status: 'denied', eventCount: 0 })
      if (platform === 'darwin') void outside.open(CALENDAR_PANE)
      return calendarState()
    },

    toolsList: () =>
      meCall(async () => {
        // Answers before any request, so a signed-out person reads a sentence written for this
        // page.
        if (!isSignedIn()) return { ok: false as const, message: t('main.tools.signInRequired') }
        const answer = await account().authed('GET', '/v1/tools/connections')
        return {
          ok: true as const,
          connections: recordIn(ToolConnectionList, answer).connections,
          mcpUrl: toolsUrl(),
        }
      }),
    toolsRemove: (_asker, id) =>
      meCall(async () => {
        await account().authed('DELETE', servicePath`/v1/tools/connections/${String(id)}`)
        return { ok: true as const }
      }),
    async toolsConnect(_asker, tool) {
      const way = connectWay(String(tool), toolsUrl())
      // The text is copied first, so it is ready to paste when the other place opens. There is no
      // meCall here: a failed copy rejects and nothing is opened.
      await copy(way.copy)
      if (way.open) await outside.open(way.open)
      return { ok: true, finish: way.finish, command: way.command }
    },
  } satisfies Answers
}
