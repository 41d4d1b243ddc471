import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Mp3Encoder } from '@breezystack/lamejs'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { samplesOfWav } from '@ravvel/contract/wav'
import { refuse } from '../refusal'
import { wordsIn } from './heard'
import { type Encode, type Heard, KILOBITS, type Library } from './library'

const LONGEST_MS = 60_000

/** Takes the first voice of a language. What differs from call to call comes in where nothing can be taken for code. */
const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.Speech
$speaker = New-Object System.Speech.Synthesis.SpeechSynthesizer
$voice = $speaker.GetInstalledVoices() |
  Where-Object { $_.Enabled -and $_.VoiceInfo.Culture.Name -match "^$($env:SPOKEN_LANGUAGE)(-|$)" } |
  Select-Object -First 1
if (-not $voice) { exit 3 }
$speaker.SelectVoice($voice.VoiceInfo.Name)
$speaker.SetOutputToWaveFile($env:SPOKEN_WAV)
$speaker.Speak([System.IO.File]::ReadAllText($env:SPOKEN_TEXT))
$speaker.Dispose()
`

/** Has Windows' own synthesiser speak a text; answers the WAV file. */
function speakOnWindows(text: string, language: string): Uint8Array {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-voice-'))
  const [textFile, wav] = [join(folder, 'text.txt'), join(folder, 'out.wav')]
  try {
    writeFileSync(textFile, text)
    const env = { ...process.env, SPOKEN_LANGUAGE: language, SPOKEN_TEXT: textFile, SPOKEN_WAV: wav }
    const args = ['-NoProfile', '-NonInteractive', '-Command', SCRIPT]
    execFileSync('powershell.exe', args, { env, timeout: LONGEST_MS, windowsHide: true, stdio: 'ignore' })
    return readFileSync(wav)
  } catch {
    return refuse(
      'not_configured',
      `Windows has no voice for this language (${language}). Its settings for speech can add one.`,
    )
  } finally {
    rmSync(folder, { recursive: true, force: true })
  }
}

/** The voices of Windows, which Debian's libraries have no place on. */
export class WindowsVoice implements Library {
  constructor(private readonly speak = speakOnWindows) {}

  /** `speaker`: what Debian's libraries call the voice, where its language comes first; flite's are all English. */
  say(text: string, speaker: string, encode: Encode): Heard {
    const [, language = 'en'] = /^([a-z]{2,3})(?:-[a-z0-9]+)?\+/.exec(speaker) ?? []
    const samples = samplesOfWav(this.speak(text, language === 'cmn' ? 'zh' : language))
    // Windows doesn't tell when it says which word.
    const words = wordsIn(text, language, samples, null)
    return { mp3: encode(samples, samples.length, SAMPLE_RATE), words }
  }
}

/** Makes the same MP3 as the encoder of Debian's, which Windows hasn't. */
export const encodePlainly: Encode = (samples, _count, rate) => {
  const encoder = new Mp3Encoder(1, rate, KILOBITS)
  const parts = [encoder.encodeBuffer(samples as Int16Array), encoder.flush()]
  return Buffer.concat(parts.map((part) => Buffer.from(part)))
}
