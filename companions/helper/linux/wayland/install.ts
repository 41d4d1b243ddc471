import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { EARS } from './devices'

/** What packages bring along; it lies beside the helper for whoever has no package. */
export const FILES = [
  { file: 'ravvel-ears', mode: 755, to: EARS },
  { file: 'app.ravvel.policy', mode: 644, to: '/usr/share/polkit-1/actions/app.ravvel.policy' },
  { file: '70-ravvel.rules', mode: 644, to: '/usr/lib/udev/rules.d/70-ravvel.rules' },
]

/** Has the system ask the person for a password, and then installs what hears and presses keys in every window. */
export async function install(): Promise<boolean> {
  const commands = FILES.map(({ file, mode, to }) => {
    const content = readFileSync(join(__dirname, 'installed', file), 'utf8')
    return `install -D -m ${mode} /dev/stdin "$DESTDIR${to}" <<'END'\n${content}END\n`
  })
  return (await asRoot(['sh'], ['set -e\n', ...commands].join(''))) && (await openHands())
}

/** Has the device opened by which we press keys. After the next start of the computer, it is so by itself. */
export const openHands = (): Promise<boolean> => asRoot([EARS])

function asRoot(command: string[], input = ''): Promise<boolean> {
  return new Promise((resolve) => {
    const program = spawn('pkexec', command, { stdio: ['pipe', 'ignore', 'inherit'] })
    program.on('error', () => resolve(false))
    program.on('exit', (code) => resolve(code === 0))
    program.stdin.on('error', () => {})
    program.stdin.end(input)
  })
}
