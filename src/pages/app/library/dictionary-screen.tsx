/*
 * Fills the shared entry list with words: one object says how words are listed, searched and
 * named, another how a pasted or chosen list is read and compared, and the screen hands both on
 * with a way to draw a row and a dialog. EntryScreen owns the state; a row asks for changes
 * through the tools it gets, which open a dialog or carry out a call on the library.
 */
import { t } from '../../../shared/i18n'
import { parseDictionaryEntry, parseDictionaryImport } from '../../../shared/library'
import type { LibraryView } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { SearchHighlight } from '../../kit/search-field'
import type { App } from '../app'
import { EntryRow } from './entry-row'
import { type EntryKind, EntryScreen, type RowTools } from './entry-screen'
import { ImportDialog, type ImportKind } from './import-dialog'
import { WordDialog } from './word-dialog'

type Word = LibraryView['words'][number]

const EXAMPLES = ['Ravvel', 'Priya Raman', 'pgvector', 'sam@example.com']

/**
 * Texts and chips are functions, so t runs while the screen is drawn and not when this module
 * loads. The object itself is made once: EntryScreen compares it by identity in its memos and its
 * effect.
 */
const WORDS: EntryKind<Word> = {
  page: 'dictionary',
  list: 'words',
  one: 'word',
  bannerKey: 'ravvel.dictBannerDismissed',
  items: ({ words }) => words,
  name: ({ text }) => text,
  fields: ({ text }) => [text],
  // Text is the one searched field, so id and text together change whenever it does: word 7 goes
  // from word:7:pgvctor to word:7:pgvector.
  searchKey: ({ id, text }) => `word:${id}:${text}`,
  chips: { personal: () => EXAMPLES, shared: () => EXAMPLES, label: () => t('library.common.examples') },
  texts: () => ({
    title: t('library.dictionary.title'),
    search: t('library.dictionary.searchPlaceholder'),
    what: t('library.dictionary.noMatchWhat'),
    inviteToImport: t('library.dictionary.inviteToImport'),
    inviteToAdd: t('library.dictionary.inviteToAdd'),
    emptyLearned: t('library.dictionary.empty.learned'),
    emptyManual: t('library.dictionary.empty.manual'),
    personal: {
      title: t('library.dictionary.personalBanner.title'),
      body: t('library.dictionary.personalBanner.body'),
    },
    shared: {
      title: t('library.dictionary.sharedBanner.title'),
      solo: t('library.dictionary.sharedSoloBanner.body'),
      empty: (workspace) =>
        workspace
          ? t('library.dictionary.sharedEmptyBanner.bodyWithWorkspace', { workspace })
          : t('library.dictionary.sharedEmptyBanner.body'),
    },
    addShared: t('library.dictionary.addSharedAction'),
  }),
}

const IMPORT: ImportKind<string> = {
  test: 'import-dict-dialog',
  what: 'dictionary',
  parse: (text, from) => parseDictionaryImport(text, from),
  // Must give the same form as known, since the dialog looks one up among the other. Both ignore
  // case: PGVector in a file counts as a duplicate when pgvector is in the list.
  keyOf: (entry) => entry.toLowerCase(),
  known: ({ words }) => words.map(({ text }) => text.trim().toLowerCase()),
  chip: (entry) => entry,
  texts: () => ({
    title: t('library.dictionary.import.title'),
    hint: t('library.dictionary.import.hint'),
    pasteLabel: t('library.dictionary.import.pasteLabel'),
    pastePlaceholder: t('library.dictionary.import.pastePlaceholder'),
    noValid: t('library.dictionary.import.noValid'),
    // Zero duplicates takes the shorter sentence.
    preview: (count, duplicates) =>
      duplicates
        ? t('library.dictionary.import.previewWithDuplicates', { count, duplicates })
        : t('library.dictionary.import.preview', { count }),
    submit: (count) => t('library.dictionary.import.submit', { count }),
    summary: (count) => t('library.dictionary.import.summary', { count }),
    // An empty error gives the sentence without a reason.
    failed: (count, error) =>
      error
        ? t('library.dictionary.import.failedWithError', { count, error })
        : t('library.dictionary.import.failed', { count }),
  }),
}

/**
 * An edit dialog without an item is for a new word, so WordDialog may get undefined as its word.
 */
export const DictionaryScreen = ({ app }: { app: App }) => (
  <EntryScreen
    app={app}
    kind={WORDS}
    row={(word, tools) => <WordRow word={word} tools={tools} />}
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
        <WordDialog
          workspace={view.workspace}
          word={dialog.item}
          shareAtFirst={dialog.share}
          onInvite={app.invite}
          onClose={close}
        />
      )
    }
  />
)

/**
 * A word may hold a correction; then the wrong and the right form are drawn instead of the text,
 * without search marks. Sharing sends the unchanged text with the other visibility, as editWord
 * takes both.
 */
function WordRow({ word, tools }: { word: Word; tools: RowTools<Word> }) {
  const { act, open, query } = tools
  const { id, text, visibility } = word
  const entry = parseDictionaryEntry(text)
  const other = visibility === 'shared' ? 'private' : 'shared'
  return (
    <EntryRow
      kind="word"
      item={word}
      name={text}
      {...tools}
      data={{ 'data-word': text }}
      onEdit={() => open({ kind: 'edit', item: word, share: false })}
      onShare={() => act(ravvel.library.editWord(id, text, other), t('library.error.updateSharing'))}
      onDelete={() => act(ravvel.library.removeWord(id), t('library.dictionary.error.delete'))}
    >
      {entry.isCorrection ? (
        <span data-test="word-correction">
          <s>{entry.wrong}</s> → {entry.right}
        </span>
      ) : (
        <SearchHighlight text={text} query={query} />
      )}
    </EntryRow>
  )
}
