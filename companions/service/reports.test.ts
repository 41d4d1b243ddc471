/*
 * Runs the report route against a real test service: what it blanks out, how many reports it takes
 * in a day, and which fields it turns down. Both tests share one service and its clock.
 */
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TestService } from './accounts/testing'

let service: TestService

beforeAll(async () => {
  service = await TestService.start()
})
afterAll(() => service.close())

const report = {
  kind: 'error',
  app: 'linux',
  version: '1.0',
  os: 'Linux 6',
  message: 'Can’t open "diary.txt" of anna@example.com at 10:42',
}

it('keeps a report without what is private in it, and only so many a day', async () => {
  const send = () => service.call<{ kept: boolean }>('POST /v1/reports', report)
  for (let count = 0; count < 20; count++) expect(await send()).toEqual({ kept: true })
  expect(await send()).toEqual({ kept: false })
  // 25 hours put the first twenty reports outside the 24-hour window.
  service.pass(25 * 60 * 60_000)
  expect(await send()).toEqual({ kept: true })

  const db = new Database(service.dataFile)
  const [row] = db.all<{ report: string }>('SELECT report FROM report')
  db.close()
  // A run of digits becomes one sign, so "10:42" ends as "…:…".
  expect(JSON.parse(row!.report).message).toBe('Can’t open … of … at …:…')
})

it('refuses a report with anything that it does not know how to clean', async () => {
  expect(await service.refusal('POST /v1/reports', { ...report, text: 'Dear diary' })).toBe('400 bad_request')
})
