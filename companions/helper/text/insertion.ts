import { setTimeout as pause } from 'node:timers/promises'
import type { HelperCommands } from '@ravvel/contract/helper'
import type { Keyboard } from '../keys/keyboard'
import { Refusal } from '../lines'
import type { Contents, Desktop, Field, Window } from '../system'
import { apart, fitted } from './spacing'

/** How long a busy application may take to ask for the text that it has been told to paste. */
const READ_MS = 2000
/** How long it may hang before. The keys wait for it, so called a failure too early, the text would land twice. */
const HANG_MS = 30_000
/** How long it may then take to show the text, and how often we look. */
const SHOW_MS = 400
const LOOK_MS = 20
/** How long an application that shows us nothing gets to take in a text before Return follows. */
const UNSEEN_MS = 50
/** Some applications read what they paste twice; the person's own copy comes back after that. */
const GIVE_BACK_MS = 800
/** On a busy computer, more than that may lie between the two, but they go on asking. */
const LONGEST_PASTE_MS = 10_000

export interface Insertion {
  text: string
  selectAll: boolean
  submit: boolean
  /** False when somebody else presses the paste keys. */
  post: boolean
}

type Outcome = HelperCommands['insert']['answer']

/** Puts text into the application in front, and finds out whether it got there. */
export class Inserter {
  /** What the person had copied, if anything, while the clipboard holds what we paste. */
  private kept: Contents | null = null
  private pasted: Contents | null = null
  private stopGivingBack = () => {}
  /** What was inserted last, and how many keys the person had struck by then. */
  private last: { text: string; window: string; strokes: number } | null = null
  private inserted: Promise<unknown> = Promise.resolve()

  constructor(
    private readonly desktop: Desktop,
    private readonly keyboard: Pick<Keyboard, 'strokes' | 'onPasteKey'>,
  ) {}

  /** Leaves the text on the clipboard for the person to paste. */
  async copy(text: string): Promise<Outcome> {
    this.stopGivingBack()
    this.kept = null
    const { clipboard } = this.desktop
    await clipboard.offer(clipboard.contentsOf(text))
    return { route: 'copy', read: false }
  }

  /** What the person had copied comes back now or never. */
  async leave(): Promise<void> {
    this.stopGivingBack()
    const { clipboard } = this.desktop
    if (this.kept && this.pasted && clipboard.offers(this.pasted)) await clipboard.offer(this.kept)
  }

  type(insertion: Insertion): Promise<Outcome> {
    return this.inTurn(() => this.typeNow(insertion))
  }

  paste(insertion: Insertion): Promise<Outcome> {
    return this.inTurn(() => this.pasteNow(insertion))
  }

  /** One text may wait for the person, and those that come after it then wait, too. */
  private inTurn(insert: () => Promise<Outcome>): Promise<Outcome> {
    const outcome = this.inserted.then(insert)
    this.inserted = outcome.catch(() => {})
    return outcome
  }

  private async typeNow(insertion: Insertion): Promise<Outcome> {
    const target = await this.target()
    // Keys that reach a web page outside its fields are commands.
    if (!target || target.ignoresText) return this.copy(insertion.text)
    return this.typeInto(target, insertion, await this.spaced(target, insertion))
  }

  private async typeInto(target: Target, insertion: Insertion, text: string): Promise<Outcome> {
    let steps = 0
    const landed = await this.put(target, insertion, async () => {
      steps = await this.desktop.hands.type(text)
      return true
    })
    return { route: 'type', read: false, steps, ...landed }
  }

  private async pasteNow(insertion: Insertion): Promise<Outcome> {
    const target = await this.target()
    if (!target) return this.copy(insertion.text)
    const { clipboard, hands } = this.desktop
    const text = await this.spaced(target, insertion)
    // Nobody waits for a program that hangs with their copy. But a line break, when it is typed, may send a message.
    const canType = !target.ignoresText && !text.includes('\n')
    if (canType && (await clipboard.ownerAnswers?.()) === false) return this.typeInto(target, insertion, text)
    const contents = clipboard.contentsOf(text)
    await this.offer(contents, target.window)
    // The next dictation may have begun by now.
    if (!(await this.isFree(contents))) return this.copy(insertion.text)
    let read = false
    const landed = await this.put(target, insertion, async () => {
      const reading = this.readBy(target)
      const isPasted = !insertion.post || (await hands.paste(target.window))
      read = isPasted && (await reading) && !target.ignoresText
      return read
    })
    this.giveBack(contents, landed.verified === true, target.window)
    return { route: 'paste', read, ...landed }
  }

  async pressReturn(): Promise<void> {
    this.last = null
    if (await this.isFree()) await this.desktop.hands.pressReturn()
  }

  /**
   * Waits for the keys that only the person can let go. Answers whether they are still in the same window then, and have
   * copied nothing in place of what is to be `pasted`.
   */
  private async isFree(pasted?: Contents): Promise<boolean> {
    const { clipboard, hands } = this.desktop
    const front = await this.desktop.frontWindowId()
    if (!(await hands.untilFree?.())) return true
    return (!pasted || clipboard.offers(pasted)) && (await this.desktop.frontWindowId()) === front
  }

  private async target(): Promise<Target | null> {
    if (!(await this.isFree())) return null
    const window = await this.desktop.frontWindow()
    // An open menu takes letters for commands.
    if (!window || !(await this.desktop.takesText(window))) return null
    const field = await this.desktop.field(window)
    if (field?.secure) throw new Refusal('secureField', 'the focus is in a password field')
    const ignoresText = field !== null && !field.editable && (await field.isInPage().catch(() => false))
    return { window, field: field?.hasText && !ignoresText ? field : null, ignoresText }
  }

  /** Keeps a text apart from the words around the cursor, as between two dictations. */
  private async spaced({ field, window }: Target, { text, selectAll }: Insertion): Promise<string> {
    const { last } = this
    const { strokes } = this.keyboard
    // Systems give a window's number to another one when it is gone.
    const place = `${window.id} ${window.app?.pid}`
    this.last = { text, window: place, strokes }
    if (selectAll) return text
    const around = await field?.around().catch(() => null)
    if (around) return fitted(text, around)
    // Terminals and busy programs don't tell what stands there: the last text, unless the person has typed since.
    const isUntouched = last?.window === place && last.strokes === strokes
    return `${isUntouched ? apart(last.text, text) : ''}${text}`
  }

  /** Inserts in one way or another and measures the field around it, before Return can empty it. */
  private async put(
    { window, field }: Target,
    { text, selectAll, submit }: Insertion,
    insert: () => Promise<boolean>,
  ): Promise<Omit<Outcome, 'read'>> {
    const before = field && (await look(field, text).catch(() => null))
    if (selectAll) await this.desktop.hands.selectAll()
    const began = performance.now()
    const isTaken = await insert()
    // An application that nobody saw read may do so yet.
    const end = Math.max(performance.now() + SHOW_MS, isTaken ? 0 : began + READ_MS)
    const after = field && before ? await this.watch(field, text, before, end) : null
    const isVerified = after !== null && before !== null && shows(after, before)
    if (submit && (isTaken || isVerified)) {
      if (!isVerified) await pause(UNSEEN_MS)
      await this.pressReturn()
    }
    return {
      app: window.app,
      lengthBefore: before?.length,
      lengthAfter: after?.length,
      verified: after ? isVerified : undefined,
    }
  }

  /** Applications show new text a moment after they took it. */
  private async watch(field: Field, text: string, before: Look, end: number): Promise<Look | null> {
    for (;;) {
      const after = await look(field, text).catch(() => null)
      if (!after || shows(after, before) || performance.now() > end) return after
      await pause(LOOK_MS)
    }
  }

  private async offer(contents: Contents, into: Window): Promise<void> {
    const { clipboard } = this.desktop
    this.stopGivingBack()
    // Between two pastes the person may have copied something else.
    if (!this.pasted || !clipboard.offers(this.pasted)) this.kept = (await clipboard.keep()) ?? new Map()
    this.pasted = contents
    await clipboard.offer(contents, into)
  }

  /** Clipboard managers read everything that is copied, so only the target's own question counts. */
  private readBy({ window, field }: Target): Promise<boolean> {
    const { clipboard } = this.desktop
    const patienceEnds = performance.now() + HANG_MS
    let hung = false
    return new Promise((resolve) => {
      const finish = (read: boolean) => {
        clearTimeout(late)
        stopListening()
        resolve(read)
      }
      const lookAgain = async () => {
        clearTimeout(late)
        const hangs = performance.now() < patienceEnds && (await this.hangs(window))
        if (!hangs && !hung) return finish(false)
        // One that goes on gets its time once more.
        hung = hangs
        late = setTimeout(lookAgain, READ_MS)
      }
      let late = setTimeout(lookAgain, READ_MS)
      const stopListening = clipboard.onRead((pid, isLast) => {
        if (pid === window.app?.pid) finish(true)
        // Whoever it was, a field can tell better.
        else if (isLast && (field || pid !== null)) void lookAgain()
        else if (pid === null) finish(true)
      })
    })
  }

  /** Nobody waits for an application that they have left. */
  private async hangs(target: Window): Promise<boolean> {
    const { desktop } = this
    return (await desktop.frontWindowId()) === target.id && !(await desktop.isResponding(target))
  }

  /**
   * Returns what the person had copied, unless something else has been copied since. Once the field shows our text,
   * that is as soon as they may be about to paste.
   */
  private giveBack(contents: Contents, isShown: boolean, target: Window): void {
    const { clipboard } = this.desktop
    const began = performance.now()
    const give = async () => {
      this.stopGivingBack()
      let isBusy = false
      if (this.kept && clipboard.offers(contents)) {
        await clipboard.offer(this.kept).catch(() => {
          isBusy = true
        })
      }
      // A paste that has begun since then gives it back itself.
      if (this.pasted !== contents) return
      if (isBusy) this.giveBack(contents, isShown, target)
      else this.kept = null
    }
    let isCalledOff = false
    const giveOnceRead = async () => {
      const { app } = target
      const isOver = isShown || !app || performance.now() - began > LONGEST_PASTE_MS
      const quietMs = isOver ? undefined : await clipboard.quietMs?.(app.pid)
      if (isCalledOff) return
      if (quietMs === undefined || quietMs >= GIVE_BACK_MS) await give()
      else timer = setTimeout(giveOnceRead, GIVE_BACK_MS - quietMs)
    }
    let timer = setTimeout(giveOnceRead, GIVE_BACK_MS)
    const stopListening = isShown ? this.keyboard.onPasteKey(give) : () => {}
    this.stopGivingBack = () => {
      isCalledOff = true
      clearTimeout(timer)
      stopListening()
    }
  }
}

interface Target {
  window: Window
  /** Where to see whether the text has landed. */
  field: Field | null
  /** The focus is on a web page, but in none of its fields. The page reads what is pasted all the same. */
  ignoresText: boolean
}

/** What a field holds, and whether a text stands before its cursor. */
interface Look {
  length: number
  endsWithText: boolean
}

async function look(field: Field, text: string): Promise<Look> {
  const { before, selected, after } = await field.content()
  // Fields have their own ways to part lines.
  const ending = text.trimEnd().split('\n').at(-1)!.slice(-40)
  return {
    length: before.length + selected.length + after.length,
    endsWithText: before.trimEnd().endsWith(ending),
  }
}

/** The same words may have stood there already. */
const shows = (after: Look, before: Look): boolean =>
  after.endsWithText && (!before.endsWithText || after.length !== before.length)
