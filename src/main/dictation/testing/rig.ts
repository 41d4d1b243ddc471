/*
 * Runs the real `DictationController` against fakes for the helper, the clock, the live stream and
 * the upload service, and collects its views, history, reports and log lines in arrays that tests
 * read. A test drives it by emitting helper events; the controller answers with helper commands,
 * and inserted text ends up in `FakeHelper.field`. Emitting doesn't wait for the work that it
 * starts, so tests have to poll for results. Timers on the fake clock run just when a test passes
 * time. Recordings are real files in a temporary folder, which `dispose` removes.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { HelperCommand } from '@ravvel/contract/helper'
import type { ReceivedFinal, StreamContext } from '@ravvel/contract/stream'
import type { BarView } from '../../../shared/records/bar'
import { defaultShortcutsForPlatform } from '../../../shared/shortcuts'
import type { Clock } from '../../clock'
import { type HeardEvents, HelperError, type HelperLink } from '../../helper/manager'
import type { DictationInput, DictationText } from '../../service/dictation'
import { DictationSessionClient, pendingSessions } from '../../service/dictation-session'
import { ServiceFailed } from '../../service/failure'
import type { DictationStreamFactory, StreamMeta, StreamOptions } from '../../service/stream'
import type { HistoryInput } from '../../store/core'
import { DictationController } from '../controller'
import type { DictationDeps } from '../deps'
import type { DictationReport } from '../timing'

/** A whole dictation without a desktop: a helper that does as the test says, and a service that answers at once. */
export function createRig(change: (deps: DictationDeps) => Partial<DictationDeps> = () => ({})) {
  const recordingsDir = mkdtempSync(join(tmpdir(), 'ravvel-dictation-'))
  const clock = new FakeClock()
  const helper = new FakeHelper()
  const service = new FakeService()
  const views: BarView[] = []
  const history: HistoryInput[] = []
  const reports: DictationReport[] = []
  const log: string[] = []
  let ids = 0

  const deps: DictationDeps = {
    helper: helper as unknown as HelperLink,
    service: () => service,
    // With no stream and no sessions, a plain dictation goes to `FakeService` as a one-shot
    // upload, unless `change` supplies another route.
    stream: () => null,
    sessions: () => null,
    newSession: (deps, id, sessionId) => new DictationSessionClient(deps, id, sessionId),
    pendingSessions,
    person: () => 'person-1',
    edit: () => null,
    // Counts the uploads that reached `FakeService`, failed ones included. A test that replaces
    // `service` has to replace this too, or the count stays at 0.
    traffic: () => ({ requests: service.inputs.length, bytes: 0 }),
    signedIn: () => true,
    settings: () => ({
      hotkey: 'rightCtrl',
      shortcuts: defaultShortcutsForPlatform('linux'),
      language: null,
      translateInto: 'es',
      soundEffects: true,
    }),
    store: {
      add: async (entry) => {
        history.push(entry)
        return { id: `item-${history.length}` }
      },
      words: async () => [],
    },
    library: async () => ({ words: ['Ravvel'], style: null, finish: (text) => text, endsSaved: () => false }),
    practiceProblem: () => null,
    addToNote: () => {},
    uploadRawAudio: () => {},
    recordingsDir,
    hotkeyLabel: () => 'right Ctrl',
    altGrTypes: () => false,
    deviceLocale: () => 'en-GB',
    selfPid: 1,
    isNowhere: async () => false,
    canSendKeys: () => true,
    bundleChanged: () => false,
    onView: (view) => views.push(view),
    onShortcut: () => {},
    onSaved: () => {},
    onReport: (report) => reports.push(report),
    onOpenSettings: () => {},
    onOpenSignIn: () => {},
    log: (line) => log.push(line),
    clock,
    newId: () => `d${++ids}`,
  }
  // What `change` returns wins over the defaults. It is given those defaults, so that an override
  // can wrap one of them.
  const controller = new DictationController({ ...deps, ...change(deps) })
  return {
    controller,
    helper,
    service,
    clock,
    views,
    history,
    reports,
    log,
    recordingsDir,
    dispose() {
      // The controller goes first, while the folder that it records into still exists.
      controller.dispose()
      rmSync(recordingsDir, { recursive: true, force: true })
    },
    /** Holds the key, speaks, and lets go. */
    speak(ms = 2000) {
      helper.emit('gesture', { kind: 'pressStart' })
      helper.emit('gesture', { kind: 'holdStart' })
      // Has to be set before `holdEnd`: the length is read when the recording stops. With 0 the
      // recording counts as having no speech, and nothing but an edit is sent.
      helper.heardMs = ms
      helper.emit('gesture', { kind: 'holdEnd' })
    },
  }
}

export type Rig = ReturnType<typeof createRig>

/** Time that passes when the test says so. */
export class FakeClock implements Clock {
  private time = 1_000_000
  private timers: Array<{ at: number; run: () => void }> = []

  /** By how much somebody has set the computer's clock forward. */
  setForward = 0

  /**
   * Only this reading follows `setForward`. Timers and `elapsed` keep to `time`, so setting the
   * clock forward makes nothing fall due.
   */
  now = (): number => this.time + this.setForward
  elapsed = (): number => this.time

  after = (ms: number, run: () => void): (() => void) => {
    const timer = { at: this.time + ms, run }
    this.timers.push(timer)
    return () => {
      this.timers = this.timers.filter((other) => other !== timer)
    }
  }

  /** Lets the time pass, with everything that falls due in it. */
  pass(ms: number): void {
    const until = this.time + ms
    for (;;) {
      // The list is searched anew each round, since a callback may add a timer that is due in the
      // same pass. In `pass(1000)`, a timer at 400 that sets another for 500 later has that one
      // run too, at 900. Timers due at the same moment run in the order they were set.
      const next = this.timers.filter(({ at }) => at <= until).sort((a, b) => a.at - b.at)[0]
      if (!next) break
      this.timers = this.timers.filter((timer) => timer !== next)
      // The callback sees the moment it was due, not the end of the pass, so a delay that it sets
      // counts from there.
      this.time = next.at
      next.run()
    }
    this.time = until
  }
}

type Fields = Record<string, unknown>
type Answer = Fields | Promise<Fields>

/** Records silence of the length that the test sets, and types into one text field. */
export class FakeHelper {
  calls: Array<{ cmd: string; fields: Fields }> = []
  /** What has arrived in the person's text field, and on the clipboard. */
  field = ''
  clipboard = ''
  heardMs = 2000
  front: Fields = {
    app: { name: 'Editor', bundleId: 'org.editor', pid: 42 },
    element: 7,
    textField: true,
    secure: false,
  }

  private path = ''
  private readonly listeners = new Map<string, Set<(record: Fields) => void>>()

  /**
   * A test can replace one answer and leave the others. A command without an answer gets an empty
   * record.
   */
  answers: Partial<Record<HelperCommand, (fields: Fields) => Answer>> = {
    focus: () => this.front,
    startRecording: ({ path }) => {
      this.path = String(path)
      // Just a header for now, so that the file exists while recording; `stopped` writes it again
      // at its full length.
      writeWav(this.path, 0)
      return { streamEncoding: 'pcm16' }
    },
    stopRecording: () => this.stopped(),
    insert: ({ text, route }) => {
      if (route === 'copy') this.clipboard = String(text)
      else this.field += text
      return { read: route !== 'copy', app: this.front.app }
    },
  }

  /** The recording's end, as an answer and as an event. */
  stopped(reason = 'stopped'): Fields {
    // Needs the path from `startRecording`, so a test that calls this itself has to start a
    // recording first.
    writeWav(this.path, this.heardMs)
    return { path: this.path, seconds: this.heardMs / 1000, reason, speechMs: this.heardMs }
  }

  async whenReady(): Promise<void> {}

  async call(cmd: HelperCommand, fields: Fields = {}): Promise<Fields> {
    // Noted before the answer runs, so `asked` also finds the commands that were refused.
    this.calls.push({ cmd, fields })
    return this.answers[cmd]?.(fields) ?? {}
  }

  on(event: keyof HeardEvents, callback: (record: Fields) => void): () => void {
    const listeners = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, listeners.add(callback))
    return () => listeners.delete(callback)
  }

  emit(event: keyof HeardEvents, record: Fields = {}): void {
    for (const listener of this.listeners.get(event) ?? []) listener({ event, ...record })
  }

  asked(cmd: HelperCommand): Fields[] {
    return this.calls.filter((call) => call.cmd === cmd).map(({ fields }) => fields)
  }
}

/** A live stream that has heard everything, and answers as the test says. */
export class FakeStream {
  /**
   * Infinity means that no recording is longer than what was sent. To make the stream lack words,
   * set a number more than 2000 below the duration: 5000 for a recording of 8000 ms gets it
   * cancelled and the whole recording uploaded.
   */
  audioSentMs = Number.POSITIVE_INFINITY
  audioSentBytes = 64_000
  audioAckedMs = 0
  encoding = 'pcm16'
  lastPartial: string | null = null
  isCancelled = false
  failed = false
  contexts: StreamContext[] = []
  meta: Promise<StreamMeta> | null = null
  answer: () => Partial<ReceivedFinal> | Promise<Partial<ReceivedFinal>> = () => ({})

  /** The factory that the dictation asks for. */
  readonly factory = ((options: Pick<StreamOptions, 'meta'>) => {
    // Hands out this same object each time, so the fields that a test has set also hold for a
    // second dictation. `open` needs the options kept here.
    this.options = options
    return this
  }) as unknown as DictationStreamFactory
  private options!: Pick<StreamOptions, 'meta'>

  open(): void {
    this.meta = this.options.meta()
  }
  pushFrame(_sound: Buffer): void {}
  sendContextUpdate(context: StreamContext): void {
    this.contexts.push(context)
  }
  cancel(): void {
    // Only noted: a `finish` under way still gives its answer, and it is up to the caller to drop
    // that text.
    this.isCancelled = true
  }
  /**
   * What `answer` returns replaces the defaults field by field. If it throws, `finish` rejects,
   * which is how a test makes the stream fail.
   */
  async finish() {
    const timings = { asrFinalizeMs: 0, formattingMs: 0, totalMs: 0 }
    const style = { kind: 'other', tone: 'neutral' }
    return {
      formatted: 'Streamed.',
      raw: 'streamed',
      language: 'en',
      style,
      timings,
      ...(await this.answer()),
    }
  }
}

/**
 * Meant for an entry of `answers`: thrown inside the async `call`, the error reaches the
 * controller as a rejected promise.
 */
export const refuse = (code: string) => () => {
  throw new HelperError(code, code)
}

/** Answers every upload at once; `next` may make one fail. */
class FakeService {
  inputs: DictationInput[] = []
  next: Array<(input: DictationInput) => DictationText | Promise<DictationText>> = []

  async dictate(input: DictationInput): Promise<DictationText> {
    this.inputs.push(input)
    // Each entry serves one upload, in the order the uploads arrive; when none is left, the
    // default text is given again.
    const answer = this.next.shift()
    return answer ? answer(input) : { formatted: 'Hello there.', raw: 'hello there', language: 'en' }
  }
}

/**
 * Fits both `FakeService.next` and `FakeStream.answer`. From a stream, 'gone' ends the dictation,
 * while 'offline' leads on to an upload.
 */
export const failWith = (kind: ServiceFailed['failure']) => () => {
  throw new ServiceFailed(kind, kind)
}

/** 16 kHz mono silence. */
export function writeWav(path: string, ms: number): void {
  const header = Buffer.alloc(44)
  // Only these two marks are filled in. The size and rate fields stay zero, so the header can't
  // tell anybody the length.
  header.write('RIFF')
  header.write('WAVE', 8)
  // 16,000 samples a second at 2 bytes each make 32 bytes per ms, so 2000 ms give 64,000 bytes
  // after the header.
  writeFileSync(path, Buffer.concat([header, Buffer.alloc(ms * 32)]))
}
