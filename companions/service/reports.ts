/*
 * Stores error reports and first-use events in two tables of the service's database. A report is
 * counted against its caller's last 24 hours, then stripped of likely private text before it is
 * written.
 */
import { ActivationEvent } from '@ravvel/contract/events'
import { AppReport, AppReportResult } from '@ravvel/contract/reports'
import type { Area } from './service'

const DAY_MS = 24 * 60 * 60_000
/** One application that fails again and again must not fill the file. */
const REPORTS_A_DAY = 20

/** What might be private in an error's words. */
const PRIVATE = [
  /“[^”]*”|"[^"]*"|'[^']*'/g,
  /\b[\w.+-]+@[\w.-]+/g,
  /\bhttps?:\/\/\S+/g,
  /\b[\w-]{20,}\b/g,
  /\d+/g,
]

const cleaned = (text: string): string => PRIVATE.reduce((rest, pattern) => rest.replace(pattern, '…'), text)

/** Errors that applications met, and the steps of a person's first use. */
export const reports: Area = ({ db, migrate, now, route }) => {
  migrate('reports', [
    `CREATE TABLE report (caller TEXT NOT NULL, at INTEGER NOT NULL, report TEXT NOT NULL);
    CREATE INDEX report_by_caller ON report (caller, at);
    CREATE TABLE activation (
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      at INTEGER NOT NULL,
      event TEXT NOT NULL
    );`,
  ])

  route(
    'POST /v1/reports',
    { auth: 'anyone', body: AppReport, answer: AppReportResult },
    ({ body, caller }) => {
      // Callers without credentials share a single allowance.
      const from = caller?.deviceId ?? 'nobody'
      const count = db.get<{ n: number }>(
        'SELECT count(*) AS n FROM report WHERE caller = ? AND at > ?',
        from,
        now() - DAY_MS,
      )
      // The window slides with the clock instead of starting at midnight. A report over the
      // allowance is answered normally, not with an error.
      if (count && count.n >= REPORTS_A_DAY) return { kept: false }
      const report = { ...body, message: cleaned(body.message), stack: body.stack && cleaned(body.stack) }
      db.run('INSERT INTO report VALUES (?, ?, ?)', from, now(), JSON.stringify(report))
      return { kept: true }
    },
  )

  // No auth is named, so the router's default, a signed-in person, applies and caller.person is
  // present.
  route('POST /v1/events', { body: ActivationEvent }, ({ body, caller }) => {
    db.run('INSERT INTO activation VALUES (?, ?, ?)', caller.person.id, now(), JSON.stringify(body))
  })
}
