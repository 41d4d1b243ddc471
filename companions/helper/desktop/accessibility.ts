/*
 * Finds out over the accessibility bus which object of an application has the keyboard focus, and
 * reads its text, cursor, selection and web address. Connecting asks the session bus for the
 * address of the second bus, switches accessibility on if need be, and then follows focus events.
 * The object last reported is kept as a guess that is checked at each question; when it doesn't
 * hold, the application's tree is searched. The resulting field keeps just a reference, so its
 * text is asked for anew each time.
 */
import dbus, { type MessageBus } from 'dbus-native'

/** An application that hangs must not hold up a dictation. */
const CALL_MS = 400
/**
 * Looked at between the levels of the search; a level already begun still runs to its end.
 */
const SEARCH_MS = 300

const ACCESSIBLE = 'org.a11y.atspi.Accessible'
const TEXT = 'org.a11y.atspi.Text'
const DOCUMENT = 'org.a11y.atspi.Document'
const PROPERTIES = 'org.freedesktop.DBus.Properties'
const STATUS = { destination: 'org.a11y.Bus', path: '/org/a11y/bus', interface: PROPERTIES }

const PASSWORD_ROLE = 40
const WEB_DOCUMENT_ROLE = 95

/**
 * Places of bits in the first of the numbers that describe an object's states. Each is below 32,
 * so that number is enough; a state further on would need the second.
 */
const STATES = { active: 1, editable: 7, focused: 12, showing: 25 } as const

/** An object of another application: the application's address on the bus and the object's path. */
type Reference = [owner: string, path: string]

/** The desktop's accessibility bus, on which applications describe what they show. */
export class Accessibility {
  /**
   * The object that last reported or was found to have the focus. It may belong to another
   * application or have lost the focus since, so it has to be checked before use.
   */
  private focus: Reference | null = null
  private readonly numbers = new Map<string, number>()

  /**
   * Private because the bus address and the switching on have to be awaited first, which connect
   * does.
   */
  private constructor(
    private readonly session: MessageBus,
    private readonly bus: MessageBus,
    private readonly switchedOn: boolean,
  ) {}

  static async connect(): Promise<Accessibility> {
    const session = dbus.createClient({ plainValues: true, timeout: 2000 })
    // In Node, an error event that nobody listens to is thrown and would end the process.
    session.connection.on('error', () => {})
    const busAddress = await session.invoke<string>({
      destination: 'org.a11y.Bus',
      path: '/org/a11y/bus',
      interface: 'org.a11y.Bus',
      member: 'GetAddress',
    })
    const bus = dbus.createClient({ busAddress, plainValues: true, timeout: CALL_MS })
    bus.connection.on('error', () => {})
    // Switching on comes before following the focus, since applications may describe nothing until
    // then.
    const accessibility = new Accessibility(session, bus, await switchOn(session))
    await accessibility.followFocus()
    return accessibility
  }

  /** Leaves the desktop's setting as it was. */
  async close(): Promise<void> {
    // Someone else may have switched accessibility on and still need it, so it is turned off only
    // if we turned it on.
    if (this.switchedOn) await setEnabled(this.session, false)
  }

  /** Answers what has the keyboard focus in an application, or null when the application doesn't say. */
  async focused(pid: number): Promise<Field | null> {
    const known = this.focus
    // The process is compared first, which saves asking an object of another application for its
    // state. An owner that has left the bus gives null, which equals no process.
    const isCurrent = known && (await this.pidOf(known)) === pid && (await this.hasState(known, 'focused'))
    const focus = isCurrent ? known : await this.findFocus(pid)
    if (!focus) return null
    this.focus = focus
    // Asked together, so that they take the time of the slowest. A failure of the first two fails
    // the whole answer, while an unknown state merely counts as not editable.
    const [role, interfaces, editable] = await Promise.all([
      this.ask<number>(focus, ACCESSIBLE, 'GetRole'),
      this.ask<string[]>(focus, ACCESSIBLE, 'GetInterfaces'),
      this.hasState(focus, 'editable'),
    ])
    const hasText = interfaces.includes(TEXT)
    // A field counts as editable only if its text can be read as well.
    return new Field(this, focus, this.numberOf(focus), editable && hasText, hasText, role === PASSWORD_ROLE)
  }

  async ask<T>(
    [destination, path]: Reference,
    face: string,
    member: string,
    ...args: Argument[]
  ): Promise<T> {
    // The signature follows from the arguments: GetText with 0 and -1 gives "ii", a property's
    // interface and name give "ss", no arguments give an empty one. Numbers therefore have to be
    // 32-bit integers.
    return this.bus.invoke<T>({
      destination,
      path,
      interface: face,
      member,
      signature: args.map((arg) => (typeof arg === 'number' ? 'i' : 's')).join(''),
      body: args,
    })
  }

  property<T>(reference: Reference, face: string, name: string): Promise<T> {
    return this.ask<T>(reference, PROPERTIES, 'Get', face, name)
  }

  private async followFocus(): Promise<void> {
    // Listens before it registers, so that no event falls in between. Only a gained focus, marked
    // by 1, is noted; a lost one leaves the old object, which fails the check later.
    this.bus.connection.on('message', ({ member, body, sender, path }) => {
      if (member === 'StateChanged' && body?.[0] === 'focused' && body[1] === 1 && sender && path) {
        this.focus = [sender, path]
      }
    })
    const registry: Reference = ['org.a11y.atspi.Registry', '/org/a11y/atspi/registry']
    // Both steps are needed: the registry makes applications send the event, and the match makes
    // the bus deliver it to us.
    await this.ask(registry, 'org.a11y.atspi.Registry', 'RegisterEvent', 'object:state-changed:focused')
    await this.bus.addMatch(
      "type='signal',interface='org.a11y.atspi.Event.Object',member='StateChanged',arg0='focused'",
    )
  }

  /** Looks through what an application shows; needed when it had the focus before we listened. */
  private async findFocus(pid: number): Promise<Reference | null> {
    // Goes down level by level, asking the objects of one level together, so the time grows with
    // the depth of the tree more than with its size.
    const end = performance.now() + SEARCH_MS
    const desktop: Reference = ['org.a11y.atspi.Registry', '/org/a11y/atspi/accessible/root']
    const applications = await this.childrenOf(desktop)
    const pids = await Promise.all(applications.map((application) => this.pidOf(application)))
    let level = applications.filter((_, index) => pids[index] === pid)
    while (level.length > 0 && performance.now() < end) {
      const states = await Promise.all(level.map((object) => this.statesOf(object)))
      const focused = level.find((_, index) => has(states[index]!, 'focused'))
      if (focused) return focused
      const isApplication = (object: Reference) => object[1].endsWith('/root')
      // Branches that aren't showing are left out, which keeps the search short. The application's
      // own root passes without that state, or the search could end at the first level.
      const shown = level.filter((object, index) => isApplication(object) || has(states[index]!, 'showing'))
      level = (await Promise.all(shown.map((object) => this.childrenOf(object)))).flat()
    }
    return null
  }

  private childrenOf(object: Reference): Promise<Reference[]> {
    // An object that vanished or doesn't answer in time counts as having no children, and the rest
    // of the level goes on.
    return this.ask<Reference[]>(object, ACCESSIBLE, 'GetChildren').catch(() => [])
  }

  private statesOf(object: Reference): Promise<number[]> {
    // Zeros mean that no state is set, so a silent object is neither focused nor shown.
    return this.ask<number[]>(object, ACCESSIBLE, 'GetState').catch(() => [0, 0])
  }

  private async hasState(object: Reference, state: keyof typeof STATES): Promise<boolean> {
    return has(await this.statesOf(object), state)
  }

  private pidOf([owner]: Reference): Promise<number | null> {
    const question = { member: 'GetConnectionUnixProcessID', signature: 's', body: [owner] }
    return this.bus.invokeDbus<number>(question).catch(() => null)
  }

  /** The same object keeps its number for as long as we run. */
  private numberOf(object: Reference): number {
    const key = object.join(' ')
    // The size is read before the new entry goes in, so numbers run from 1 without gaps. Nothing
    // is taken out of the map, since a removal would hand out a number twice.
    const number = this.numbers.get(key) ?? this.numbers.size + 1
    this.numbers.set(key, number)
    return number
  }
}

type Argument = string | number

/**
 * With 4224, which is 4096 + 128, bits 12 and 7 are set: focused and editable, but not showing.
 */
const has = (states: number[], state: keyof typeof STATES): boolean =>
  ((states[0]! >>> STATES[state]) & 1) === 1

/** What has the keyboard focus. */
export class Field {
  constructor(
    private readonly bus: Accessibility,
    private readonly object: Reference,
    readonly number: number,
    readonly editable: boolean,
    readonly hasText: boolean,
    readonly secure: boolean,
  ) {}

  length(): Promise<number> {
    return this.bus.property(this.object, TEXT, 'CharacterCount')
  }

  caret(): Promise<number> {
    return this.bus.property(this.object, TEXT, 'CaretOffset')
  }

  /** The text between two places; -1 as the end means all the rest. */
  text(from = 0, to = -1): Promise<string> {
    return this.bus.ask(this.object, TEXT, 'GetText', from, to)
  }

  async selection(): Promise<string> {
    // The count is asked first because selection 0 need not exist. Where there are several, the
    // first one is read.
    if ((await this.bus.ask<number>(this.object, TEXT, 'GetNSelections')) === 0) return ''
    const [from, to] = await this.bus.ask<[number, number]>(this.object, TEXT, 'GetSelection', 0)
    return from === to ? '' : this.text(from, to)
  }

  /** The address of the web page around the field. */
  async url(): Promise<string | undefined> {
    let object = this.object
    // Climbs from the field through its parents. The limit ends the climb even if an application's
    // parents run in a circle.
    for (let depth = 0; depth < 40; depth++) {
      if ((await this.bus.ask<number>(object, ACCESSIBLE, 'GetRole')) === WEB_DOCUMENT_ROLE) {
        // An empty address is answered as undefined, the same as no web page.
        return (await this.bus.ask<string>(object, DOCUMENT, 'GetAttributeValue', 'DocURL')) || undefined
      }
      const parent = await this.bus.property<Reference>(object, ACCESSIBLE, 'Parent')
      // The topmost object names no owner or a null path as its parent.
      if (!parent[0] || parent[1].endsWith('/null')) return undefined
      object = parent
    }
    return undefined
  }
}

/** Browsers and others describe themselves only while somebody asks them to. */
async function switchOn(session: MessageBus): Promise<boolean> {
  const question = { ...STATUS, member: 'Get', signature: 'ss', body: ['org.a11y.Status', 'IsEnabled'] }
  // No answer counts as switched on: nothing is changed then, and nothing is turned off at the
  // end.
  const isOn = await session.invoke<boolean>(question).catch(() => true)
  if (!isOn) await setEnabled(session, true)
  return !isOn
}

async function setEnabled(session: MessageBus, on: boolean): Promise<void> {
  // The value travels as a variant, which takes its own type along: "b" for a boolean.
  const body = ['org.a11y.Status', 'IsEnabled', ['b', on]]
  await session.invoke({ ...STATUS, member: 'Set', signature: 'ssv', body }).catch(() => {})
}
