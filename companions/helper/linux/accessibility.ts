import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import dbus, { type MessageBus } from 'dbus-native'
import { AccessibilityBus, PROPERTIES, type Reference, ROLES, TEXT } from './accessibility-bus'
import { DescribedField } from './field'
import { areOneProgram } from './sandbox'

/** An application that hangs must not hold up a dictation. */
const CALL_MS = 400
const SESSION_MS = 2000
const SEARCH_MS = 300
const LOOK_MS = 20
/** An application that is asked about thousands of objects at once answers nothing else for seconds. */
const MOST_OBJECTS = 400

function connectTo(options: { busAddress?: string; timeout: number }): MessageBus {
  const bus = dbus.createClient({ plainValues: true, ...options })
  bus.connection.on('error', () => {})
  return bus
}

/** Of menus, their bar, and what they hold: with a tick, with a dot, or plain. */
const MENU_ROLES = [33, 34, 41, 8, 45, 35]

/** A window as its application tells of it. */
export interface DescribedWindow {
  object: Reference
  /** The same window keeps its number for as long as we run. */
  number: number
  /** Null when its application doesn't answer. */
  title: string | null
  pid: number
}

/** What the desktop's applications tell about themselves, and above all which field has the keyboard. */
export class Accessibility {
  private focus: Reference | null = null
  private active: Reference | null = null
  private readonly numbers = new Map<string, number>()

  private constructor(
    private readonly session: MessageBus,
    private readonly client: MessageBus,
    private readonly bus: AccessibilityBus,
    private readonly switchedOn: boolean,
  ) {}

  static async connect(): Promise<Accessibility> {
    const session = connectTo({ timeout: SESSION_MS })
    try {
      return await Accessibility.over(session)
    } catch (error) {
      session.connection.end()
      throw error
    }
  }

  private static async over(session: MessageBus): Promise<Accessibility> {
    const busAddress = await session.invoke<string>({
      destination: 'org.a11y.Bus',
      path: '/org/a11y/bus',
      interface: 'org.a11y.Bus',
      member: 'GetAddress',
    })
    const client = connectTo({ busAddress, timeout: CALL_MS })
    const bus = new AccessibilityBus(client)
    const accessibility = new Accessibility(session, client, bus, await switchOn(session))
    try {
      await accessibility.follow('focused', (object, isFocused) => {
        if (isFocused) accessibility.focus = object
      })
    } catch (error) {
      client.connection.end()
      throw error
    }
    return accessibility
  }

  /** Leaves the desktop's setting as it was, unless a screen reader has come to need it. */
  async close(): Promise<void> {
    if (!this.switchedOn) return
    if (!(await readStatus(this.session, 'ScreenReaderEnabled'))) await setEnabled(this.session, false)
    rmSync(SWITCHED_ON, { force: true })
  }

  /**
   * Answers what has the keyboard focus in an application, or null when the application doesn't say. `patienceMs`: how
   * long a browser may take to describe a page that nobody has asked about before.
   */
  async focused(pid: number, patienceMs = 0): Promise<DescribedField | null> {
    const { bus, focus: known } = this
    const isCurrent =
      known &&
      (await this.isOf(pid, known)) &&
      (await bus.hasState(known, 'focused')) &&
      // A page behind the window in front tells of its focus, too, whenever it loads.
      (await bus.roleOf(known)) !== ROLES.webPage
    const focus = isCurrent ? known : await this.findFocus(pid)
    if (!focus) return null
    this.focus = focus
    const [role, interfaces, editable] = await Promise.all([
      bus.roleOf(focus),
      bus.interfacesOf(focus),
      bus.hasState(focus, 'editable'),
    ])
    const isPage = role === ROLES.webPage && !editable
    if (isPage && (await bus.childrenOf(focus)).length === 0) {
      // Not described yet: the page seems to be empty, and to have the focus itself.
      if (patienceMs <= 0) return null
      await pause(LOOK_MS)
      return this.focused(pid, patienceMs - LOOK_MS)
    }
    const hasText = interfaces.includes(TEXT) && !isPage
    const number = this.numberOf(focus)
    return new DescribedField(bus, focus, number, editable && hasText, hasText, role === ROLES.password)
  }

  /** Begins to tell which window is in front. */
  async followWindows(): Promise<void> {
    await this.follow('active', (window, isActive) => {
      if (isActive) this.active = window
      else if (this.active?.join() === window.join()) this.active = null
    })
    await this.activeWindow()
  }

  /** The number of the window in front; null when its application tells nothing. */
  get activeNumber(): number | null {
    return this.active && this.numberOf(this.active)
  }

  /** Whether a menu has the keys: it holds the focus, or is all that the window in front shows. */
  async isMenuOpen(): Promise<boolean> {
    const { active, focus, bus } = this
    const isMenu = async (it: Reference) => MENU_ROLES.includes(await bus.roleOf(it).catch(() => 0))
    if (focus && (await isMenu(focus)) && (await bus.hasState(focus, 'focused'))) return true
    const [first, ...more] = active ? await bus.childrenOf(active) : []
    return first !== undefined && more.length === 0 && isMenu(first)
  }

  async activeWindow(): Promise<DescribedWindow | null> {
    const known = this.active && (await this.describe(this.active))
    if (known) return known
    // An application that has just started may have told nobody.
    this.active = null
    const windows = await this.windows()
    const active = await Promise.all(windows.map(({ object }) => this.bus.hasState(object, 'active')))
    const found = windows[active.indexOf(true)] ?? null
    this.active ??= found?.object ?? null
    return found
  }

  async windows(): Promise<DescribedWindow[]> {
    const applications = await this.applications()
    const windows = (await Promise.all(applications.map((it) => this.bus.childrenOf(it)))).flat()
    const described = await Promise.all(windows.map((it) => this.describe(it)))
    return described.filter((it) => it !== null)
  }

  /** One that hangs doesn't tell its title, but who it is. */
  private async describe(object: Reference): Promise<DescribedWindow | null> {
    const [title, pid] = await Promise.all([
      this.bus.nameOf(object).catch(() => null),
      this.bus.pidOf(object),
    ])
    return pid === null ? null : { object, number: this.numberOf(object), title, pid }
  }

  private applications(): Promise<Reference[]> {
    return this.bus.childrenOf(['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root'])
  }

  private async follow(state: string, onChange: (object: Reference, isSo: boolean) => void): Promise<void> {
    this.client.connection.on('message', ({ member, body, sender, path }) => {
      if (member === 'StateChanged' && body?.[0] === state && sender && path) {
        onChange([sender, path], body[1] === 1)
      }
    })
    const registry: Reference = ['org.a11y.atspi.Registry', '/org/a11y/atspi/registry']
    await this.bus.ask(registry, 'org.a11y.atspi.Registry', 'RegisterEvent', `object:state-changed:${state}`)
    await this.client.addMatch(
      `type='signal',interface='org.a11y.atspi.Event.Object',member='StateChanged',arg0='${state}'`,
    )
  }

  private async isOf(pid: number, object: Reference): Promise<boolean> {
    return areOneProgram(await this.bus.pidOf(object), pid)
  }

  /** Looks through what an application shows; needed when it had the focus before we listened. */
  private async findFocus(pid: number): Promise<Reference | null> {
    const { bus } = this
    const end = performance.now() + SEARCH_MS
    const applications = await this.applications()
    const areOwn = await Promise.all(applications.map((application) => this.isOf(pid, application)))
    const own = applications.filter((_, index) => areOwn[index])
    await Promise.all(own.map((application) => bus.wake(application)))
    const windows = (await Promise.all(own.map((application) => bus.childrenOf(application)))).flat()
    const areActive = await Promise.all(windows.map((window) => bus.hasState(window, 'active')))
    // Pages keep their focus while their windows are behind.
    const active = windows.filter((_, index) => areActive[index])
    let level = active.length > 0 ? active : windows
    while (level.length > 0 && level.length < MOST_OBJECTS && performance.now() < end) {
      const inLevel = async (state: 'focused' | 'showing' | 'visible') => {
        const answers = await Promise.all(level.map((object) => bus.hasState(object, state)))
        return level.filter((_, index) => answers[index])
      }
      const [focused] = await inLevel('focused')
      if (focused) return focused
      const showing = await inLevel('showing')
      // GTK 4 doesn't know that state.
      const seen = showing.length > 0 ? showing : await inLevel('visible')
      level = (await Promise.all(seen.map((object) => bus.childrenOf(object)))).flat()
    }
    return null
  }

  /** The same object keeps its number for as long as we run. */
  private numberOf(object: Reference): number {
    const key = object.join(' ')
    const number = this.numbers.get(key) ?? this.numbers.size + 1
    this.numbers.set(key, number)
    return number
  }
}

/** Remembers that the desktop's setting was changed by us, should we be killed before we change it back. */
const SWITCHED_ON = join(
  process.env.XDG_STATE_HOME || join(homedir(), '.local/state'),
  'ravvel-helper/accessibility-switched-on',
)

/** Applications that start while this is off never describe themselves. Answers whether to switch it off again. */
async function switchOn(session: MessageBus): Promise<boolean> {
  if (await readStatus(session, 'IsEnabled')) return existsSync(SWITCHED_ON)
  mkdirSync(dirname(SWITCHED_ON), { recursive: true })
  writeFileSync(SWITCHED_ON, '')
  await setEnabled(session, true)
  return true
}

const STATUS = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: PROPERTIES }

/** True when the desktop doesn't say: what we don't know, we don't change. */
function readStatus(session: MessageBus, name: 'IsEnabled' | 'ScreenReaderEnabled'): Promise<boolean> {
  const question = { ...STATUS, member: 'Get', signature: 'ss', body: ['org.a11y.Status', name] }
  return session.invoke<boolean>(question).catch(() => true)
}

async function setEnabled(session: MessageBus, on: boolean): Promise<void> {
  const body = ['org.a11y.Status', 'IsEnabled', ['b', on]]
  await session.invoke({ ...STATUS, member: 'Set', signature: 'ssv', body }).catch(() => {})
}
