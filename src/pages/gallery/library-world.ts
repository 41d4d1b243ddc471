/*
 * Plays the library of words, snippets and writing styles in memory, so that a page can read and
 * change it. One mutable object holds the state, and the answers close over it. Reading gives a
 * copy; nearly all changes run through one helper that alters the state first and then tells the
 * caller by `changed`. Instructions for styles stand apart: they are answered with fixed or echoed
 * text and nothing of them is kept.
 */
import type { LibraryAnswer, LibraryView, Visibility } from '../../shared/records/library'
import type { Answers } from './fake-bridge'

/**
 * Besides plain names there are a replacement with an arrow, curly quotes, text from right to left
 * and letters with marks, which a list has to show as well.
 */
const WORDS = [
  'Ravvel',
  'Priya Raman',
  'pgvector',
  'get push → git push',
  '“Zum Goldenen Hirsch”',
  'שלום',
  'Łódź',
]
/**
 * One expansion has a line break and one is long, the two cases in which a row can't simply show
 * it on one line.
 */
const SNIPPETS = [
  ['my calendar', 'calendar.example.com/mira/30min'],
  ['sign off', 'Best wishes,\nMira'],
  ['office address', '12 Market Street, third floor, ring twice and wait for the porter, Portland'],
]

/** A library whose changes stay while the page lives; `?library=empty` and `?library=away` show the other states. */
export function libraryAnswers(
  wish: URLSearchParams,
  workspace: LibraryView['workspace'],
  changed: () => void,
): Answers {
  const isEmpty = wish.get('library') === 'empty'
  // Spreads owners and states by place. Place 0 is private, learned and owned by `p-mira`; place 1
  // is shared, manual and owned by `p-jonas`; place 2 is private, manual and `p-mira`'s. Words and
  // snippets both count from 0, so `e-0` is in both lists, and a lookup by id has to stay within
  // one of them.
  const of = (place: number) => ({
    id: `e-${place}`,
    visibility: (place % 3 === 1 ? 'shared' : 'private') as Visibility,
    ownerId: place % 4 === 1 ? 'p-jonas' : 'p-mira',
    createdAt: place,
    source: place % 3 ? ('manual' as const) : ('learned' as const),
  })
  // `?words=5000` makes a long list: the first seven places keep the texts above, and the rest are
  // called "Word 7" to "Word 4999".
  const count = Number(wish.get('words') ?? WORDS.length)
  let ids = 1000
  const view: LibraryView = {
    available: wish.get('library') !== 'away',
    me: 'p-mira',
    workspace,
    words: isEmpty
      ? []
      : Array.from({ length: count }, (_, place) => ({
          ...of(place),
          text: WORDS[place] ?? `Word ${place}`,
        })),
    snippets: isEmpty
      ? []
      : SNIPPETS.map(([phrase, expansion], place) => ({
          ...of(place),
          phrase: phrase!,
          expansion: expansion!,
        })),
    styles: [],
    styleFormatting: { finalPeriod: true, lists: 'bullets' },
    names: { 'p-jonas': 'Jonas' },
    suggestedSnippets: isEmpty
      ? []
      : [{ key: 'k', phrase: 'my email', expansion: 'mira.lindqvist@example.com', count: 7, kind: 'email' }],
  }
  // The order matters: whoever reads the library from within `changed` already gets the new state.
  // If the change throws, nobody is told.
  const done = (change: () => void): LibraryAnswer => {
    change()
    changed()
    return { ok: true }
  }
  // Place 2 is taken because it belongs to `p-mira`, the `me` of this library. The fields after
  // the spread replace what it brought.
  const own = (visibility: Visibility) => ({
    ...of(2),
    id: `e-${++ids}`,
    visibility,
    source: 'manual' as const,
  })
  return {
    // A copy, because the changes below alter the lists in place and would otherwise reach into
    // what was handed out earlier.
    libraryGet: () => structuredClone(view),
    libraryAddWord: (text, visibility) => done(() => view.words.push({ ...own(visibility), text })),
    // The id has to exist, since assigning to undefined throws.
    libraryEditWord: (id, text, visibility) =>
      done(() => Object.assign(view.words.find((it) => it.id === id)!, { text, visibility })),
    // An id that isn't there removes nothing, but is still answered with success.
    libraryRemoveWord: (id) => done(() => (view.words = view.words.filter((it) => it.id !== id))),
    libraryAddSnippet: (phrase, expansion, visibility) =>
      done(() => view.snippets.push({ ...own(visibility), phrase, expansion })),
    libraryEditSnippet: (id, phrase, expansion, visibility) =>
      done(() => Object.assign(view.snippets.find((it) => it.id === id)!, { phrase, expansion, visibility })),
    libraryRemoveSnippet: (id) => done(() => (view.snippets = view.snippets.filter((it) => it.id !== id))),
    // Doesn't go through `done`, as it answers with counts. `changed` comes once after the loop,
    // so a long import causes one notice and not one for each entry.
    libraryImport(entries, visibility) {
      for (const entry of entries) {
        // A plain string is a word; anything else brings its own snippet fields.
        if (typeof entry === 'string') view.words.push({ ...own(visibility), text: entry })
        else view.snippets.push({ ...own(visibility), ...entry })
      }
      changed()
      return { imported: entries.length, failed: 0, error: '' }
    },
    libraryAcceptSnippetSuggestion: (phrase, expansion) =>
      done(() => {
        // `source` has to stand after the spread, or the "manual" of `own` would win.
        view.snippets.push({ ...own('private'), phrase, expansion, source: 'learned' })
        view.suggestedSnippets = []
      }),
    libraryDismissSnippetSuggestion: () => done(() => (view.suggestedSnippets = [])),
    // The earlier entry of this kind is replaced and its picks are not merged, so the caller has
    // to send all picks each time.
    librarySetStyle: (kind, tone, picked) =>
      done(() => {
        const others = view.styles.filter((it) => it.kind !== kind)
        view.styles = [...others, { kind, tone, picked: picked ?? {}, set: true }]
      }),
    librarySetStyleFormatting: (formatting) => done(() => (view.styleFormatting = formatting)),
    styleInstructionsList: () => ({
      ok: true,
      categories: [{ kind: 'email', instructions: 'warm but brief' }] as never,
    }),
    // Echoes what was sent; the list above goes on giving the same email instructions.
    styleInstructionsSave: (kind, instructions) => ({ ok: true, category: { kind, instructions } as never }),
    styleInstructionsTry: ({ text }) => ({
      ok: true,
      result: { after: `${text}\n(warm but brief)` } as never,
    }),
  }
}
