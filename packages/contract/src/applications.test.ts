/*
 * Checks the kind found for an application's name and identifier, with near misses among them.
 */
import { expect, test } from 'vitest'
import { kindForApp } from './applications'

// "Mailspring" and "Baseline" hold "mail" and "line" only inside a longer word, so they stay
// "other"; "KMail" fits through its own entry.
test.each([
  ['Microsoft Teams', undefined, 'messaging'],
  ['Mailspring', undefined, 'other'],
  ['Mail', 'com.apple.mail', 'email'],
  ['微信', undefined, 'messaging'],
  ['Visual Studio Code', undefined, 'code'],
  ['Baseline', undefined, 'other'],
  ['Thunderbird', 'thunderbird-bin', 'email'],
  ['KMail', undefined, 'email'],
  ['LibreOffice Writer', 'soffice.bin', 'docs'],
  ['LINE', undefined, 'messaging'],
  ['Microsoft Word', 'com.microsoft.Word', 'docs'],
  ['Firefox', 'org.mozilla.firefox', 'other'],
])('%s (%s) is for %s', (name, bundleId, kind) => {
  expect(kindForApp({ name, bundleId })).toBe(kind)
})
