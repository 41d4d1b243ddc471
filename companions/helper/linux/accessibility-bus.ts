/*
 * Turns questions about other applications' objects into D-Bus calls of the AT-SPI interfaces. The
 * references that come back serve as the target of the next question, which is how callers walk
 * from an application down to a field. Children, states, waking and process ids fall back to a
 * harmless answer when the call fails; the other questions reject, and their callers have to deal
 * with it.
 */
import type { MessageBus } from 'dbus-native'

/** An object of another application: the application's address on the bus and the object's path. */
export type Reference = [owner: string, path: string]

const ACCESSIBLE = 'org.a11y.atspi.Accessible'
export const TEXT = 'org.a11y.atspi.Text'
export const PROPERTIES = 'org.freedesktop.DBus.Properties'

export const ROLES = { password: 40, webPage: 95, staticText: 116 } as const

/**
 * Bit positions in the first 32-bit word of a GetState answer.
 */
const STATES = { active: 1, editable: 7, focused: 12, showing: 25, visible: 30 } as const

type Argument = string | number

/** Asks other applications about the objects that they show. */
export class AccessibilityBus {
  constructor(private readonly connection: MessageBus) {}

  async ask<T>(
    [destination, path]: Reference,
    face: string,
    member: string,
    ...args: Argument[]
  ): Promise<T> {
    // The signature is built from the arguments' types: a text and a number give "si", and no
    // arguments give an empty one.
    return this.connection.invoke<T>({
      destination,
      path,
      interface: face,
      member,
      signature: args.map((arg) => (typeof arg === 'number' ? 'i' : 's')).join(''),
      body: args,
    })
  }

  property<T>(object: Reference, face: string, name: string): Promise<T> {
    return this.ask<T>(object, PROPERTIES, 'Get', face, name)
  }

  roleOf(object: Reference): Promise<number> {
    return this.ask(object, ACCESSIBLE, 'GetRole')
  }

  nameOf(object: Reference): Promise<string> {
    return this.property(object, ACCESSIBLE, 'Name')
  }

  interfacesOf(object: Reference): Promise<string[]> {
    return this.ask(object, ACCESSIBLE, 'GetInterfaces')
  }

  async parentOf(object: Reference): Promise<Reference | null> {
    const parent = await this.property<Reference>(object, ACCESSIBLE, 'Parent')
    return isNothing(parent) ? null : parent
  }

  /** None for an object that is gone or doesn't say. */
  async childrenOf(object: Reference): Promise<Reference[]> {
    const children = await this.ask<Reference[]>(object, ACCESSIBLE, 'GetChildren').catch(() => [])
    return children.filter((child) => !isNothing(child))
  }

  async hasState(object: Reference, state: keyof typeof STATES): Promise<boolean> {
    const states = await this.ask<number[]>(object, ACCESSIBLE, 'GetState').catch(() => [0, 0])
    // Focused is bit 12, so a first word of 4096 shifts down to 1 and answers true. A failed call
    // counts as no state at all.
    return ((states[0]! >>> STATES[state]) & 1) === 1
  }

  /** Browsers, and applications built on one, describe what they show once somebody asks for attributes. */
  async wake(application: Reference): Promise<void> {
    // The answer is thrown away, since being asked is what makes the application describe itself.
    await this.ask(application, ACCESSIBLE, 'GetAttributes').catch(() => {})
  }

  /**
   * The bus itself answers this, not the application, so even one that hangs can be identified.
   */
  pidOf([owner]: Reference): Promise<number | null> {
    const question = { member: 'GetConnectionUnixProcessID', signature: 's', body: [owner] }
    return this.connection.invokeDbus<number>(question).catch(() => null)
  }
}

/**
 * AT-SPI has no empty reference and names a missing object by a path that ends in "/null".
 */
const isNothing = ([owner, path]: Reference): boolean => !owner || path.endsWith('/null')
