/** What a build may set from outside: the support address and the web domain. */
export function buildSettings() {
  const wanted = ['BUILD_SUPPORT_EMAIL', 'BUILD_WEB_DOMAIN'].filter((name) => process.env[name])
  return Object.fromEntries(wanted.map((name) => [name, JSON.stringify(process.env[name])]))
}
