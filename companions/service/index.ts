/*
 * Starts either the service or one of its helper processes, depending on the arguments. A mark
 * such as HEAR or TRANSLATE among them hands the process to that helper; without one, main finds
 * the data file and port, starts the service and ties its end to signals and to the channel of the
 * parent process. When main fails, the error is printed in plain words and the process exits with
 * 1.
 */
import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { parseArgs } from 'node:util'
import { isDamage } from '@ravvel/database/sqlite'
import { READ_CALENDAR, readCalendar } from './calendar/reader'
import { LanguageModel } from './language-model/language-model'
import { WRITE_WORD, writeWord } from './notes/word'
import { read } from './reading/eye'
import { READ } from './reading/reader'
import { startService } from './server'
import { TALK, talk } from './speaking/model'
import { speak } from './speaking/mouth'
import { SPEAK } from './speaking/speaker'
import { HEAR } from './speech/engine'
import { hear } from './speech/hearing'
import { printVoices } from './speech/voice-printer'
import { PRINT_VOICES } from './speech/voice-prints'
import { translate } from './translation/interpreter'
import { TRANSLATE } from './translation/translator'

/** Where the application looks for the service unless its settings say otherwise. */
const PORT = '8790'

const STATE: Partial<Record<NodeJS.Platform, string | undefined>> = {
  darwin: join(homedir(), 'Library/Application Support'),
  win32: process.env.LOCALAPPDATA,
}

/**
 * RAVVEL_SERVICE_DATA names the file itself, the other variables only a folder above it. Unset and
 * empty variables are both passed over.
 */
function dataFile(): string {
  if (process.env.RAVVEL_SERVICE_DATA) return process.env.RAVVEL_SERVICE_DATA
  const state = STATE[process.platform] || process.env.XDG_STATE_HOME || join(homedir(), '.local/state')
  return join(state, 'ravvel-service', 'service.sqlite')
}

async function main(): Promise<void> {
  // Unknown options make this throw, which ends in the catch below. Helpers branch off before
  // main, so their marks never get here.
  const { values } = parseArgs({ options: { port: { type: 'string' } } })
  const file = dataFile()
  // SQLite doesn't create missing folders. Those made here are open to their owner alone.
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  const testing = process.env.RAVVEL_SERVICE_TEST === '1'
  // The option comes before the environment, and that before the default.
  const port = Number(values.port ?? process.env.PORT ?? PORT)
  // Nothing is mailed from here: whoever runs this service reads it beside it.
  const mail = (address: string, text: string) => console.log(`Mail to ${address}: ${text}`)
  const post = (place: string, text: string) => console.log(`Posted to ${place}: ${text}`)
  const languageModel = LanguageModel.fromEnvironment()
  const service = await startService({ dataFile: file, port, testing, warm: true, mail, post, languageModel })
  console.log(`listening on ${service.address}`)
  // Isn't awaited, so the service already listens while the model is still being asked for its
  // name. Without a model nothing is printed.
  void languageModel?.introduced().then((model) => console.log(`Language model: ${model}`))
  const end = () => void service.close().then(() => process.exit(0))
  // Each signal is handled once: a second Ctrl+C finds no handler and ends the process at once,
  // even if closing hangs.
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, end)
  // Whoever started it with a channel is gone.
  process.once('disconnect', end)
}

// The first mark that matches wins, and main, with its port and data file, is left alone in a
// helper.
if (process.argv.includes(HEAR)) hear()
else if (process.argv.includes(PRINT_VOICES)) printVoices()
else if (process.argv.includes(TRANSLATE)) translate()
else if (process.argv.includes(SPEAK)) speak()
else if (process.argv.includes(TALK)) talk()
else if (process.argv.includes(READ)) read()
else if (process.argv.includes(READ_CALENDAR)) readCalendar()
else if (process.argv.includes(WRITE_WORD)) writeWord()
else
  main().catch((error: NodeJS.ErrnoException) => {
    console.error(explained(error))
    process.exit(1)
  })

/**
 * Puts the two failures that a user can act on into words, a taken port and a damaged data file;
 * others keep their own message.
 */
function explained(error: NodeJS.ErrnoException): string {
  if (error.code === 'EADDRINUSE') return 'Another program uses this port; choose one with --port'
  return isDamage(error) ? `${dataFile()} is ${error.message}` : error.message
}
