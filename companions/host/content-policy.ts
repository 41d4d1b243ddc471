/** What a page may load from the host's port, beside what its own policy allows. */
const NEEDED = ['connect-src', 'img-src', 'media-src']

/** Lets a document's own content policy allow one more origin; answers the document unchanged when it has none. */
export function allowOrigin(html: string, origin: string): string {
  return html.replace(
    /(<meta[^>]*http-equiv=["']?Content-Security-Policy["']?[^>]*content=)(?:"([^"]*)"|'([^']*)')/i,
    (_all, start: string, double?: string, single?: string) =>
      double === undefined
        ? `${start}'${extend(single ?? '', origin)}'`
        : `${start}"${extend(double, origin)}"`,
  )
}

function extend(policy: string, origin: string): string {
  const directives = new Map(
    policy
      .split(';')
      .map((directive) => directive.trim().split(/\s+/))
      .filter(([name]) => name)
      .map(([name, ...sources]) => [name!.toLowerCase(), sources]),
  )
  const otherwise = directives.get('default-src')
  for (const name of NEEDED) {
    const sources = directives.get(name) ?? otherwise
    if (sources) directives.set(name, [...sources.filter((source) => source !== "'none'"), origin])
  }
  return [...directives].map(([name, sources]) => [name, ...sources].join(' ')).join('; ')
}
