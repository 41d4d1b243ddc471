import { execFile } from 'node:child_process'
import { Refusal } from '../refusal'

const OUTPUT_LIMIT = 256 * 1024 * 1024
/** They outlive us when we are ended, so that they have limits of their own. */
const LIMITS = ['--cpu=120', `--as=${3 * 1024 ** 3}`]
const NOT_FOUND = 127

export interface Ran {
  out: Buffer
  problems: string
  code: number
}

/** Runs one of Debian's programs, with one thread of its own. */
export function run(program: string, options: string[], debianPackage: string): Promise<Ran> {
  const env = { ...process.env, OMP_THREAD_LIMIT: '1' }
  const limits = { encoding: 'buffer', maxBuffer: OUTPUT_LIMIT, env } as const
  return new Promise((resolve, reject) => {
    execFile('prlimit', [...LIMITS, program, ...options], limits, (error, out, problems) => {
      // Other systems lack even what sets the limits.
      const isMissing = Number(error?.code) === NOT_FOUND || String(error?.code) === 'ENOENT'
      if (isMissing) return reject(missing(program, debianPackage))
      resolve({ out, problems: problems.toString(), code: error ? Number(error.code) || 1 : 0 })
    })
  })
}

const missing = (program: string, debianPackage: string): Refusal =>
  new Refusal(
    'not_configured',
    process.platform === 'linux'
      ? `${program} is missing: install Debian’s package ${debianPackage}.`
      : `This service reads such files on Linux only, with ${program}.`,
  )
