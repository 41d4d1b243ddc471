import type { HelperAnswer } from '@ravvel/contract/helper'
import type { HelperLink } from '../helper/manager'
import { MAX_RECORDING_SECONDS } from './bar'
import {
  codeOf,
  type Desk,
  type DictationContext,
  type Focus,
  note,
  readFocus,
  readSelected,
} from './context'
import { type DictationState, isOnlyPress } from './machine'
import { stopLeftOut } from './uploads'

const RESTART_MS = 10_000
const STEP_MS = 2000
/**
 * An application that hangs for half a minute still takes the text. And on some desktops it waits for as long as the
 * person holds the key of their next dictation.
 */
const INSERT_MS = 45_000 + MAX_RECORDING_SECONDS * 1000
const TYPE_MS = 30_000
const COPY_MS = 5000
/** How long the application that was dictated into may take to come back to the front. */
const FRONT_WAIT_MS = 200
const FRONT_POLL_MS = 25
const MOST_LOOKS = 5
/** After so long, a press has become something. */
const LONGEST_TAP_MS = 400
const TEST_PASTE_MS = 60
const CORRECTIONS = { windowMs: 90_000, pollMs: 500, idleMs: 4000 }

type Landing = 'pasted' | 'retyped' | 'copied'

interface Insertion {
  text: string
  /** Return is pressed after it. */
  submit?: boolean
  /** Where the cursor is now, wherever it was at the press. */
  anywhere?: boolean
}

/** How the text ends that landed last, and in which application, where its full stop was left out. */
interface OpenEnd {
  ending: string
  stop: string
  pid?: number
}

/**
 * Puts a text where it was dictated, and believes only what can be proved. A text that may not have landed is
 * on the clipboard, and the person is told.
 */
export class Inserter {
  /** Test runs: stands for the paste keys. */
  testPaste: (() => unknown) | null = null
  /** The dictation whose text was copied last. */
  private copied: string | null = null
  private open: OpenEnd | null = null

  constructor(private readonly desk: Desk) {}

  private get helper(): HelperLink {
    return this.desk.deps.helper
  }

  async insert(context: DictationContext, insertion: Insertion): Promise<void> {
    const { id, practice } = context
    const state = this.desk.stateOf(id)
    if (practice) {
      if (practice !== this.desk.practice || state.kind !== 'inserting') return
      practice.onText(state.text)
      return this.desk.dispatch({ type: 'inserted', id })
    }
    try {
      await this.place(context, insertion)
    } catch (error) {
      if (!this.isCurrent(context)) return
      let code = codeOf(error)
      if (code === 'permissionDenied' && this.desk.deps.bundleChanged()) code = 'appUpdated'
      this.note(context, `failed: ${code}`)
      this.desk.dispatch({ type: 'insertFailed', id, code })
    }
  }

  private async place(context: DictationContext, insertion: Insertion): Promise<void> {
    const { id } = context
    await this.helperReady()
    // The key that is down may go to another window with the next one, so the focus is read afterwards.
    await this.untilPressed(context)
    const front = await this.frontOf(context)
    if (!this.isCurrent(context)) return
    const isNowhere = front.element === undefined && (await this.desk.deps.isNowhere())
    const moved =
      (insertion.anywhere ? null : movedFrom(context, front)) ??
      (await this.otherSelection(context)) ??
      (isNowhere ? 'no field' : null)
    if (!this.isCurrent(context)) return
    if (moved && !this.desk.tuning.insertRoute) {
      this.desk.deps.log(`dictation ${id}: the cursor is no longer where it was dictated (${moved}); copied`)
      await this.copy(context, insertion.text)
      return this.landed(context, 'copied: moved', front)
    }

    const text = await this.afterStop(context, insertion.text)
    if (!this.isCurrent(context)) return
    let submitted = this.wantsReturn(context)
    const how = await this.put(context, { ...insertion, text, submit: submitted })
    this.open = how === 'copied' ? null : openEnd(this.desk.stateOf(id), front)
    if (how === 'copied') return this.landed(context, how, front)
    if (!submitted) await this.untilPressed(context)
    if (!submitted && this.wantsReturn(context)) {
      // The second tap came while the text was on its way.
      await this.helper.call('pressReturn', {}, STEP_MS).catch(() => {})
      submitted = true
    }
    if (!submitted && !context.secure && context.feature !== 'edit') {
      const watch = { id, pasted: insertion.text, ...CORRECTIONS }
      this.helper.call('watchPostPaste', watch, STEP_MS).catch(() => {})
    }
    this.landed(context, how, front)
  }

  /** A helper that died during the dictation is back in a moment. */
  private async helperReady(): Promise<void> {
    let callOff = () => {}
    const patience = new Promise<void>((resolve) => {
      callOff = this.desk.clock.after(RESTART_MS, resolve)
    })
    await Promise.race([this.desk.deps.helper.whenReady(), patience])
    callOff()
  }

  /** The focus, once the target is back in front: a click on the bar puts this application there. */
  private async frontOf(context: DictationContext): Promise<Focus> {
    const { deps, clock } = this.desk
    const pid = context.app?.pid
    let front = await this.look(context)
    if (front.app?.pid !== deps.selfPid || !pid || pid === deps.selfPid) return front
    await this.helper.call('activateApp', { pid }, STEP_MS)
    const until = clock.now() + FRONT_WAIT_MS
    do {
      await new Promise<void>((resolve) => {
        clock.after(FRONT_POLL_MS, resolve)
      })
      if (!this.isCurrent(context)) return front
      front = await this.look(context)
    } while (front.app?.pid === deps.selfPid && clock.now() < until)
    return front
  }

  /** A busy computer may answer only the next question. */
  private async look(context: DictationContext, looks = MOST_LOOKS): Promise<Focus> {
    try {
      return await readFocus(this.desk.deps, 0)
    } catch (error) {
      if (codeOf(error) !== 'timeout' || looks === 1 || !this.isCurrent(context)) throw error
      return this.look(context, looks - 1)
    }
  }

  /** Casual texts end without their full stop. When another one follows, it is made up for. */
  private async afterStop({ feature }: DictationContext, text: string): Promise<string> {
    const { open } = this
    if (!open || feature === 'edit' || !/^[\p{L}\p{N}]/u.test(text)) return text
    const front = await readFocus(this.desk.deps, 200).catch(() => null)
    if (front?.app?.pid !== open.pid) return text
    const { before = '', selected, after = '' } = front?.text ?? {}
    const follows = before.endsWith(open.ending) && !selected && /^\s*(?:\n|$)/.test(after)
    return follows ? `${open.stop}${text}` : text
  }

  /** Beside anything but the text that it was made from, an edit would stand there twice. */
  private async otherSelection(context: DictationContext): Promise<string | null> {
    if (context.feature !== 'edit') return null
    const wholeField = context.editWholeField === true
    const [before, now] = await Promise.all([
      context.selection,
      readSelected(this.desk.deps, wholeField).catch(() => null),
    ])
    const isSame = before?.ok && now?.text === before.text && (now.wholeField === true) === wholeField
    return isSame ? null : 'another selection'
  }

  private async put(context: DictationContext, { text, submit }: Insertion): Promise<Landing> {
    const { deps, tuning } = this.desk
    const { log } = deps
    if (!deps.canSendKeys() || tuning.insertRoute) {
      await this.copy(context, text)
      return 'copied'
    }
    const wholeField = context.feature === 'edit' && context.editWholeField
    const thenReturn = submit ? { submit } : {}
    const paste = this.testPaste
    if (paste) this.desk.clock.after(TEST_PASTE_MS, paste)
    const how = { ...(paste && { post: false }), ...(wholeField && { selectAll: true }), ...thenReturn }
    const answer = await this.helper.call('insert', { text, ...how }, INSERT_MS)
    if (answer.read === true) return 'pasted'
    if (answer.route === 'type' && typeof answer.steps === 'number') return 'retyped'
    const change = changeOf(answer)
    if (answer.verified === true || hasLanded(change, text, context.replaces)) return 'pasted'

    const target = answer.app?.bundleId
    // Text of the same length in the place of other text looks just like nothing at all.
    if (change === 0 && !context.replaces) {
      log(`dictation ${context.id}: the paste into ${target} changed nothing; typing it as keys`)
      const again = { text, route: 'type', ...thenReturn } as const
      const typed = await this.helper.call('insert', again, TYPE_MS).catch(() => null)
      if (typed && hasLanded(changeOf(typed), text)) return 'retyped'
    }
    log(`dictation ${context.id}: the text could not be proved in ${target}; it is on the clipboard`)
    await this.copy(context, text)
    return 'copied'
  }

  private async copy(context: DictationContext, text: string): Promise<void> {
    context.copied = text
    this.copied = context.id
    await this.helper.call('insert', { text, route: 'copy' }, COPY_MS)
  }

  /** The person is about to read that they can paste it, and a later text may have been copied since. */
  copyAgain(context: DictationContext): void {
    if (context.copied && this.copied !== context.id) this.copy(context, context.copied).catch(() => {})
  }

  private landed(context: DictationContext, outcome: Landing | 'copied: moved', front: Focus): void {
    if (!this.isCurrent(context)) return
    this.note(context, outcome, front)
    const copied = outcome.startsWith('copied')
    this.desk.dispatch({ type: 'inserted', id: context.id, ...(copied && { copied: true }) })
  }

  private note(context: DictationContext, outcome: string, front?: Focus): void {
    const bundleId = front?.app?.bundleId ?? context.app?.bundleId
    note(context, { landedAt: this.desk.clock.now(), outcome, bundleId })
  }

  private isCurrent({ id }: DictationContext): boolean {
    const state = this.desk.stateOf(id)
    return state.kind === 'inserting' && state.id === id
  }

  private wantsReturn(context: DictationContext): boolean {
    const state = this.desk.stateOf(context.id)
    return this.isCurrent(context) && state.kind === 'inserting' && state.autoSubmit === true
  }

  /** The key that is down may still type a character, begin a dictation, or ask for Return. */
  private async untilPressed({ id }: DictationContext): Promise<void> {
    const { clock } = this.desk
    const until = clock.elapsed() + LONGEST_TAP_MS
    const isOpen = () => {
      const state = this.desk.stateOf(id)
      return isOnlyPress(this.desk.state) || (state.kind === 'inserting' && state.autoSubmit === 'down')
    }
    while (isOpen() && clock.elapsed() < until) {
      await new Promise<void>((resolve) => void clock.after(FRONT_POLL_MS, resolve))
    }
  }
}

function openEnd(state: DictationState, { app }: Focus): OpenEnd | null {
  if (state.kind !== 'inserting' || state.feature === 'edit') return null
  const stop = stopLeftOut(state.text)
  if (!stop) return null
  const ending = state.text.formatted.split('\n').at(-1)!.slice(-40)
  return { ending, stop: stop === '.' ? '. ' : stop, pid: app?.pid }
}

/** How the cursor left the place of the press, if it did. */
function movedFrom({ app, element }: DictationContext, front: Focus): string | null {
  if (app?.pid && front.app?.pid !== app.pid) {
    return `app ${app.bundleId ?? '?'} → ${front.app?.bundleId ?? '?'}`
  }
  const other = element !== undefined && front.element !== undefined && front.element !== element
  return other ? `field ${element} → ${front.element}` : null
}

/** By how much the field grew; null when the helper couldn't measure it. */
function changeOf({ lengthBefore, lengthAfter }: HelperAnswer<'insert'>): number | null {
  return typeof lengthBefore === 'number' && typeof lengthAfter === 'number'
    ? lengthAfter - lengthBefore
    : null
}

/** A field that grew has taken the text; one whose selection was longer than the text shrinks by the rest. */
function hasLanded(change: number | null, text: string, replaces = 0): boolean {
  if (change === null || change === 0) return false
  return change > 0 || change === text.length - replaces
}
