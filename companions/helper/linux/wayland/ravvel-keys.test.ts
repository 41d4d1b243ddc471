import { type ChildProcess, spawn } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { createInterface } from 'node:readline'
import { afterAll, beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { until } from '../../testing'
import { install } from './install'
import { ME, type Move, TestDevices } from './testing-devices'

const SOMEBODY_ELSE = 4711
const CTRL = 29
const SHIFT = 42
const ESCAPE = 1
const S = 31
const BACK = 275
const CLICK = 272

const strike = (code: number): Move[] => [
  [code, true],
  [code, false],
]

describe.skipIf(process.platform !== 'linux')('the program that hears and presses keys', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-keys-'))
  const pressed: string[] = []
  let devices: TestDevices
  let program: ChildProcess
  let said: string[]
  let complaints: string

  const start = async () => {
    program = spawn('pkexec', ['/usr/libexec/ravvel-keys'])
    said = []
    complaints = ''
    const lines = createInterface({ input: program.stdout! })
    lines.on('line', (line) => said.push(line))
    program.stderr!.on('data', (part) => {
      complaints += part
    })
    await until('its start', () => expect(said).toEqual(['listening']))
  }
  const tell = (line: string) => program.stdin!.write(`${line}\n`)
  /** Has it carry out a command, and answers all that it says until then. */
  const answer = async (line: string) => {
    said.length = 0
    tell(line)
    await until('an answer', () => expect(said.at(-1)).toMatch(/^(pressed|refused)$/))
    return said.join(', ')
  }
  /** What it tells of keys; it hears them before it looks at its next command. */
  const heard = async (moves: Move[], device?: string, at?: number) => {
    devices.move(moves, device, at)
    return (await answer('press')).replace(/(, )?(pressed|refused)$/, '')
  }

  const ended = () => new Promise((resolve) => program.on('exit', resolve))

  beforeAll(async () => {
    devices = new TestDevices(folder, (code, down) => pressed.push(`${down ? '+' : '-'}${code}`))
    vi.stubEnv('PATH', devices.env.PATH)
    expect(await install()).toBe(true)
    for (const name of ['event0', 'event1']) devices.plugIn(name, 'keyboard')
    await start()
    await answer('hear event0 event1\npress')
  })

  afterAll(() => {
    program.kill()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })

  beforeEach(() => {
    devices.seat(ME)
    pressed.length = 0
  })

  it.each<[string, Move[], string]>([
    ['letters, but not which', [...strike(S), ...strike(S)], '0 1, 0 1'],
    [
      'Shift and Escape',
      [[SHIFT, true], ...strike(S), [SHIFT, false], ...strike(ESCAPE)],
      '42 1, 0 1, 42 0, 1 1, 1 0',
    ],
    [
      'a shortcut',
      [
        [CTRL, true],
        [S, true],
        [CTRL, false],
        [S, false],
      ],
      '29 1, 31 1, 29 0, 31 0',
    ],
    ['letters after a shortcut', [[CTRL, true], [CTRL, false], ...strike(S)], '29 1, 29 0, 0 1'],
    ['a mouse’s further buttons, and no click', [...strike(CLICK), ...strike(BACK)], '275 1, 275 0'],
  ])('tells of %s', async (_, moves, expected) => {
    expect(await heard(moves)).toBe(expected)
  })

  it('learns no letter from Ctrl on another keyboard', async () => {
    expect(await heard([[CTRL, true]], 'event1')).toBe('29 1')
    expect(await heard(strike(S))).toBe('0 1')
    expect(await heard([[CTRL, false]], 'event1')).toBe('29 0')
  })

  it('lets go of what nobody will hear released', async () => {
    expect(await heard([[CTRL, true]])).toBe('29 1')
    devices.loseEvents('event0')
    expect(await heard(strike(S))).toBe('29 0, 0 1')

    devices.plugIn('event2', 'keyboard')
    await answer('hear event0 event1 event2\npress')
    expect(await heard([[CTRL, true]], 'event2')).toBe('29 1')
    devices.unplug('event2')
    expect(await answer('press')).toBe('29 0, pressed')
  })

  it('presses strokes one after the other, on a keyboard with every key', async () => {
    expect(devices.played).toBe('Ravvel with 247 keys')
    expect(await answer('press 42+30 28')).toBe('pressed')
    await until('the keys', () => expect(pressed.join(' ')).toBe('+42 +30 -30 -42 +28 -28'))
  })

  it('neither hears nor presses while somebody else sits at the computer', async () => {
    expect(await heard([[CTRL, true]])).toBe('29 1')
    devices.seat(SOMEBODY_ELSE)
    // What was pressed before has to come up again.
    expect(await heard([...strike(S), [CTRL, false], [SHIFT, true], ...strike(ESCAPE)])).toBe('29 0')
    expect(await answer('press 28')).toBe('refused')
    // Logind still takes the screen for the first person's.
    devices.seat(ME)
    devices.show(7)
    expect(await answer('press 28')).toBe('refused')
    // The other person has logged in where the first one was before.
    devices.seat(ME)
    expect(await heard(strike(ESCAPE))).toBe('1 1, 1 0')
    devices.seat(SOMEBODY_ELSE, 2)
    expect(await heard(strike(ESCAPE))).toBe('')
    expect(await answer('press 28')).toBe('refused')
    devices.seat(ME)
    expect(await heard([[SHIFT, false], ...strike(ESCAPE)])).toBe('1 1, 1 0')
    expect(await answer('press 28')).toBe('pressed')
    await until('the key', () => expect(pressed.join(' ')).toBe('+28 -28'))
  })

  it('lets go in the middle of a stroke when somebody else sits down', async () => {
    devices.showAfterKey(7)
    expect(await answer('press 29+56+30 28')).toBe('refused')
    await until('the keys', () => expect(pressed.join(' ')).toBe('+29 -29'))
  })

  it('hears again after logind has failed to answer', async () => {
    const seat = join(folder, 'run/seat0')
    devices.show(7)
    expect(await heard(strike(S))).toBe('')
    devices.seat(ME)
    renameSync(seat, `${seat}.away`)
    expect(await heard(strike(S))).toBe('')
    renameSync(`${seat}.away`, seat)
    devices.move(strike(S))
    await until('the key', () => expect(said).toContain('0 1'))
  })

  it('leaves time for others, however much it is told', async () => {
    const started = performance.now()
    await answer(`${'hear event0 event1\n'.repeat(200)}press`)
    expect(performance.now() - started).toBeGreaterThan(200)
  })

  it('loses no key while it waits for logind', async () => {
    // On another screen, what it knows is worth nothing.
    devices.show(7)
    expect(await heard(strike(S))).toBe('')
    devices.seat(ME)
    devices.slowDown(0.7)
    expect(await heard([...strike(S), ...strike(S), ...strike(S), ...strike(S)])).toBe('0 1, 0 1, 0 1, 0 1')
    devices.slowDown(0)
  })

  it('tells nothing that has waited, as it may be somebody else’s', async () => {
    expect(
      await heard(
        [
          [CTRL, true],
          [S, true],
        ],
        'event0',
        Date.now() / 1000 - 10,
      ),
    ).toBe('')
    expect(
      await heard([
        [S, false],
        [CTRL, false],
      ]),
    ).toBe('')
  })

  it.each([
    ['a path', 'hear ../../etc/shadow'],
    ['no name', 'hear event0\0'],
    ['no key', 'press 0'],
    ['a key too many', 'press 248'],
    ['more keys than a hand has', 'press 2+3+4+5+6+7'],
    ['no number', 'press 30+-1'],
    ['no command', 'open event0'],
    ['no end', `press ${'30 '.repeat(5000)}`],
  ])('ends when it is told %s', async (_, line) => {
    const end = ended()
    tell(line)
    await end
    expect(complaints).toMatch(/can't be done|no such key|too long/)
    await start()
  })

  it.each([
    ['takes back what older versions opened', '# nothing', 0o600],
    ['leaves open what another program opens, too', 'KERNEL=="uinput", TAG+="uaccess"', 0o660],
    ['leaves open what a group may open', 'KERNEL=="uinput", GROUP="input", MODE="0660"', 0o660],
  ])('%s', async (_, rule, mode) => {
    const old = ['usr/libexec/ravvel-ears', 'usr/lib/udev/rules.d/70-ravvel.rules']
    const tag = 'run/udev/static_node-tags/uaccess/uinput'
    for (const file of [...old, tag, 'etc/udev/rules.d/60-games.rules']) {
      mkdirSync(dirname(join(folder, file)), { recursive: true })
      writeFileSync(join(folder, file), rule)
    }
    chmodSync(join(folder, 'dev/uinput'), 0o660)
    await install()
    expect(old.filter((file) => existsSync(join(folder, file)))).toEqual([])
    expect(existsSync(join(folder, tag))).toBe(mode !== 0o600)
    expect(statSync(join(folder, 'dev/uinput')).mode & 0o777).toBe(mode)
  })

  it('ends with its input', async () => {
    tell('hear event0 event1')
    const end = ended()
    program.stdin!.end()
    await end
  })
})
