import { execFileSync } from 'node:child_process'
import {
  closeSync,
  createReadStream,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'

export type Move = [code: number, down: boolean]

const EVENT_BYTES = 24
const KEY_EVENT = 1

/** A keyboard has all letters, a mouse nothing but buttons. */
const KEYS = {
  keyboard: '402000000 3803078f800d001 feffffdfffefffff fffffffffffffffe',
  mouse: '1f0000 0 0 0 0',
}

/** What the helper's program of root's plays is a keyboard, too, and appears among the others. */
const PLAYED = 'event99'

/** Whoever runs the tests. */
export const ME = process.getuid?.() ?? 0
const MY_SCREEN = 2

/**
 * A folder that stands for a computer: keyboards are named pipes in it, and so is the device by which programs press
 * keys. In `bin` are the system's programs that say who sits there, and what root does for whom.
 */
export class TestDevices {
  private readonly devices = new Map<string, number>()

  /** `onPressed` is told what the helper presses, which reaches the desktop. */
  constructor(
    readonly folder: string,
    onPressed: (code: number, down: boolean) => void,
  ) {
    for (const made of ['bin', 'dev/input', 'sys/class/tty/tty0', 'run/systemd/seats']) {
      mkdirSync(join(folder, made), { recursive: true })
    }
    for (const [name, program] of Object.entries(PROGRAMS)) {
      writeFileSync(join(folder, 'bin', name), program.replaceAll('$ROOT', folder), { mode: 0o755 })
    }
    execFileSync('mkfifo', ['-m', '666', join(folder, 'dev/uinput')])
    this.plugIn(PLAYED, 'keyboard', 'Ravvel')
    this.seat(ME)
    this.slowDown(0)
    const played = openSync(join(folder, 'dev/uinput'), 'r+')
    createReadStream('', { fd: played, highWaterMark: EVENT_BYTES }).on('data', (event) => {
      const data = Buffer.from(event)
      if (data.readUInt16LE(16) !== KEY_EVENT) return
      const move: Move = [data.readUInt16LE(18), data.readInt32LE(20) === 1]
      this.move([move], PLAYED)
      onPressed(...move)
    })
  }

  /** Programs with this environment take the folder for the computer. */
  get env() {
    return { PATH: `${join(this.folder, 'bin')}:${process.env.PATH}`, RAVVEL_DEVICES_ROOT: this.folder }
  }

  plugIn(name: string, kind: keyof typeof KEYS, called = `Test ${kind}`): void {
    const about = join(this.folder, 'sys/class/input', name, 'device')
    mkdirSync(join(about, 'capabilities'), { recursive: true })
    writeFileSync(join(about, 'name'), `${called}\n`)
    writeFileSync(join(about, 'capabilities/key'), `${KEYS[kind]}\n`)
    const device = join(this.folder, 'dev/input', name)
    execFileSync('mkfifo', [device])
    this.devices.set(name, openSync(device, 'r+'))
  }

  unplug(name: string): void {
    rmSync(join(this.folder, 'dev/input', name))
    closeSync(this.devices.get(name)!)
  }

  /** `at`: when it happened, in seconds. */
  move(moves: Move[], device = 'event0', at = Date.now() / 1000): void {
    this.send(device, at, ...moves.map(([code, down]) => [KEY_EVENT, code, down ? 1 : 0]))
  }

  /** The kernel had more to tell than it keeps for a program. */
  loseEvents(device: string): void {
    this.send(device, Date.now() / 1000, [0, 3, 0])
  }

  /** Has a person sit down: on their own screen, or, `screen`, on that of somebody else who has left. */
  seat(person: number, screen = person === ME ? MY_SCREEN : MY_SCREEN + 1): void {
    writeFileSync(join(this.folder, `run/c${person}`), `User=${person}\nVTNr=${screen}\n`)
    writeFileSync(join(this.folder, 'run/seat0'), `ActiveSession=c${person}\n`)
    // Logind replaces its file, too.
    const file = join(this.folder, 'run/systemd/seats/seat0')
    writeFileSync(`${file}.new`, '')
    renameSync(`${file}.new`, file)
    this.show(screen)
  }

  /** Changes the screen, of which logind learns later. */
  show(screen: number): void {
    writeFileSync(join(this.folder, 'sys/class/tty/tty0/active'), `tty${screen}\n`)
  }

  /** Changes the screen right after the next key that the helper presses. */
  showAfterKey(screen: number): void {
    writeFileSync(join(this.folder, 'run/next-screen'), `tty${screen}\n`)
  }

  /** How long logind takes for each answer, as on a busy computer. */
  slowDown(seconds: number): void {
    writeFileSync(join(this.folder, 'run/slowness'), `${seconds}\n`)
  }

  /** What becomes of the system's question for a password: a number to end with, or null for the right password. */
  answer(refusal: number | null): void {
    writeFileSync(join(this.folder, 'run/refusal'), String(refusal ?? ''))
  }

  /** How the kernel was told to make the played keyboard. */
  get played(): string {
    return readFileSync(join(this.folder, 'run/played'), 'utf8')
  }

  private send(device: string, at: number, ...events: number[][]): void {
    const data = events.map(([type, code, value]) => {
      const event = Buffer.alloc(2 * EVENT_BYTES)
      for (const start of [0, EVENT_BYTES]) event.writeBigInt64LE(BigInt(Math.floor(at)), start)
      event.writeUInt16LE(type!, 16)
      event.writeUInt16LE(code!, 18)
      event.writeInt32LE(value!, 20)
      return event
    })
    writeSync(this.devices.get(device)!, Buffer.concat(data))
  }
}

const PROGRAMS = {
  /** Runs our own program for whoever sits at the computer, as its policy says, and asks about all others. */
  pkexec: `#!/bin/sh
[ "$1" != --disable-internal-agent ] || shift
if [ "$1" = sh ]; then
  refusal=$(cat "$ROOT/run/refusal" 2>&-)
  [ -z "$refusal" ] || exit "$refusal"
  exec env -i PATH="$ROOT/bin:$PATH" DESTDIR="$ROOT" "$@"
fi
grep -q ">$1<" "$ROOT/usr/share/polkit-1/actions/app.ravvel.policy" && [ -x "$ROOT$1" ] || exit 127
sed 's#/dev/#$ROOT&#; s#/sys/#$ROOT&#; s#/run/#$ROOT&#; s#/usr/bin:#$ROOT/bin:&#' "$ROOT$1" >"$ROOT/run/program"
exec env -i PKEXEC_UID="$(id -u)" perl -T "-I$ROOT/bin" -MKernel "$ROOT/run/program"
`,
  loginctl: `#!/bin/sh
read -r seconds <"$ROOT/run/slowness"
[ "$seconds" = 0 ] || sleep "$seconds"
while read -r line; do
  for property; do [ "$property" != "--property=\${line%%=*}" ] || echo "$line"; done
done <"$ROOT/run/$2"
`,
  udevadm: '#!/bin/sh\n',
  /** Named pipes take no orders. */
  'Kernel.pm': `package Kernel;
my ($keys, $name) = (0);
*CORE::GLOBAL::ioctl = sub (*$$) {
  my (undef, $request, $value) = @_;
  if ($request == 0x40045564) { $keys = 0 if $value == 1 }
  elsif ($request == 0x40045565) { $keys++ }
  elsif ($request == 0x405c5503) { $name = unpack 'x8 Z80', $value if length $value == 92 }
  elsif ($request == 0x5501 && defined $name) {
    open my $played, '>', '$ROOT/run/played';
    print $played "$name with $keys keys";
  }
  else { return }
  return '0 but true';
};
*CORE::GLOBAL::syswrite = sub (*$;$$) {
  my $written = CORE::syswrite $_[0], $_[1];
  rename '$ROOT/run/next-screen', '$ROOT/sys/class/tty/tty0/active' if length $_[1] == 48;
  return $written;
};
1;
`,
}
