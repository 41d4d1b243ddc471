/*
 * Builds a small HTML page around a title and a body and hands it to `page` as the reply. The
 * title is escaped here, but the body goes in as markup, so plain text within it has to pass
 * through `escaped` first.
 */
import { page, type Reply } from './router'

/** A plain page for a browser that a link of this service opens. */
export const plainPage = (title: string, body: string): Reply =>
  page(`<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escaped(title)}</title>
<style>
  :root { color-scheme: light dark }
  body { font: 16px/1.5 system-ui, sans-serif; max-width: 30rem; margin: 20vh auto 0; padding: 0 1.5rem }
  h1 { font-size: 1.4rem }
  label { display: block; margin: 0.75rem 0 }
  input, select { display: block; width: 100%; box-sizing: border-box; font: inherit; padding: 0.4rem 0.6rem }
  input[type="checkbox"] { display: inline; width: auto }
  button { font: inherit; padding: 0.4rem 1rem }
</style>
<h1>${escaped(title)}</h1>
${body}
</html>
`)

const ESCAPES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
}

/**
 * Replaces in a single pass, so the "&" of an entity just written isn't escaped again.
 */
export const escaped = (text: string): string => text.replace(/[&<>"']/g, (sign) => ESCAPES[sign]!)
