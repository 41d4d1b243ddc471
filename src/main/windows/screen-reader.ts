import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { app, Notification } from 'electron'

/** Screen readers pass over what changes in a window that isn't in front, but read out the system's notifications. */
export async function tellScreenReader(text: string): Promise<void> {
  if (!Notification.isSupported() || !(await isScreenReaderOn())) return
  new Notification({ title: text, silent: true }).show()
}

async function isScreenReaderOn(): Promise<boolean> {
  if (process.platform !== 'linux') return app.getAccessibilitySupportFeatures().includes('screenReader')
  const answer = await promisify(execFile)('dbus-send', QUESTION).catch(() => null)
  return answer?.stdout.includes('true') ?? false
}

/** `IsEnabled`, which stands beside it, tells nothing: our own helper switches that on. */
const QUESTION = [
  '--session',
  '--print-reply=literal',
  '--reply-timeout=2000',
  '--dest=org.a11y.Bus',
  '/org/a11y/bus',
  'org.freedesktop.DBus.Properties.Get',
  'string:org.a11y.Status',
  'string:ScreenReaderEnabled',
]
