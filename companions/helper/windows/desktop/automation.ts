import { setTimeout as pause } from 'node:timers/promises'
import type { Content, Field, Window } from '../../system'
import { ComObject, guid } from '../native/com'
import { koffi } from '../native/koffi'

const oleaut32 = koffi.load('oleaut32.dll')
const SysStringLen = oleaut32.func('uint32 SysStringLen(void *text)')
const SysFreeString = oleaut32.func('void SysFreeString(void *text)')
const SafeArrayDestroy = oleaut32.func('int SafeArrayDestroy(void *array)')

const AUTOMATION = 'ff48dba4-60ef-4201-aa87-54103eef594e'
const AUTOMATION_FACE = '30cbe57d-d9d0-452a-ab13-7ac5ac4825ee'

/** Places in the tables of the automation, its walker, its elements, and what stands in them. */
const AUTOMATION_AT = { focused: 8, walker: 14 }
const WALKER_AT = { parent: 3 }
const ELEMENT_AT = { id: 4, pattern: 14, kind: 21, isPassword: 35 }
const VALUE_AT = { text: 4 }
const TEXT_AT = { selection: 5, document: 7 }
const LIST_AT = { count: 3, item: 4 }
const RANGE_AT = { clone: 3, attribute: 9, text: 12, moveByUnit: 14, moveEndpoint: 15 }

/** What an element can do: the number of it, and the table of functions that does it. */
const VALUE = [10_002, guid('a94cd8b1-0844-4cd6-9d2d-640537ab39e9')]
const TEXT = [10_014, guid('32eba289-3583-42c9-9c59-3b6d9a1e9b6a')]
const IS_READ_ONLY = 40_015
const BOOLEAN = 11
const EDIT = 50_004
const DOCUMENT = 50_030

const START = 0
const END = 1

const BY_CHARACTER = 0
/** So many characters are near the cursor. */
const NEAR = 100

/** A program that hangs must not hold up a dictation. */
const ANSWER_MS = 400
/**
 * Until it goes on, each question to it keeps one of the few threads that open the microphone, too. With so many gone,
 * no program is asked.
 */
const MOST_OVERDUE = 2
const LOOK_AGAIN_MS = 30
const MOST_CHARACTERS = 100_000
const MOST_PARENTS = 40

let automation: ComObject | undefined
let overdue = 0
const numbers = new Map<string, number>()
/** Browsers begin to describe their pages when somebody asks for the first time. */
const askedBefore = new Set<number>()

/** Answers what has the keyboard focus, as programs describe it for screen readers; null when they don't. */
export async function focusedField({ id }: Window, patienceMs: number): Promise<Field | null> {
  const end = performance.now() + (askedBefore.has(id) ? 0 : patienceMs)
  askedBefore.add(id)
  for (;;) {
    const field = await inTime(describe).catch(() => null)
    if (field?.hasText || performance.now() > end) return field
    await pause(LOOK_AGAIN_MS)
  }
}

async function describe(): Promise<DescribedField> {
  automation ??= ComObject.create(AUTOMATION, AUTOMATION_FACE)
  const element = await automation.getAside(AUTOMATION_AT.focused, '')
  const secure = (await numberOf(element, ELEMENT_AT.isPassword)) !== 0
  const text = secure
    ? null
    : await element.getAside(ELEMENT_AT.pattern, 'int void*', ...TEXT).catch(() => null)
  const editable = text ? await isEditable(element, text) : secure
  return new DescribedField(element, text, await idOf(element), editable, secure)
}

async function isEditable(element: ComObject, text: ComObject): Promise<boolean> {
  const range = await selectionOf(text)
  const value = Buffer.alloc(24)
  await range?.callAside(RANGE_AT.attribute, 'int void*', IS_READ_ONLY, value).catch(() => {})
  if (value.readUInt16LE() === BOOLEAN) return value.readInt16LE(8) === 0
  return (await numberOf(element, ELEMENT_AT.kind)) === EDIT
}

class DescribedField implements Field {
  readonly hasText: boolean

  constructor(
    private readonly element: ComObject,
    private readonly pattern: ComObject | null,
    readonly number: number,
    readonly editable: boolean,
    readonly secure: boolean,
  ) {
    this.hasText = pattern !== null
  }

  content(): Promise<Content> {
    return inTime(() => this.read())
  }

  around(): Promise<Content> {
    return inTime(() => this.readNear())
  }

  url(): Promise<string | undefined> {
    return inTime(() => this.pageAddress())
  }

  async isInPage(): Promise<boolean> {
    return (await this.url()) !== undefined
  }

  private async read(): Promise<Content> {
    const document = await this.pattern!.getAside(TEXT_AT.document, '')
    const selection = await selectionOf(this.pattern!)
    if (!selection) return { before: await textOf(document), selected: '', after: '' }
    const cut = async (moved: number, to: number) => {
      const part = await document.getAside(RANGE_AT.clone, '')
      await part.callAside(RANGE_AT.moveEndpoint, 'int void* int', moved, selection.address, to)
      return textOf(part)
    }
    return { before: await cut(END, START), selected: await textOf(selection), after: await cut(START, END) }
  }

  private async readNear(): Promise<Content> {
    const selection = await selectionOf(this.pattern!)
    if (!selection) return this.read()
    const beside = async (side: number, characters: number) => {
      const part = await selection.getAside(RANGE_AT.clone, '')
      await part.callAside(RANGE_AT.moveEndpoint, 'int void* int', 1 - side, selection.address, side)
      await part.callAside(
        RANGE_AT.moveByUnit,
        'int int int void*',
        side,
        BY_CHARACTER,
        characters,
        Buffer.alloc(4),
      )
      return textOf(part)
    }
    return {
      before: await beside(START, -NEAR),
      selected: await textOf(selection),
      after: await beside(END, NEAR),
    }
  }

  /** A page is a document that has an address for its value; a letter in an office program has none. */
  private async pageAddress(): Promise<string | undefined> {
    const walker = await automation!.getAside(AUTOMATION_AT.walker, '')
    let element: ComObject | null = this.element
    for (let depth = 0; element && depth < MOST_PARENTS; depth++) {
      if ((await numberOf(element, ELEMENT_AT.kind)) === DOCUMENT) {
        const value = await element.getAside(ELEMENT_AT.pattern, 'int void*', ...VALUE).catch(() => null)
        const address = value && (await takeString(value, VALUE_AT.text, ''))
        if (address && URL.canParse(address)) return address
      }
      element = await walker.getAside(WALKER_AT.parent, 'void*', element.address).catch(() => null)
    }
    return undefined
  }
}

/** The first part that is selected, or the place of the cursor. */
async function selectionOf(text: ComObject): Promise<ComObject | null> {
  const parts = await text.getAside(TEXT_AT.selection, '')
  return (await numberOf(parts, LIST_AT.count)) > 0 ? parts.getAside(LIST_AT.item, 'int', 0) : null
}

async function textOf(range: ComObject): Promise<string> {
  const text = await takeString(range, RANGE_AT.text, 'int', MOST_CHARACTERS + 1)
  if (text.length > MOST_CHARACTERS) throw new Error('the text is too long')
  return text.replace(/\r\n?/g, '\n')
}

async function numberOf(object: ComObject, place: number): Promise<number> {
  const number = Buffer.alloc(4)
  await object.callAside(place, 'void*', number)
  return number.readInt32LE()
}

async function takeString(object: ComObject, place: number, types: string, ...args: unknown[]) {
  const made = Buffer.alloc(8)
  await object.callAside(place, `${types} void*`, ...args, made)
  const address = made.readBigUInt64LE()
  if (!address) return ''
  const text = koffi.decode.string16(address, SysStringLen(address))
  SysFreeString(address)
  return text
}

/** Elements have a list of numbers for their name; ours is a single one. */
async function idOf(element: ComObject): Promise<number> {
  const made = Buffer.alloc(8)
  await element.callAside(ELEMENT_AT.id, 'void*', made)
  const list = made.readBigUInt64LE()
  const name = (
    koffi.decode(koffi.decode(list, 16, 'void*'), 'int', koffi.decode(list, 24, 'uint32')) as number[]
  ).join()
  SafeArrayDestroy(list)
  const number = numbers.get(name) ?? numbers.size + 1
  numbers.set(name, number)
  return number
}

async function inTime<T>(ask: () => Promise<T>): Promise<T> {
  if (overdue >= MOST_OVERDUE) throw new Error('too many programs do not answer')
  const answer = ask()
  return new Promise((resolve, reject) => {
    const late = setTimeout(() => {
      overdue++
      answer.catch(() => {}).finally(() => overdue--)
      reject(new Error('the program does not answer'))
    }, ANSWER_MS)
    answer.then(resolve, reject).finally(() => clearTimeout(late))
  })
}
