/*
 * Records, plays and lists sound for the rest of the helper, and passes on news about devices and
 * users. Each recording stays in a set until it closes, so that closing the whole can reach those
 * still open. Nothing here reopens a recording: when the loudspeaker changes, the listeners are
 * told and have to act.
 */
import { wavOf } from '../../audio/wav'
import {
  type Capture,
  type CaptureListener,
  COMPUTER_SOUND,
  type MicrophoneUser,
  type Sound,
} from '../../system'
import { microphoneUsers } from '../consent'
import { aside, koffi } from '../native/koffi'
import { WindowsCapture } from './capture'
import { computerSoundId, isBuiltIn, microphones } from './devices'

const PlaySoundW = koffi.load('winmm.dll').func('int PlaySoundW(void *sound, void *module, uint32 how)')

const MEANWHILE = 1
const NOTHING_ELSE = 2
const FROM_MEMORY = 4

/** How soon a recording of the computer's sound follows the person to headphones that they have put on. */
const LOOK_MS = 1000

export class WindowsSound implements Sound {
  private readonly defaultsListeners = new Set<() => void>()
  private readonly usersListeners = new Set<() => void>()
  private readonly captures = new Set<WindowsCapture>()
  /** Windows reads a sound while it plays. */
  private playing: bigint | null = null

  capture(device: string | null, listener: CaptureListener): Capture {
    // The callback names `capture` before it is assigned. That works because the constructor
    // doesn't call it directly: even a refused permission closes the capture only in a later
    // microtask, after the line below has added it.
    const capture = new WindowsCapture(device, listener, () => this.captures.delete(capture))
    this.captures.add(capture)
    if (device === COMPUTER_SOUND) this.followSpeaker(capture)
    return capture
  }

  play(samples: Int16Array): void {
    const wav = wavOf(samples)
    // Memory outside the JavaScript heap, which no garbage collection takes while Windows still
    // reads it.
    const sound = koffi.alloc('uint8', wav.length) as bigint
    koffi.encode(sound, koffi.array('uint8', wav.length), wav)
    // Remembered before the field changes, so that the callback frees the predecessor and not the
    // sound just begun. The latest sound stays allocated until the next one.
    const last = this.playing
    this.playing = sound
    void aside(PlaySoundW, sound, null, MEANWHILE | NOTHING_ELSE | FROM_MEMORY).then(() => {
      // It has ended with the beginning of this one.
      if (last) koffi.free(last)
    })
  }

  async microphones() {
    return microphones()
  }

  async isBuiltIn(uid: string): Promise<boolean | undefined> {
    return isBuiltIn(uid)
  }

  async computerSound(): Promise<string> {
    return computerSoundId()
  }

  onDefaultsChange(listener: () => void): () => void {
    this.defaultsListeners.add(listener)
    return () => this.defaultsListeners.delete(listener)
  }

  async users(): Promise<MicrophoneUser[]> {
    return microphoneUsers()
  }

  onUsersChange(listener: () => void): () => void {
    this.usersListeners.add(listener)
    return () => this.usersListeners.delete(listener)
  }

  /** Somebody has begun or ceased to use the microphone. */
  noticeUsers(): void {
    for (const tell of this.usersListeners) tell()
  }

  /** A process that ends with an open device crashes. */
  close(): void {
    // Each capture removes itself from the set during this loop, which a Set allows. Unlike
    // `stop`, this doesn't fetch the samples that are left.
    for (const capture of this.captures) capture.close()
  }

  private followSpeaker(capture: WindowsCapture): void {
    const looking = setInterval(() => {
      // The timer ends itself at the first look after the capture is over. While the device is
      // still opening, its id is null and nothing is compared. Later the listeners are told at
      // every look until the ids agree again or the capture ends; a missing loudspeaker, whose id
      // is empty, counts as a change.
      if (capture.isOver) clearInterval(looking)
      else if (capture.device && computerSoundId() !== capture.device) {
        for (const tell of this.defaultsListeners) tell()
      }
    }, LOOK_MS)
  }
}
