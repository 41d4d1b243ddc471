/*
 * Serves a note as an HTML page and answers questions about it, at a share link or at the note's
 * own address. Both kinds of address end in the same three outcomes: what may be shown, a request
 * to sign in, or nothing. The page and its questions go through the same lookup, and answers are
 * drawn from the already reduced note, so asking reaches no more than the page was given. The
 * page's script posts to its own path with "/ask" added, which ties the page addresses to the
 * routes for questions.
 */
import { randomUUID } from 'node:crypto'
import { AskAnswer, type EnhancedLine, PublicChatRequest, type TranscriptLine } from '@ravvel/contract/notes'
import { markdownToHtml } from '@ravvel/markdown'
import { signInPage, visitor } from '../accounts/browser'
import { roleIn } from '../accounts/workspaces'
import { escaped, plainPage } from '../plain-page'
import { refuse } from '../refusal'
import { type Call, Reply } from '../router'
import type { Area } from '../service'
import { answered } from './ask'
import { mailedNote } from './guests'
import { anyMeeting, type MeetingRow, mayOpen } from './meetings'
import { type Note, noteFor, shownReading } from './readings'

interface Shown {
  /** Nothing but what the page shows. */
  note: Note
  /**
   * Decides both whether the page has a chat section with its script and whether a question sent
   * straight to the route is answered.
   */
  chat: boolean
}

/** The write-up, or what was typed where there is none, and the transcript if its owner includes it. */
const asShown = (note: Note, { allow_chat, show_transcript }: MeetingRow): Shown => ({
  note: {
    ...note,
    text: note.lines.length > 0 ? '' : note.text,
    transcript: show_transcript ? note.transcript : [],
  },
  chat: allow_chat === 1,
})

type Visit = Pick<Call, 'header' | 'caller'>

/** A note in a browser: by its share link, or by its own address for those it is shared with. */
export const pages: Area = (service) => {
  const { db, route } = service
  const anyone = { auth: 'anyone' } as const
  const chat = { ...anyone, body: PublicChatRequest, answer: AskAnswer }

  // The caller's own person comes first, and the browser's visitor is looked up only where there
  // is none. Null means that nobody is signed in.
  const personOf = (call: Visit): string | null => call.caller?.person?.id ?? visitor(service, call)

  /** Null when the link opens for nobody; "sign-in" when it may open for a member. */
  function byLink(token: string, call: Visit): Shown | 'sign-in' | null {
    // A mailed token returns here, before the meeting's visibility is looked at, so it rests with
    // mailedNote whether such a link still opens.
    const mailed = mailedNote(service, token)
    if (mailed) return asShown(mailed.note, mailed.meeting)
    const id = db.get<{ id: string }>('SELECT id FROM meeting WHERE token = ?', token)?.id
    const meeting = id ? anyMeeting(service, id) : undefined
    if (!meeting) return null
    const person = personOf(call)
    // The owner passes whatever the visibility is. For others the order matters: a private note
    // gives null before anybody is asked to sign in, just as an unknown token does. With
    // "workspace", a signed-out visitor gets "sign-in", and after signing in gets null unless they
    // have a role there.
    if (meeting.visibility !== 'public' && person !== meeting.person_id) {
      if (meeting.visibility === 'private') return null
      if (!person) return 'sign-in'
      if (!roleIn(service, meeting.workspace_id, person)) return null
    }
    // On a public note the person can be null here.
    return asShown(noteFor(service, meeting, person), meeting)
  }

  /** Whoever isn't signed in learns nothing, not even whether there is such a note. */
  function byId(id: string, call: Visit): Shown | 'sign-in' | null {
    const person = personOf(call)
    if (!person) return 'sign-in'
    const meeting = anyMeeting(service, id)
    // A note that doesn't exist and one that this person may not open give the same null, and so
    // the same page.
    if (!meeting || !mayOpen(service, meeting, person)) return null
    return asShown(noteFor(service, meeting, person), meeting)
  }

  const answer = (shown: Shown | 'sign-in' | null, { question }: PublicChatRequest): AskAnswer => {
    // Three cases share one refusal, so the reply doesn't tell a closed chat from a note that
    // isn't there.
    if (!shown || shown === 'sign-in' || !shown.chat)
      return refuse('not_found', 'There is nothing to ask here')
    return answered(question, shownReading(shown.note))
  }

  const shownPage = (shown: Shown | 'sign-in' | null, address: string): Reply => {
    if (shown === 'sign-in') return signInPage(address)
    return shown ? notePage(shown) : notShared()
  }

  // The address goes along for the sign-in page, the only outcome that uses it.
  route('GET /t/:token', anyone, (call) =>
    shownPage(byLink(call.params.token, call), `/t/${call.params.token}`),
  )
  route('POST /t/:token/ask', chat, (call) => answer(byLink(call.params.token, call), call.body))
  route('GET /n/:id', anyone, (call) => shownPage(byId(call.params.id, call), `/n/${call.params.id}`))
  route('POST /n/:id/ask', chat, (call) => answer(byId(call.params.id, call), call.body))
}

function notShared(): Reply {
  const { body, headers } = plainPage(
    'This note isn’t shared with you',
    '<p>Ask the person who sent you the link to share it.</p>',
  )
  return new Reply(body, headers, 404)
}

/**
 * Stands in the page itself, since the policy sent with it allows inline styles and no style sheet
 * from elsewhere. With "unicode-bidi: plaintext" each heading, line and paragraph takes its
 * direction from its own text, so a note can mix scripts that run left and right.
 */
const STYLE = `
  :root { color-scheme: light dark; --fg: #0a0a0a; --dim: #6b6b75; --line: #e6e6ea; --soft: #f7f7f8; --blue: #2563eb }
  @media (prefers-color-scheme: dark) {
    :root { --fg: #f4f4f5; --dim: #8f8f98; --line: #26262b; --soft: #141417; --blue: #7cb0fb; background: #0c0c0e }
  }
  * { box-sizing: border-box }
  body { font: 16px/1.6 system-ui, sans-serif; color: var(--fg); max-width: 42rem; margin: 0 auto; padding: 4rem 1.5rem 6rem }
  header { margin-bottom: 2.5rem }
  h1 { font-size: 1.75rem; line-height: 1.25; letter-spacing: -0.03em; margin: 0 0 0.4rem; overflow-wrap: anywhere }
  h2 { font-size: 1.05rem; letter-spacing: -0.015em; margin: 2rem 0 0.5rem }
  p, ul, ol { margin: 0.5rem 0 } ul, ol { padding-inline-start: 1.25rem } li { margin: 0.25rem 0 }
  h1, h2, h3, li, p { unicode-bidi: plaintext }
  li, p { overflow-wrap: anywhere } a { color: var(--blue) }
  .dim, time, footer { color: var(--dim); font-size: 0.875rem }
  .typed { font-weight: 500 }
  details { border-top: 1px solid var(--line); margin-top: 3rem; padding-top: 1rem }
  summary { cursor: pointer; font-weight: 600 }
  .turn { display: grid; grid-template-columns: 4rem 1fr; margin: 0.75rem 0 }
  .turn p { margin: 0 }
  section.chat { border: 1px solid var(--line); border-radius: 16px; background: var(--soft); margin-top: 3rem; padding: 1.25rem }
  .chat h2 { margin-top: 0 }
  .chat form { display: flex; gap: 0.5rem; margin-top: 1rem }
  .chat input { flex: 1; min-width: 0; font: inherit; color: inherit; background: transparent; border: 1px solid var(--line); border-radius: 9px; padding: 0.5rem 0.75rem }
  button { font: inherit; font-weight: 500; color: #fff; background: #2563eb; border: 0; border-radius: 9px; padding: 0.5rem 1rem; cursor: pointer }
  button:disabled { opacity: 0.5 }
  :focus-visible { outline: 2px solid var(--blue); outline-offset: 2px }
  .question { font-weight: 600; margin-top: 1rem } .answer { white-space: pre-wrap }
  blockquote { border-inline-start: 2px solid var(--line); color: var(--dim); font-size: 0.875rem; margin: 0.5rem 0; padding-inline-start: 0.75rem }
  footer { margin-top: 4rem }
`

/** Asks, and writes every answer as text: nothing that somebody said becomes part of the page. */
const SCRIPT = `
  const form = document.querySelector('.chat form')
  const log = document.querySelector('.chat [role=log]')
  const add = (name, text, className) => {
    const element = log.appendChild(document.createElement(name))
    element.textContent = text
    element.className = className || ''
    return element
  }
  const history = []
  form.addEventListener('submit', async (event) => {
    event.preventDefault()
    const question = form.question.value.trim()
    if (!question) return
    form.question.value = ''
    form.ask.disabled = true
    add('p', question, 'question')
    const waiting = add('p', 'Reading the note…', 'answer')
    try {
      const response = await fetch(location.pathname + '/ask', {
        method: 'POST',
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify({ question, history: history.slice(-20) }),
      })
      if (!response.ok) throw new Error()
      const { answer, sources } = await response.json()
      waiting.textContent = answer.replace(/^- /gm, '• ')
      for (const { label, speaker, quote } of sources.slice(0, 4)) add('blockquote', (label || speaker) + ': ' + quote)
      history.push({ role: 'user', content: question }, { role: 'assistant', content: answer.slice(0, 2000) })
    } catch {
      waiting.textContent = 'That didn’t work. Try again.'
    }
    form.ask.disabled = false
    form.question.focus()
  })
`

function notePage({ note, chat }: Shown): Reply {
  // New for each response: the policy lets only a script with this nonce run, so markup that
  // slipped into the page couldn't bring a working script of its own.
  const nonce = randomUUID()
  const title = note.place.title ?? 'Meeting notes'
  const date = new Date(note.place.startedAt)
  const day = date.toLocaleDateString('en', { dateStyle: 'long' })
  // Titles, lines and transcript text must pass through escaped before they stand here; typed text
  // comes as HTML from markdownToHtml. The script is left out together with the chat section,
  // because it looks for the form at once and would fail without it.
  const html = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<meta name="robots" content="noindex">
<link rel="icon" href="data:,">
<title>${escaped(title)}</title>
<style>${STYLE}</style>
<header><h1>${escaped(title)}</h1><time datetime="${date.toISOString()}">${day}</time></header>
<main>
${note.lines.length > 0 ? linesHtml(note.lines) : markdownToHtml(note.text, { interactive: false })}
${chat ? chatHtml : ''}
${note.transcript.length > 0 ? transcriptHtml(note.transcript) : ''}
</main>
<footer>Written with Ravvel</footer>
${chat ? `<script nonce="${nonce}">${SCRIPT}</script>` : ''}
</html>
`
  // The script's request to its own address needs connect-src 'self', and the empty icon needs
  // img-src data:. The form is sent by the script alone, so form-action can stay 'none'. With
  // no-store, a page that has since been closed to somebody isn't shown again from a cache.
  return new Reply(html, {
    'Content-Type': 'text/html; charset=utf-8',
    'Content-Security-Policy': `default-src 'none'; img-src data:; style-src 'unsafe-inline'; script-src 'nonce-${nonce}'; connect-src 'self'; base-uri 'none'; form-action 'none'; frame-ancestors 'none'`,
    // The address is the key to the note.
    'Referrer-Policy': 'same-origin',
    'Cache-Control': 'no-store',
  })
}

/**
 * How many lists are open around a line of each kind.
 */
const LEVELS: Record<EnhancedLine['kind'], number> = { heading: 0, text: 0, bullet: 1, subbullet: 2 }

/** The write-up, with lists as deep as its lines. */
function linesHtml(lines: EnhancedLine[]): string {
  let depth = 0
  // Returns the tags that lead from the current depth to the next and remembers the new depth. For
  // a bullet, a subbullet and then a text, the depth goes 0, 1, 2, 0: one list opens, another
  // opens, then both close. It has to be called once for each line, in order.
  const moved = (level: number) => {
    const tags = level > depth ? '<ul dir="auto">'.repeat(level - depth) : '</ul>'.repeat(depth - level)
    depth = level
    return tags
  }
  const html = lines.map(({ kind, text, from }) => {
    const tag = kind === 'heading' ? 'h2' : kind === 'text' ? 'p' : 'li'
    const typed = from === 'typed' ? ' class="typed"' : ''
    // A kind that LEVELS doesn't know becomes an item in a list of depth 1, in step with the "li"
    // that the tag falls back to.
    return `${moved(LEVELS[kind] ?? 1)}<${tag}${typed}>${escaped(text)}</${tag}>`
  })
  // Closes the lists still open after the last line; without any, it adds an empty string.
  return [...html, moved(0)].join('\n')
}

/**
 * The script finds these parts by the class "chat", the role "log" and the names "question" and
 * "ask", so a change to one of them has to be made there too.
 */
const chatHtml = `<section class="chat" aria-label="Ask about this note">
<h2>Ask about this note</h2>
<div role="log" aria-live="polite"></div>
<form><input name="question" maxlength="1000" placeholder="What was decided?" aria-label="Question" autocomplete="off"><button name="ask">Ask</button></form>
</section>`

/**
 * Minutes aren't turned into hours: 125,000 ms gives 2:05 and 3,725,000 ms gives 62:05. A negative
 * time counts as 0:00.
 */
const clock = (ms: number): string => {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`
}

const transcriptHtml = (lines: TranscriptLine[]): string => `<details><summary>Transcript</summary>
${lines
  .map(
    ({ startMs, speaker, label, text }) =>
      `<div class="turn"><time>${clock(startMs)}</time><p><b>${escaped(label ?? speaker)}</b> ${escaped(text)}</p></div>`,
  )
  .join('\n')}
</details>`
