import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'

/** Tests keep their keyboards in a folder that stands for the computer's own. */
export const ROOT = process.env.RAVVEL_DEVICES_ROOT || '/'

export const EVENTS = join(ROOT, 'dev/input')

/** The program that may hear and press keys. */
export const PROGRAM = '/usr/libexec/ravvel-keys'

/** How it calls the keyboard that it plays. */
const OWN_KEYBOARD = 'Ravvel'

const LETTERS_AND_SPACE = [30, 48, 57]

export const isInstalled = (): boolean => existsSync(join(ROOT, PROGRAM))

/** The keyboards that are plugged in, and with them the mice that have one of these buttons. */
export function devicesWith(buttons: number[]): string[] {
  return readdirSync(EVENTS).filter((name) => {
    if (!name.startsWith('event') || describe(name, 'name') === OWN_KEYBOARD) return false
    const keys = describe(name, 'capabilities/key').split(' ').reverse()
    const has = (key: number) => ((BigInt(`0x${keys[key >> 6] || 0}`) >> BigInt(key & 63)) & 1n) === 1n
    return LETTERS_AND_SPACE.every(has) || buttons.some(has)
  })
}

export function isCapsLockOn(): boolean {
  const leds = join(ROOT, 'sys/class/leds')
  try {
    const capsLocks = readdirSync(leds).filter((name) => name.endsWith('capslock'))
    return capsLocks.some((name) => readFileSync(join(leds, name, 'brightness'), 'utf8').trim() !== '0')
  } catch {
    return false
  }
}

function describe(device: string, what: string): string {
  try {
    return readFileSync(join(ROOT, 'sys/class/input', device, 'device', what), 'utf8').trim()
  } catch {
    // It has just been unplugged.
    return ''
  }
}
