import { createInterface } from 'node:readline'

export type Fields = Record<string, unknown>

/** A command that can't be carried out. Its code is part of the protocol; callers choose their words by it. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly fields: Fields = {},
  ) {
    super(message)
  }
}

/** Answers the fields of its answer, when it has any, or a promise of them. */
export type Command = (fields: Fields) => unknown

/** Writes one line to the application. */
export function say(event: string, fields: Fields = {}): void {
  process.stdout.write(`${JSON.stringify({ event, ...fields })}\n`)
}

/**
 * Reads commands until the application closes the pipe, and answers every one of them. Commands start in the order
 * received; a slow one doesn't hold up those behind it.
 */
export async function answerCommands(commands: Record<string, Command>): Promise<void> {
  for await (const line of createInterface({ input: process.stdin })) {
    if (line.trim()) void answer(commands, line)
  }
}

async function answer(commands: Record<string, Command>, line: string): Promise<void> {
  let id: unknown
  try {
    const fields = parseRequest(line)
    id = fields.id
    const cmd = requiredText(fields, 'cmd')
    const command = Object.hasOwn(commands, cmd) ? commands[cmd] : undefined
    if (!command) throw new Refusal('unknownCommand', `there is no command ${cmd}`)
    say(cmd, { ...((await command(fields)) as Fields | undefined), id })
  } catch (error) {
    say('error', { ...failure(error), id })
  }
}

function parseRequest(line: string): Fields {
  try {
    return JSON.parse(line) ?? {}
  } catch {
    throw new Refusal('badCommand', 'the line is not JSON')
  }
}

function failure(error: unknown): Fields {
  if (error instanceof Refusal) return { ...error.fields, code: error.code, message: error.message }
  return { code: 'failed', message: error instanceof Error ? error.message : String(error) }
}

export const text = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined)

export const number = (value: unknown): number | undefined =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined

export function requiredText(fields: Fields, name: string): string {
  const value = text(fields[name])
  if (value === undefined) throw new Refusal('badCommand', `${name} must be a text`)
  return value
}

export const texts = (value: unknown): string[] =>
  Array.isArray(value) ? value.filter((item) => typeof item === 'string') : []
