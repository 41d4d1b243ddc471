import * as z from 'zod'
import { record, text } from './values'

/** Which application reports; "keyboard" and "android-keyboard" are the phones' input methods. */
export const ReportApp = z.enum([
  'mac',
  'windows',
  'linux',
  'iphone',
  'ipad',
  'keyboard',
  'share',
  'android',
  'android-keyboard',
  'web',
])
export type ReportApp = z.infer<typeof ReportApp>

/** Strict, so that nothing private can ride along in a field that the service doesn't clean. */
export const AppReport = z.strictObject({
  kind: z.enum(['crash', 'error']),
  app: ReportApp,
  version: text(1, 40),
  os: text(1, 60),
  message: text(1, 4000),
  stack: text(0, 40_000).optional(),
})
export type AppReport = z.infer<typeof AppReport>

/** The service keeps a limited number of reports a day from one caller. */
export const AppReportResult = record(() => ({ kept: z.boolean() }))
export type AppReportResult = z.infer<typeof AppReportResult>
