import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import type { ListenChunkTimings, ListenWordTiming } from '@ravvel/contract/listen'

// The service's voices read twelve languages. The system's own speech synthesiser reads the others, offline.

const run = promisify(execFile)
const LIMITS = { timeout: 60_000, maxBuffer: 8 * 1024 * 1024 }

/** One chunk as the computer spoke it. */
export interface RenderedChunk {
  wav: Uint8Array
  timings: ListenChunkTimings
}

/** Speaks a text into the file `wav`; it answers false when the computer has no voice for the language. */
type Speak = (files: { text: string; wav: string }, language: string) => Promise<boolean>

const SPEAKERS: Partial<Record<string, Speak>> = {
  async darwin({ text, wav }, language) {
    const voice = pickSayVoice(await sayVoices(), language)
    if (!voice) {
      // The person may add one.
      listed = undefined
      return false
    }
    const format = ['--file-format=WAVE', '--data-format=LEI16@24000']
    await run('/usr/bin/say', ['-v', voice, '-o', wav, ...format, '-f', text], LIMITS)
    return true
  },

  async win32({ text, wav }, tag) {
    const [language = ''] = systemLocale(tag).split('_')
    if (!/^[a-z]{2,3}$/.test(language)) return false
    const env = { ...process.env, SPOKEN_LANGUAGE: language, SPOKEN_TEXT: text, SPOKEN_WAV: wav }
    const args = ['-NoProfile', '-NonInteractive', '-Command', WINDOWS_SCRIPT]
    return run('powershell.exe', args, { ...LIMITS, env, windowsHide: true }).then(
      () => true,
      (error) => {
        if (error.code === NO_VOICE) return false
        throw error
      },
    )
  },

  async linux({ text, wav }, tag) {
    const [language = ''] = tag.split('-')
    const voice = language === 'zh' ? 'cmn' : language
    // It says nothing of a file that it can't write.
    return run('espeak-ng', ['-v', voice, '-w', wav, '-f', text], LIMITS).then(
      () => true,
      () => false,
    )
  },
}

const NO_VOICE = 3

/** What differs from call to call comes in through the environment, where nothing in it can be taken for code. */
const WINDOWS_SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Speech
$speaker = New-Object System.Speech.Synthesis.SpeechSynthesizer
$voice = $speaker.GetInstalledVoices() |
  Where-Object { $_.Enabled -and $_.VoiceInfo.Culture.Name -match "^$($env:SPOKEN_LANGUAGE)(-|$)" } |
  Select-Object -First 1
if (-not $voice) { exit ${NO_VOICE} }
$speaker.SelectVoice($voice.VoiceInfo.Name)
$speaker.SetOutputToWaveFile($env:SPOKEN_WAV)
$speaker.Speak([System.IO.File]::ReadAllText($env:SPOKEN_TEXT))
$speaker.Dispose()
`

/** Null when the computer has no voice for the language; it fails when the sound can't be made. */
export async function renderDevice(
  text: string,
  language: string,
  chunkId: string,
): Promise<RenderedChunk | null> {
  const folder = await mkdtemp(join(tmpdir(), 'ravvel-voice-'))
  const files = { text: join(folder, 'text.txt'), wav: join(folder, 'out.wav') }
  try {
    await writeFile(files.text, text, { mode: 0o600 })
    if (!(await SPEAKERS[process.platform]?.(files, language))) return null
    const wav = await readFile(files.wav)
    const sound = readWav(wav)
    if (!sound || sound.samples.length < sound.rate / 4)
      throw new Error('The computer’s voice wrote no sound')
    const timings = {
      chunkId,
      voice: `device-${language}`,
      durationMs: Math.round((sound.samples.length / sound.rate) * 1000),
      source: 'estimated' as const,
      words: estimateWords(text, language, sound),
    }
    return { wav, timings }
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }
}

/** The locale that the system's voices carry; other tags only change their first "-". */
const LOCALES: Record<string, string> = {
  'zh-Hans': 'zh_CN',
  zh: 'zh_CN',
  'zh-Hant': 'zh_TW',
  ja: 'ja_JP',
  ko: 'ko_KR',
  fr: 'fr_FR',
  de: 'de_DE',
  it: 'it_IT',
  pt: 'pt_BR',
  nl: 'nl_NL',
  cs: 'cs_CZ',
  ru: 'ru_RU',
  uk: 'uk_UA',
  ar: 'ar_001',
  hi: 'hi_IN',
  he: 'he_IL',
  sv: 'sv_SE',
  da: 'da_DK',
  no: 'nb_NO',
  fi: 'fi_FI',
  pl: 'pl_PL',
  ms: 'ms_MY',
  tr: 'tr_TR',
  th: 'th_TH',
  el: 'el_GR',
  id: 'id_ID',
  vi: 'vi_VN',
  ro: 'ro_RO',
  hu: 'hu_HU',
  bg: 'bg_BG',
  hr: 'hr_HR',
  sk: 'sk_SK',
  ca: 'ca_ES',
}

const systemLocale = (language: string): string => LOCALES[language] ?? language.replace('-', '_')

export interface SystemVoice {
  name: string
  locale: string
}

let listed: Promise<SystemVoice[]> | undefined

/** The voices of a Mac. A list that has been read holds for the run; one that failed is read again. */
function sayVoices(): Promise<SystemVoice[]> {
  listed ??= run('/usr/bin/say', ['-v', '?'], LIMITS).then(({ stdout }) => parseSayVoices(stdout))
  listed.catch(() => {
    listed = undefined
  })
  return listed
}

export function parseSayVoices(listing: string): SystemVoice[] {
  const lines = listing.matchAll(/^(\S.*?)\s+([a-z]{2,3}_[A-Z0-9]{2,3})\s+#/gm)
  return [...lines].map(([, name = '', locale = '']) => ({ name: name.trim(), locale }))
}

/** The clear voices of a Mac, which also has joking ones. */
const PREFERRED: Partial<Record<string, string[]>> = {
  zh_CN: ['Tingting', 'Lilian'],
  zh_TW: ['Meijia'],
  ja_JP: ['Kyoko', 'Otoya'],
  ko_KR: ['Yuna'],
  fr_FR: ['Thomas', 'Audrey', 'Aurelie'],
  de_DE: ['Anna', 'Petra', 'Markus'],
  it_IT: ['Alice', 'Federica'],
  pt_BR: ['Luciana'],
  nl_NL: ['Xander', 'Ellen'],
  ru_RU: ['Milena', 'Yuri'],
  sv_SE: ['Alva'],
  pl_PL: ['Zosia'],
  tr_TR: ['Yelda'],
  ar_001: ['Majed'],
  hi_IN: ['Lekha'],
  th_TH: ['Kanya'],
}

/** A preferred voice may be installed in a variant alone, such as "Anna (Enhanced)". */
export function pickSayVoice(voices: readonly SystemVoice[], language: string): string | null {
  const locale = systemLocale(language)
  const languageOf = (name: string) => name.split('_')[0]
  const exact = voices.filter((voice) => voice.locale === locale)
  const family = exact.length
    ? exact
    : voices.filter((voice) => languageOf(voice.locale) === languageOf(locale))
  const isNamed = (wanted: string) => (voice: SystemVoice) =>
    voice.name === wanted || voice.name.startsWith(`${wanted} (`)
  const preferred = (PREFERRED[locale] ?? []).flatMap((name) => family.find(isNamed(name)) ?? [])
  const plain = family.find(({ name }) => !name.includes('('))
  return (preferred[0] ?? plain ?? family[0])?.name ?? null
}

interface Samples {
  samples: Int16Array
  rate: number
}

/** Reads 16-bit sound on one channel, as the synthesisers write it. */
export function readWav(wav: Buffer): Samples | null {
  const idAt = (at: number) => wav.toString('latin1', at, at + 4)
  if (wav.length < 44 || idAt(0) !== 'RIFF' || idAt(8) !== 'WAVE') return null
  let rate = 24_000
  for (let at = 12; at + 8 <= wav.length; ) {
    const size = wav.readUInt32LE(at + 4)
    const start = at + 8
    if (idAt(at) === 'data') return { samples: samplesIn(wav.subarray(start, start + size)), rate }
    if (idAt(at) === 'fmt ' && start + 8 <= wav.length) rate = wav.readUInt32LE(start + 4)
    at = start + size + (size % 2)
  }
  return null
}

/** A copy, since the samples may begin at an odd place in the file. */
function samplesIn(bytes: Buffer): Int16Array {
  const whole = bytes.subarray(0, bytes.length - (bytes.length % 2))
  return new Int16Array(new Uint8Array(whole).buffer)
}

const CJK = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/g
const LOUD = 184

/** When each word is heard: spread over the voiced part of the sound, longer words and pauses taking more of it. */
export function estimateWords(text: string, language: string, sound: Samples): ListenWordTiming[] {
  const segments = new Intl.Segmenter(language, { granularity: 'word' }).segment(text)
  const words = [...segments]
    .filter(({ isWordLike }) => isWordLike)
    .map(({ segment, index }) => ({ w: segment, cs: index, ce: index + segment.length }))
  const weights = words.map(({ w, ce }) => weightOf(w, text.slice(ce, ce + 2)))
  const total = weights.reduce((sum, weight) => sum + weight, 0)
  const { from, to } = voicedPart(sound)
  const msAt = (weight: number) => Math.round(((from + ((to - from) * weight) / total) / sound.rate) * 1000)
  let heard = 0
  return words.map((word, index) => {
    const s = msAt(heard)
    heard += weights[index]!
    return { ...word, s, e: msAt(heard) }
  })
}

function weightOf(word: string, after: string): number {
  const weight = word.match(CJK)?.length ?? Math.max(1, word.length / 3)
  if (/[.!?。！？]/.test(after)) return weight + 1.2
  return /[,;:，、；：]/.test(after) ? weight + 0.5 : weight
}

/** Without the silence before and after. */
function voicedPart({ samples, rate }: Samples): { from: number; to: number } {
  const window = Math.max(1, Math.floor(rate / 100))
  const isLoud = (start: number) =>
    samples.subarray(start, start + window).some((sample) => Math.abs(sample) > LOUD)
  let from = 0
  while (from + window < samples.length && !isLoud(from)) from += window
  let to = samples.length
  while (to - window > from && !isLoud(to - window)) to -= window
  return { from, to }
}

/** The English name of a language. */
export function languageName(language: string): string {
  const [main = language] = language.split('-')
  try {
    return new Intl.DisplayNames('en', { type: 'language' }).of(main) ?? language
  } catch {
    return language
  }
}
