/*
 * Fits the general entry screen to snippets. SNIPPETS describes how to read, name and word them,
 * IMPORT does the same for the import dialog, and SnippetsScreen hands both over together with the
 * row, the suggestion tray and the dialogs. Rows and tray get their view and actions through
 * `tools` and send changes over the bridge, keeping no state of their own.
 */
import { SUPPORT_EMAIL } from '../../../shared/build'
import { t } from '../../../shared/i18n'
import type { LibraryView } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button, IconButton } from '../../kit/controls'
import { SearchHighlight } from '../../kit/search-field'
import type { App } from '../app'
import { EntryRow } from './entry-row'
import { type EntryKind, EntryScreen, type RowTools } from './entry-screen'
import { ImportDialog, type ImportKind } from './import-dialog'
import { Quoted } from './list-controls'
import { shortened } from './list-rules'
import { SnippetDialog } from './snippet-dialog'
import { type ImportedSnippet, parseSnippetImport } from './snippet-import'

type Snippet = LibraryView['snippets'][number]

/**
 * EntryScreen works from this description alone for whatever is particular to snippets. Texts and
 * chips are functions, so they are looked up when needed and not once while the module loads.
 */
const SNIPPETS: EntryKind<Snippet> = {
  page: 'snippets',
  list: 'snippets',
  one: 'snippet',
  bannerKey: 'ravvel.snippetsBannerDismissed',
  // Picks the snippets out of the view, which is shared with the rest of the library.
  items: ({ snippets }) => snippets,
  name: ({ phrase }) => phrase,
  // Both the phrase and the expansion are offered here, in line with the row, which highlights the
  // query in either.
  fields: ({ phrase, expansion }) => [phrase, expansion],
  searchKey: ({ id, phrase, expansion }) => `snip:${id}:${phrase}:${expansion.length}`,
  addLabel: () => t('library.snippets.addNewAction'),
  chips: {
    // Pairs of what is said and what it becomes; the banner draws them with an arrow between.
    personal: () => [
      [t('library.snippets.example.calendarFrom'), t('library.snippets.example.calendarTo')],
      [t('library.snippets.example.addressFrom'), t('library.snippets.example.addressTo')],
      [t('library.snippets.example.signOffFrom'), t('library.snippets.example.signOffTo')],
    ],
    // The support address comes from the build's settings instead of the catalog, so translations
    // can't alter it.
    shared: () => [
      [t('library.snippets.example.bookingFrom'), t('library.snippets.example.bookingTo')],
      [t('library.snippets.example.supportFrom'), SUPPORT_EMAIL],
    ],
  },
  texts: () => ({
    title: t('library.snippets.title'),
    search: t('library.snippets.searchPlaceholder'),
    what: t('library.snippets.noMatchWhat'),
    inviteToImport: t('library.snippets.inviteToImport'),
    inviteToAdd: t('library.snippets.inviteToAdd'),
    emptyLearned: t('library.snippets.empty.learned'),
    emptyManual: t('library.snippets.empty.manual'),
    personal: {
      title: t('library.snippets.personalBanner.title'),
      body: t('library.snippets.personalBanner.body'),
    },
    shared: {
      title: t('library.snippets.sharedBanner.title'),
      solo: t('library.snippets.sharedSoloBanner.body'),
      // Two separate texts, because a sentence with a gap for the workspace's name wouldn't read
      // well without one.
      empty: (workspace) =>
        workspace
          ? t('library.snippets.sharedEmptyBanner.bodyWithWorkspace', { workspace })
          : t('library.snippets.sharedEmptyBanner.body'),
    },
    addShared: t('library.snippets.addSharedAction'),
  }),
}

/**
 * The import dialog's counterpart to SNIPPETS: how to read the input, how to recognise a phrase
 * that exists already, and what to say about the outcome.
 */
const IMPORT: ImportKind<ImportedSnippet> = {
  test: 'import-snippets-dialog',
  what: 'snippets',
  // Any origin other than 'csv' is read line by line, where arrows and tabs separate the sides as
  // well as commas.
  parse: (text, from) => parseSnippetImport(text, from === 'csv'),
  // Has to match the form of the keys in `known`, or an existing snippet would pass for a new one.
  // "My Calendar" and "my calendar" are the same phrase in both. Trimming is needed just below, as
  // the parser has already trimmed its phrases.
  keyOf: ({ phrase }) => phrase.toLowerCase(),
  known: ({ snippets }) => snippets.map(({ phrase }) => phrase.trim().toLowerCase()),
  texts: () => ({
    title: t('library.snippets.import.title'),
    hint: t('library.snippets.import.hint'),
    pasteLabel: t('library.snippets.import.pasteLabel'),
    pastePlaceholder: t('library.snippets.import.pastePlaceholder'),
    noValid: t('library.snippets.import.noValid'),
    // With 0 duplicates the shorter sentence is used, so nobody reads about "0 duplicates".
    preview: (count, duplicates) =>
      duplicates
        ? t('library.snippets.import.previewWithDuplicates', { count, duplicates })
        : t('library.snippets.import.preview', { count }),
    submit: (count) => t('library.snippets.import.submit', { count }),
    summary: (count) => t('library.snippets.import.summary', { count }),
    // The error is appended only when there is one to show; otherwise the count stands alone.
    failed: (count, error) =>
      error
        ? t('library.snippets.import.failedWithError', { count, error })
        : t('library.snippets.import.failed', { count }),
  }),
}

/**
 * Any dialog other than the import goes to SnippetDialog, which changes `dialog.item` when there
 * is one and adds a new snippet when there isn't. Either dialog starts its sharing switch from
 * `dialog.share`.
 */
export const SnippetsScreen = ({ app }: { app: App }) => (
  <EntryScreen
    app={app}
    kind={SNIPPETS}
    row={(snippet, tools) => <SnippetRow snippet={snippet} tools={tools} />}
    tray={(tools) => <SuggestionTray tools={tools} />}
    dialog={(dialog, view, close) =>
      dialog.kind === 'import' ? (
        <ImportDialog
          kind={IMPORT}
          view={view}
          shareAtFirst={dialog.share}
          onInvite={app.invite}
          onClose={close}
        />
      ) : (
        <SnippetDialog
          workspace={view.workspace}
          snippet={dialog.item}
          shareAtFirst={dialog.share}
          onInvite={app.invite}
          onClose={close}
        />
      )
    }
  />
)

/**
 * One row of the list. The query is highlighted in the shortened expansion, so a match beyond the
 * cut isn't marked, though the full text is in the tooltip.
 */
function SnippetRow({ snippet, tools }: { snippet: Snippet; tools: RowTools<Snippet> }) {
  // `act` takes the running bridge call and the message for its failure, which saves the row any
  // error handling.
  const { act, open, query } = tools
  const { id, phrase, expansion, visibility } = snippet
  // The visibility that the share action switches to. Phrase and expansion are sent along
  // unchanged, since editSnippet takes the whole content and not just the part that differs.
  const other = visibility === 'shared' ? 'private' : 'shared'
  return (
    <EntryRow
      kind="snippet"
      item={snippet}
      name={phrase}
      {...tools}
      data={{ 'data-phrase': phrase }}
      onEdit={() => open({ kind: 'edit', item: snippet, share: false })}
      onShare={() =>
        act(ravvel.library.editSnippet(id, phrase, expansion, other), t('library.error.updateSharing'))
      }
      onDelete={() => act(ravvel.library.removeSnippet(id), t('library.snippets.error.delete'))}
    >
      <Quoted text={phrase}>
        <SearchHighlight text={phrase} query={query} />
      </Quoted>{' '}
      <span className="entry-expansion" title={expansion}>
        → <SearchHighlight text={shortened(expansion)} query={query} />
      </span>
    </EntryRow>
  )
}

/** What the person dictates again and again, ready to become a snippet. */
function SuggestionTray({ tools: { view, act } }: { tools: RowTools<Snippet> }) {
  const suggestions = view.suggestedSnippets
  // Without suggestions the whole section goes, heading included.
  if (suggestions.length === 0) return null
  // Accepting sends the phrase and expansion that become the snippet, while dismissing sends the
  // suggestion's key. The tray doesn't remove a row itself; it shows whatever suggestions the view
  // holds.
  return (
    <section className="snippet-tray" data-test="auto-snippets-tray">
      <h2>
        {t('library.snippets.autoTray.title')} <small>{suggestions.length}</small>
      </h2>
      <p>{t('library.snippets.autoTray.subtitle')}</p>
      <ul>
        {suggestions.map(({ key, phrase, expansion, count }) => (
          <li key={key} data-test="auto-snippet-row">
            <span className="entry-text">
              <Quoted text={phrase}>{phrase}</Quoted>{' '}
              <span className="entry-expansion" title={expansion}>
                → {shortened(expansion)}
              </span>
            </span>
            <small className="snippet-count">{t('library.snippets.autoTray.count', { count })}</small>
            <Button
              small
              test="accept-suggestion"
              onClick={() =>
                act(
                  ravvel.library.acceptSnippetSuggestion(phrase, expansion),
                  t('library.snippets.error.acceptSuggestion'),
                )
              }
            >
              {t('library.snippets.addAction')}
            </Button>
            <IconButton
              icon="close"
              label={t('library.snippets.autoTray.dismissAria', { phrase })}
              title={t('library.common.dismiss')}
              test="dismiss-suggestion"
              onClick={() =>
                act(
                  ravvel.library.dismissSnippetSuggestion(key),
                  t('library.snippets.error.dismissSuggestion'),
                )
              }
            />
          </li>
        ))}
      </ul>
    </section>
  )
}
