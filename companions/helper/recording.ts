/*
 * Registers tests that run a helper on a virtual desktop and judge it by its answers, its events
 * and the files it writes. A test takes both from its bench, starts a recording or a meeting,
 * disturbs it with sound, devices or a pause, and ends it. The `meetingSegment` events lead to the
 * files of a meeting, whose samples show which channel had a voice. Where only later news may
 * count, `helper.events` is emptied first, and a test that chooses a device gives the choice back.
 */
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { type HelperProcess, until, type VirtualDesktop } from './testing'

/**
 * A function, because the tests are registered before the desktop and the helper need to exist;
 * each test asks for them when it runs.
 */
type Bench = () => { desktop: VirtualDesktop; helper: HelperProcess }

/** What every helper does with microphones and loudspeakers, whichever sound server has them. */
export function records(bench: Bench): void {
  it('keeps what was said when the chosen microphone is unplugged, and hears it again later', async () => {
    const { desktop, helper } = bench()
    const { devices } = await helper.call('listDevices')
    const chosen = (devices as Array<{ uid: string; name: string }>).find(({ name }) => name === 'Microphone')
    await helper.call('selectDevice', { uid: chosen!.uid })
    const path = join(desktop.folder, 'unplugged.wav')
    const recording = { path, maxSeconds: 60, startCue: false }
    await helper.call('startRecording', recording)
    await desktop.speak('hello')
    await desktop.unplugMicrophone()
    const stopped = await helper.next('recordingStopped')
    expect(stopped).toMatchObject({ path, reason: 'deviceLost' })
    expect(stopped.speechMs).toBeGreaterThan(0)
    // The loss has already ended the recording, so there is nothing left to stop.
    expect(await helper.call('stopRecording')).toMatchObject({ code: 'notRecording' })
    await desktop.plugInMicrophone()
    expect(await helper.call('startRecording', recording)).toMatchObject({ event: 'startRecording' })
    await helper.call('cancelRecording')
    // Both recordings used this path, so cancelling has to leave nothing of either.
    expect(existsSync(path)).toBe(false)
    await helper.call('selectDevice', { uid: null })
  })

  it('records a meeting with the person left and the others right', async () => {
    const { desktop, helper } = bench()
    const dir = join(desktop.folder, 'meeting')
    await helper.call('startMeeting', { dir, prefix: 'm', segmentSeconds: 1, quietSeconds: 20, system: true })
    await desktop.speak('good morning everybody, nice to see you')
    await desktop.run('paplay', '--device=speaker', join(desktop.folder, 'words.wav'))
    const stopped = await helper.call('stopMeeting')
    const chunks = helper.events.filter(({ event }) => event === 'meetingSegment')
    expect(stopped.chunks).toBe(chunks.length)
    // With segments of one second the starts have to be 0, 1000, 2000 and so on, without a gap or
    // a repetition.
    expect(chunks.map(({ startMs }) => startMs)).toEqual(chunks.map((_, index) => index * 1000))
    const total = chunks.reduce((sum, { seconds }) => sum + Number(seconds), 0)
    expect(total).toBeCloseTo(Number(stopped.recordedSeconds), 3)
    const heard = lanesHeard(helper)
    // Only the ends are compared, since a piece in between may hold both voices or, after the
    // filter, be missing.
    expect([heard[0], heard.at(-1)]).toEqual(['left', 'right'])
  })

  it('goes on with a meeting that was paused for a moment', async () => {
    const { desktop, helper } = bench()
    await helper.call('startMeeting', { dir: join(desktop.folder, 'paused') })
    // Sent together, so the helper is told to resume before the pause has been answered.
    await Promise.all([helper.call('pauseMeeting'), helper.call('resumeMeeting')])
    helper.events.length = 0
    await helper.next('meetingLevel')
    await helper.call('stopMeeting')
  })
}

/** Linux' sound servers move recordings to other devices when some come and go. */
export function recordsWhereDevicesChange(bench: Bench): void {
  it('hears both sides again after the only microphone was plugged in anew', async () => {
    const { desktop, helper } = bench()
    await helper.call('startMeeting', { dir: join(desktop.folder, 'anew'), segmentSeconds: 1, system: true })
    await desktop.speak('hello')
    await desktop.unplugMicrophone()
    const lost = expect.objectContaining({ event: 'meetingLane', lane: 'mic', state: 'failed' })
    await until('the loss', () => expect(helper.events).toContainEqual(lost))
    await desktop.plugInMicrophone()
    for (const [device, lane] of [
      ['speaker', 'right'],
      ['mouth', 'left'],
    ])
      await until(`the ${lane} lane`, async () => {
        // Each attempt starts afresh, so a voice from an earlier one can't pass for this lane's.
        helper.events.length = 0
        await desktop.run('paplay', `--device=${device}`, join(desktop.folder, 'words.wav'))
        // The match is exact: a piece with both voices reads "left and right" and wouldn't count,
        // so one side plays at a time.
        expect(lanesHeard(helper)).toContain(lane)
      })
    await helper.call('stopMeeting')
  })

  it('hears the microphone that the person chooses in the middle of a meeting', async () => {
    const { desktop, helper } = bench()
    const plugIn = (...what: string[]) => desktop.run('pactl', 'load-module', ...what)
    // `pactl` answers the number of the loaded module, which is needed to unload it at the end.
    const cable = await plugIn('module-null-sink', 'sink_name=cable', 'norewinds=1')
    // What is played to `cable` comes out of its monitor, and so out of this microphone.
    await plugIn('module-remap-source', 'source_name=headset', 'master=cable.monitor')
    await desktop.speak('hello')
    await helper.call('startMeeting', { dir: join(desktop.folder, 'chosen'), segmentSeconds: 1 })
    await helper.call('selectDevice', { uid: 'headset' })
    await until('the headset', async () => {
      helper.events.length = 0
      await desktop.run('paplay', '--device=cable', join(desktop.folder, 'words.wav'))
      expect(lanesHeard(helper)).toContain('left')
    })
    await helper.call('stopMeeting')
    await helper.call('selectDevice', { uid: null })
    await desktop.run('pactl', 'unload-module', cable)
  })
}

/** Where there was a voice in each piece of a meeting that the helper has told of, unless nobody spoke. */
const lanesHeard = ({ events }: HelperProcess): string[] =>
  events
    .filter(({ event }) => event === 'meetingSegment')
    .map(({ path }) => lanesOf(String(path)))
    .filter((lanes) => lanes !== 'silence')

/** In which of its two channels a recording has a voice. */
function lanesOf(path: string): string {
  // Skips the 44 bytes of the WAV header, which would otherwise be read as samples.
  const samples = readFileSync(path).subarray(44)
  const isLoud = (lane: number) => {
    // Samples of two bytes alternate between the channels: left stands at 0, 4, 8, right at 2, 6,
    // 10. One sample beyond 1000, of at most 32768, is enough for a voice.
    for (let at = lane * 2; at < samples.length; at += 4)
      if (Math.abs(samples.readInt16LE(at)) > 1000) return true
    return false
  }
  const loud = ['left', 'right'].filter((_, lane) => isLoud(lane))
  return loud.join(' and ') || 'silence'
}
