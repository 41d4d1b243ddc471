/*
 * Builds a bwrap sandbox with the marks by which sandboxOf knows a Flatpak, for tests. The info
 * file is written first, then the proxy is started in a sandbox of the same instance, and programs
 * started later reach the accessibility bus through its socket.
 */
import type { ChildProcess } from 'node:child_process'
import { accessSync, mkdtempSync, readdirSync, readlinkSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { missingPrograms, until, type VirtualDesktop } from '../testing'

export const hasFlatpak = missingPrograms(['bwrap', 'xdg-dbus-proxy', 'dbus-send']).length === 0

/**
 * A sandbox as Flatpak makes them: processes have numbers of their own in it, and another process speaks for them on the
 * accessibility bus. Answers how to start a program there.
 */
export async function openFlatpak(
  desktop: VirtualDesktop,
  application: string,
): Promise<(program: string, args: string[]) => ChildProcess> {
  const folder = mkdtempSync(join(desktop.folder, 'flatpak-'))
  const about = join(folder, 'info')
  // The random folder name differs for each call, so two sandboxes never pass for one program.
  const instance = basename(folder)
  writeFileSync(about, `[Application]\nname=${application}\n\n[Instance]\ninstance-id=${instance}\n`)
  // The root is put together entry by entry: a link "/bin" to "usr/bin" is made anew, folders are
  // bound, and plain files are left out.
  const computer = readdirSync('/', { withFileTypes: true }).flatMap((entry) => {
    const path = `/${entry.name}`
    if (entry.isSymbolicLink()) return ['--symlink', readlinkSync(path), path]
    return entry.isDirectory() ? ['--dev-bind', path, path] : []
  })
  // bwrap works through its arguments in order, so the new /proc has to come after the computer's
  // own is bound.
  const sandbox = [...computer, '--unshare-pid', '--proc', '/proc', '--ro-bind', about, '/.flatpak-info']
  const spawn = (program: string[], env?: NodeJS.ProcessEnv) =>
    desktop.spawn('bwrap', [...sandbox, '--die-with-parent', ...program], env)

  const question = ['--dest=org.a11y.Bus', '/org/a11y/bus', 'org.a11y.Bus.GetAddress']
  const address = await desktop.run('dbus-send', '--print-reply=literal', ...question)
  const bus = join(folder, 'bus')
  spawn(['xdg-dbus-proxy', address, bus])
  // A program started before the socket exists would find no bus.
  await until('the proxy', () => accessSync(bus))
  return (program, args) => spawn([program, ...args], { AT_SPI_BUS_ADDRESS: `unix:path=${bus}` })
}
