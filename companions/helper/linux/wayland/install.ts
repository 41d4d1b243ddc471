import { spawn } from 'node:child_process'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { PROGRAM, ROOT } from './devices'

/** What packages bring along; it lies beside the helper for whoever has no package. */
export const FILES = [
  { file: 'ravvel-keys', mode: 755, to: PROGRAM },
  { file: 'app.ravvel.policy', mode: 644, to: '/usr/share/polkit-1/actions/app.ravvel.policy' },
]

/** Whether that is what this version brings; an older one goes on until the person allows this one. */
export const isCurrent = (): boolean =>
  FILES.every(({ file, to }) => {
    try {
      return readFileSync(join(ROOT, to), 'utf8') === contentOf(file)
    } catch {
      return false
    }
  })

const contentOf = (file: string): string => readFileSync(join(__dirname, 'installed', file), 'utf8')

/**
 * Older versions opened the device by which keys are pressed to everybody at the computer, and it would stay open until
 * the next start. Where a rule says who else may open it, another program needs it.
 */
const CLOSE_DEVICE = `
rm -f "$DESTDIR/usr/libexec/ravvel-ears" "$DESTDIR/usr/lib/udev/rules.d/70-ravvel.rules"
udevadm control --reload
udevadm trigger --settle --subsystem-match=misc --sysname-match=uinput
if ! grep -hs '^[^#]*uinput' "$DESTDIR"/etc/udev/rules.d/* "$DESTDIR"/usr/lib/udev/rules.d/* "$DESTDIR"/lib/udev/rules.d/* |
  grep -Eq 'uaccess|MODE|GROUP'
then
  rm -f "$DESTDIR/run/udev/static_node-tags/uaccess/uinput"
  chmod 600 "$DESTDIR/dev/uinput"
fi
`

/** What `pkexec` ends with when the person closes its question. */
const CLOSED = 126

/**
 * Has the system ask the person for a password, and then installs what hears and presses keys in every window. Answers
 * false when the person doesn't want to, and fails when it can't be done.
 */
export function install(): Promise<boolean> {
  const commands = FILES.map(({ file, mode, to }) => {
    return `install -D -m ${mode} /dev/stdin "$DESTDIR${to}" <<'END'\n${contentOf(file)}END\n`
  })
  const script = ['set -e\nperl -e 1\n', ...commands, CLOSE_DEVICE].join('')
  return new Promise((resolve, reject) => {
    const program = spawn('pkexec', ['sh'], { stdio: ['pipe', 'ignore', 'inherit'] })
    program.on('error', reject)
    program.on('exit', (code) => {
      if (code === 0 || code === CLOSED) resolve(code === 0)
      else reject(new Error(`what hears the keys can’t be installed: pkexec ended with ${code}`))
    })
    program.stdin.on('error', () => {})
    program.stdin.end(script)
  })
}
