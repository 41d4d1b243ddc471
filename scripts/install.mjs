import { spawn, spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync, statSync } from 'node:fs'
import { createRequire } from 'node:module'
import { delimiter, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'

export const root = dirname(dirname(fileURLToPath(import.meta.url)))

/** What the application, its companions and its demonstration call, with the Debian packages that bring it. */
const PROGRAMS = {
  chromium: { packages: ['chromium', 'chromium-sandbox'], for: 'showing the pages without Electron' },
  parec: { packages: ['pulseaudio-utils'], for: 'recording' },
  ffmpeg: { packages: ['ffmpeg'], for: 'reading compressed recordings' },
  Xvfb: { packages: ['xvfb'], for: 'a display of its own' },
  openbox: { packages: ['openbox'], for: 'windows on that display' },
  pulseaudio: { packages: ['pulseaudio'], for: 'a microphone of its own' },
  'dbus-daemon': { packages: ['dbus'], for: 'the accessibility bus' },
  'at-spi-bus-launcher': { packages: ['at-spi2-core'], for: 'the accessibility bus', at: ['/usr/libexec'] },
  flite: { packages: ['flite'], for: 'reading aloud in English' },
  'espeak-ng': { packages: ['espeak-ng'], for: 'reading aloud in other languages' },
  pdftotext: { packages: ['poppler-utils'], for: 'reading PDFs' },
  tesseract: { packages: ['tesseract-ocr'], for: 'reading photos of pages' },
  'heif-convert': { packages: ['libheif-examples'], for: 'opening photos of phones' },
  xclip: { packages: ['xclip'], for: 'the clipboard' },
  xdotool: { packages: ['xdotool'], for: 'pressing keys' },
  zenity: { packages: ['zenity'], for: 'file dialogs' },
  'notify-send': { packages: ['libnotify-bin'], for: 'notifications' },
}

/**
 * What only tests call. It is installed when one of them runs whose path contains `tests`, such as
 * "companions/helper/" or "tests/proxy.test.ts". `optional`: where we can't install it, those tests are skipped.
 */
const TEST_PROGRAMS = {
  'chromium-headless-shell': {
    packages: ['chromium-headless-shell'],
    for: 'looking at pages',
    tests: 'src/pages/',
  },
  sway: { packages: ['sway'], for: 'a Wayland desktop', tests: 'wayland.test.ts' },
  Xwayland: { packages: ['xwayland'], for: 'windows of X on that desktop', tests: 'wayland.test.ts' },
  wireplumber: {
    packages: ['pipewire', 'pipewire-pulse', 'wireplumber'],
    for: 'the sound of that desktop',
    tests: 'wayland.test.ts',
  },
  foot: { packages: ['foot'], for: 'a terminal on that desktop', tests: 'wayland.test.ts' },
  wine64: {
    packages: ['wine64'],
    for: 'Windows',
    at: ['/usr/lib/wine'],
    tests: 'companions/helper/windows.test.ts',
    optional: true,
  },
  xterm: { packages: ['xterm'], for: 'a window to type into', tests: 'companions/helper/' },
  bwrap: {
    packages: ['bubblewrap', 'xdg-dbus-proxy'],
    for: 'programs from a Flatpak',
    tests: 'companions/helper/',
    optional: true,
  },
  'recordings of people': {
    packages: ['pocketsphinx-testdata'],
    for: 'measuring how well they are understood',
    tests: 'speech.bench',
    file: '/usr/share/pocketsphinx/test/data/librivox/transcription',
    optional: true,
  },
  'announcements of a telephone': {
    packages: ['asterisk-core-sounds-en-g722'],
    for: 'measuring how well people are understood',
    tests: 'speech.bench',
    file: '/usr/share/doc/asterisk-core-sounds-en/core-sounds-en.txt.gz',
    optional: true,
  },
}

const DICTATION = ['parec', 'ffmpeg', 'flite']
const LISTEN = ['espeak-ng', 'pdftotext', 'tesseract', 'heif-convert']
/** What shows pages, dialogs and notifications, and keeps the clipboard, where Electron doesn't. */
const WITHOUT_ELECTRON = ['chromium', 'xclip', 'zenity', 'notify-send']
/** The application speaks a sentence into itself where nobody can look. */
const ON_ITS_OWN = [
  ...DICTATION,
  ...WITHOUT_ELECTRON,
  'Xvfb',
  'openbox',
  'pulseaudio',
  'dbus-daemon',
  'at-spi-bus-launcher',
  'xdotool',
]

export const say = (line) => console.log(`» ${line}`)

function onPath(program, more = []) {
  return [...(process.env.PATH ?? '').split(delimiter), ...more].some((folder) => {
    try {
      accessSync(join(folder, program), constants.X_OK)
      return statSync(join(folder, program)).isFile()
    } catch {
      return false
    }
  })
}

export function checkNode() {
  const [major, minor] = process.versions.node.split('.').map(Number)
  if (major > 22 || (major === 22 && minor >= 12) || (major === 20 && minor >= 19)) return
  console.error(`Ravvel needs Node 20.19, or 22.12 or newer; this is ${process.versions.node}.`)
  process.exit(1)
}

/** Whether every npm package is here in the version of the lock file; those for other systems may be missing. */
function hasPackages() {
  try {
    const [wanted, here] = ['package-lock.json', 'node_modules/.package-lock.json'].map(
      (file) => JSON.parse(readFileSync(join(root, file), 'utf8')).packages,
    )
    delete wanted['']
    return Object.entries(wanted).every(([name, { version, optional }]) =>
      here[name] ? here[name].version === version : optional,
    )
  } catch {
    return false
  }
}

export function installPackages() {
  if (hasPackages()) return
  say('Installing packages')
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm'
  const { status } = spawnSync(npm, ['ci', '--include=dev', '--no-fund', '--no-audit', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  })
  if (status !== 0) process.exit(status ?? 1)
}

/** The local service, too, needs the database, which is linked to what Windows doesn't bring. */
export function checkDatabase() {
  try {
    createRequire(import.meta.url)('libsql')
  } catch (error) {
    if (process.platform !== 'win32' || error.code !== 'ERR_DLOPEN_FAILED') throw error
    console.error('The database needs Microsoft’s Visual C++ runtime. Install it, then start again:')
    console.error('  https://aka.ms/vs/17/release/vc_redist.x64.exe')
    process.exit(1)
  }
}

/**
 * Electron's own program, when it is here or can be fetched; a closed network says no within half a second. Its
 * installer shows how far it is, ends a connection that has fallen silent, and says in a line why it failed.
 */
export async function electronBinary() {
  const folder = join(root, 'node_modules/electron')
  const name = join(folder, 'path.txt')
  if (!existsSync(name)) {
    const said = setTimeout(() => say('Fetching Electron'), 1000)
    const named = pathToFileURL(join(root, 'scripts/named-failures.mjs')).href
    const fetching = spawn(
      process.execPath,
      ['--stack-trace-limit=0', '--import', named, join(folder, 'install.js')],
      { stdio: ['ignore', 'inherit', 'inherit'], env: { ...process.env, ELECTRON_GET_USE_PROXY: '1' } },
    )
    await new Promise((resolve) => fetching.on('exit', resolve))
    clearTimeout(said)
  }
  if (!existsSync(name)) return null
  const binary = join(folder, 'dist', readFileSync(name, 'utf8'))
  return existsSync(binary) ? binary : null
}

/** What running the application takes, on a display or without one. */
export function installPrograms({ electron, display }) {
  const wanted = display ? [...DICTATION, ...LISTEN, ...(electron ? [] : WITHOUT_ELECTRON)] : ON_ITS_OWN
  install(wanted.map((name) => [name, PROGRAMS[name]]))
}

/** What these tests or benches take. */
export function installProgramsFor(files) {
  const wanted = Object.entries(TEST_PROGRAMS).filter(([, { tests }]) =>
    files.some((it) => it.includes(tests)),
  )
  install([...Object.entries(PROGRAMS), ...wanted])
}

/** Installs what is missing on Debian, when it may; elsewhere it names the command and ends. */
function install(programs) {
  if (process.platform !== 'linux') return
  const absent = programs.filter(([name, { at, file }]) => (file ? !existsSync(file) : !onPath(name, at)))
  if (absent.length === 0) return

  const asRoot = process.getuid() === 0 ? [] : sudoAnswers() ? ['sudo', '-n'] : null
  const isAllowed = onPath('apt-get') && asRoot
  const missing = absent.filter(([, { optional }]) => isAllowed || !optional)
  if (missing.length === 0) return

  const packages = [...new Set(missing.flatMap(([, it]) => it.packages))]
  const command = ['apt-get', 'install', '-y', '--no-install-recommends', ...packages]
  if (!isAllowed) {
    console.error('These programs are missing:')
    for (const [name, it] of missing) console.error(`  ${name} (${it.for})`)
    console.error(
      onPath('apt-get')
        ? `Install them with:\n  sudo ${command.join(' ')}`
        : `Install them with your package manager. Debian calls their packages:\n  ${packages.join(' ')}`,
    )
    process.exit(1)
  }
  say(`Installing ${packages.join(', ')}`)
  const env = ['env', 'DEBIAN_FRONTEND=noninteractive']
  const run = (...words) => {
    const [program, ...args] = [...asRoot, ...env, ...words]
    return spawnSync(program, args, { stdio: ['ignore', 'ignore', 'pipe'], encoding: 'utf8' })
  }
  run('apt-get', 'update', '-qq')
  const { status, stderr } = run(...command)
  if (status !== 0) {
    console.error(`${stderr}This did not work: ${[...asRoot, ...command].join(' ')}`)
    process.exit(1)
  }
}

const sudoAnswers = () => spawnSync('sudo', ['-n', 'true'], { stdio: 'ignore' }).status === 0
