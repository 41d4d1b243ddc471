/*
 * Plays an AI tool that connects: GET shows a form, POST stores the choice as a row of ai_tool.
 * Both are open without a sign-in to the API and ask visitor who is in the browser, showing the
 * sign-in page when nobody is. The choices on the form and the check of what comes back both rest
 * on READABLE.
 */
import { randomUUID } from 'node:crypto'
import { signInPage, visitor } from '../accounts/browser'
import { workspacesOf } from '../accounts/workspaces'
import { plainPage } from '../plain-page'
import type { Area } from '../service'
import { READABLE } from './ai-tools'

const CLIENTS = ['Claude', 'Cursor', 'ChatGPT', 'Gemini CLI', 'Claude Code']
const ADDRESS = '/mcp'

/**
 * Where AI tools ask for a person's notes and words. No tool is answered here: this service plays one that connects,
 * for whoever opens the address in a browser.
 */
export const mcp: Area = (service) => {
  const { db, now, route } = service

  route(`GET ${ADDRESS}`, { auth: 'anyone' }, (call) => {
    if (!visitor(service, call)) return signInPage(ADDRESS, { title: 'Sign in to connect an AI tool' })
    return plainPage(
      'Connect an AI tool',
      `<p>This service plays the tool that connects: choose which one, and what it may read.</p>
<form method="post" action="${ADDRESS}">
  <label>Tool <select name="client">${CLIENTS.map((it) => `<option>${it}</option>`).join('')}</select></label>
  ${Object.entries(READABLE)
    .map(
      ([scope, what]) =>
        `<label><input type="checkbox" name="scope" value="${scope}" checked> Read my ${what}</label>`,
    )
    .join('\n  ')}
  <button>Allow</button>
</form>`,
    )
  })

  route(`POST ${ADDRESS}`, { auth: 'anyone' }, async (call) => {
    const person = visitor(service, call)
    if (!person) return signInPage(ADDRESS, { title: 'Sign in to connect an AI tool' })
    const form = await call.form(10_000)
    // A missing or blank name falls back to the first of CLIENTS. Names outside that list are
    // accepted, cut to 80 characters.
    const client = form.get('client')?.toString().trim().slice(0, 80) || CLIENTS[0]!
    const scopes = form.getAll('scope').filter((it) => it.toString() in READABLE)
    // Unticked boxes aren't sent by a browser, so a form without a choice ends here and stores
    // nothing.
    if (!scopes.length)
      return plainPage('Nothing was allowed', `<p><a href="${ADDRESS}">Choose again</a></p>`)
    const [own] = workspacesOf(service, person)
    // The values go in by position and must follow the columns in ai-tools.ts.
    db.run(
      'INSERT INTO ai_tool VALUES (?, ?, ?, ?, ?, ?)',
      randomUUID(),
      person,
      own!.id,
      client,
      JSON.stringify(scopes),
      now(),
    )
    return plainPage(`${client} is connected`, '<p>Go back to Ravvel.</p>')
  })
}
