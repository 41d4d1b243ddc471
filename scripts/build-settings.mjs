/**
 * What a build may set from outside, each as `RAVVEL_BUILD_…`: the support address and the web domain; that
 * automated runs may drive it though it carries the release's name; that it may break on purpose.
 */
const NAMES = ['SUPPORT_EMAIL', 'WEB_DOMAIN', 'FOR_TESTS', 'SMOKE_FAULTS']

export function buildSettings() {
  const given = NAMES.map((name) => [`BUILD_${name}`, process.env[`RAVVEL_BUILD_${name}`]])
  return Object.fromEntries(
    given.filter(([, value]) => value).map(([name, value]) => [name, JSON.stringify(value)]),
  )
}
