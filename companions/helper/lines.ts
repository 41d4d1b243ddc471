import { createInterface } from 'node:readline'
import type {
  HelperCommand,
  HelperCommands,
  HelperEvent,
  HelperEvents,
  HelperFields,
  HelperRefusal,
} from '@ravvel/contract/helper'

/** A command that can't be carried out. Callers choose their words by its code. */
export class Refusal extends Error {
  constructor(
    readonly code: HelperRefusal,
    message: string,
  ) {
    super(message)
  }
}

/** Each answers its answer's fields, or a promise of them. */
export type Commands = {
  [Name in HelperCommand]: (
    fields: HelperFields<Name>,
  ) => HelperCommands[Name]['answer'] | Promise<HelperCommands[Name]['answer']>
}

export type Say = <Name extends HelperEvent>(event: Name, fields: HelperEvents[Name]) => void

/** Tells the application something that it hasn't asked for. */
export const say: Say = (event, fields) => write({ event, ...fields })

/** One line to the application. */
function write(line: { event: string; id?: unknown }): void {
  process.stdout.write(`${JSON.stringify(line)}\n`)
}

/**
 * Reads commands until the application closes the pipe, and answers every one of them. Commands start in the order
 * received; a slow one doesn't hold up those behind it.
 */
export async function answerCommands(commands: Commands): Promise<void> {
  for await (const line of createInterface({ input: process.stdin })) {
    if (line.trim()) void answer(commands, line)
  }
}

async function answer(commands: Commands, line: string): Promise<void> {
  let id: unknown
  try {
    const fields = parseRequest(line)
    id = fields.id
    const cmd = requiredText(fields, 'cmd')
    if (!Object.hasOwn(commands, cmd)) throw new Refusal('unknownCommand', `there is no command ${cmd}`)
    // Which fields belong to which command is the table's to know; the application is held to it, too.
    const command = commands[cmd as HelperCommand] as (fields: object) => unknown
    write({ event: cmd, ...((await command(fields)) as object | undefined), id })
  } catch (error) {
    write({ event: 'error', ...failure(error), id })
  }
}

function parseRequest(line: string): { id?: unknown; cmd: string } {
  try {
    return JSON.parse(line) ?? {}
  } catch {
    throw new Refusal('badCommand', 'the line is not JSON')
  }
}

function failure(error: unknown): { code: string; message: string } {
  if (error instanceof Refusal) return { code: error.code, message: error.message }
  return { code: 'failed', message: error instanceof Error ? error.message : String(error) }
}

/** Answers a field that a command can't do without. */
export function requiredText<Name extends string>(fields: Record<Name, string>, name: Name): string {
  const value: unknown = fields[name]
  if (typeof value !== 'string') throw new Refusal('badCommand', `${name} must be a text`)
  return value
}
