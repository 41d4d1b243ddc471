import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { KeyboardLayout } from '@ravvel/contract/helper'
import type { Keyboard, KeyboardInfo } from '../../shared/records/setup'
import type { HelperManager } from './manager'

export interface KeyboardDeps {
  helper: Pick<HelperManager, 'call'>
  platform: string
  env: Record<string, string | undefined>
  /** The layout that the helper found on this Mac. */
  layout(): KeyboardLayout | undefined
  locale(): string
}

const APPLE = 1452

/** The keyboards of a Mac; null when they can't be told. */
export async function connectedKeyboards({
  platform,
  env,
}: Pick<KeyboardDeps, 'platform' | 'env'>): Promise<Keyboard[] | null> {
  if (env.RAVVEL_E2E_KEYBOARDS !== undefined) return parseJson(env.RAVVEL_E2E_KEYBOARDS) ?? null
  if (platform !== 'darwin') return null
  const options = { timeout: 3000, maxBuffer: 8_388_608 }
  return promisify(execFile)('/usr/sbin/ioreg', ['-r', '-c', 'IOHIDDevice', '-d', '1'], options).then(
    ({ stdout }) => parseIoregKeyboards(stdout),
    () => null,
  )
}

export function parseIoregKeyboards(listing: string): Keyboard[] {
  return listing
    .split('+-o ')
    .slice(1)
    .flatMap((device) => {
      const entry = (key: string) => new RegExp(`"${key}" = (?:"([^"]*)"|(\\S+))`).exec(device)
      const value = (key: string) => entry(key)?.[1] ?? entry(key)?.[2]
      // The generic desktop page, and on it the usage "keyboard".
      if (value('PrimaryUsagePage') !== '1' || value('PrimaryUsage') !== '6') return []
      const vendorId = Number(value('VendorID') ?? Number.NaN)
      return {
        name: value('Product') ?? 'Keyboard',
        vendorId: Number.isNaN(vendorId) ? null : vendorId,
        builtIn: ['Yes', '1'].includes(value('Built-In') ?? ''),
      }
    })
}

export async function keyboardSpec(deps: KeyboardDeps): Promise<KeyboardInfo> {
  const { env, platform } = deps
  const given = env.RAVVEL_E2E ? parseJson<KeyboardInfo>(env.RAVVEL_E2E_KEYBOARD_SPEC ?? '') : undefined
  return given ?? (platform === 'darwin' ? macKeyboard(deps) : pcKeyboard(deps))
}

async function macKeyboard(deps: KeyboardDeps): Promise<KeyboardInfo> {
  const keyboards = (await connectedKeyboards(deps)) ?? []
  const layout = deps.layout() ?? (deps.locale() === 'ja' ? 'jis' : 'ansi')
  const apple = keyboards.find(({ builtIn, vendorId }) => !builtIn && vendorId === APPLE)
  if (apple) return { kind: 'apple', layout, numpad: /numeric|keypad/i.test(apple.name) }
  if (keyboards.length === 0 || keyboards.some(({ builtIn }) => builtIn)) return { kind: 'macbook', layout }
  return { kind: 'pc', layout: layout === 'jis' ? 'jis' : 'ansi' }
}

async function pcKeyboard({ helper, platform, locale }: KeyboardDeps): Promise<KeyboardInfo> {
  const answer = await helper.call('keyboardLayout', {}, 2000).catch(() => null)
  const altGr = answer?.altGr === true
  return {
    kind: 'pc',
    layout: locale() === 'ja' ? 'jis' : altGr ? 'iso' : 'ansi',
    ...(altGr && { altGr }),
    ...(platform === 'linux' && { linux: true }),
  }
}

function parseJson<T>(text: string): T | undefined {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
