/*
 * Draws a catalogue page of interface pieces, one titled section per entry in a table of small
 * components, so that each piece can be looked at or driven by a test on its own. Sections that
 * need interaction hold their own React state, and nothing is shared between them except the
 * constants and helpers at the bottom of the module. Callbacks that have no effect here get a
 * do-nothing function. The sample data is declared below the table, which works because the
 * sections read it only when they render. Starting the page is therefore the business of the last
 * lines, after those constants have their values.
 */
import '../kit/base.css'
import './pieces.css'
import { type ReactNode, useMemo, useRef, useState } from 'react'
import type { HistoryItem } from '../../shared/records/history'
import type { Accent } from '../../shared/records/settings'
import type { KeyboardInfo } from '../../shared/records/setup'
import { SignInGate } from '../app/account/sign-in-gate'
import { WorkspaceSwitcher } from '../app/account/workspace-switcher'
import { HistoryList } from '../app/history/history-list'
import { WordDialog } from '../app/library/word-dialog'
import { MarkdownEditor } from '../app/notes/editor/markdown-editor'
import { MarkdownView } from '../app/notes/editor/markdown-view'
import { Sidebar } from '../app/sidebar'
import '../app/window.css'
import { BarPill, type PillState } from '../bar/pill'
import { TargetAppIcon } from '../kit/app-icon'
import { Avatar } from '../kit/avatar'
import { BrandMark } from '../kit/brand'
import { ravvel } from '../kit/bridge'
import { Button, Field, IconButton, KeyCap, Spinner, Toggle } from '../kit/controls'
import { Dialog } from '../kit/dialog'
import { DictatedMailBody } from '../kit/dictated-text'
import { followAccent, followTheme } from '../kit/follow'
import { GroupedList } from '../kit/grouped-list'
import { ICON_NAMES, Icon, type IconName } from '../kit/icons'
import { KeyboardPicture, MousePicture } from '../kit/keyboard'
import { type KeysToFind, keycapCaption } from '../kit/keyboard-caption'
import { KeycapHint } from '../kit/keyboard-hint'
import { ListRow } from '../kit/list-row'
import { useLive } from '../kit/live'
import { Loaded } from '../kit/loaded'
import { Menu, MenuItem, MenuRule } from '../kit/menu'
import { PermissionBanner, permissionNotice } from '../kit/permission'
import { PhotoEditor } from '../kit/photo-editor'
import { PrivacySettingsPane } from '../kit/privacy-settings-pane'
import { groupRows } from '../kit/row-groups'
import { PageSearchField, SearchHighlight, SearchNoMatches, SearchResultCount } from '../kit/search-field'
import { startPage } from '../kit/start'
import { warmUpDates } from '../kit/times'
import { designTokens } from '../kit/tokens'
import { UpdatePill, WhatsNewToast } from '../kit/update'
import { account, madeUpHistory } from './world'

/** Every piece of the kit in every state. The address can name one section: `?only=menus`. */
function Gallery() {
  // `get` gives null when the parameter is absent, and both null and an empty `?only=` let every
  // section through. The match is exact: `?only=note+text` decodes to `note text` and shows that
  // section alone, while an unknown name leaves just the header. Sections that are filtered out
  // never mount, so their setup work is skipped too.
  const only = new URLSearchParams(location.search).get('only')
  return (
    <main className="gallery">
      <header className="gallery-head">
        <BrandMark size={28} />
        <h1>Every piece</h1>
        <Look />
      </header>
      {Object.entries(SECTIONS)
        .filter(([name]) => !only || name === only)
        .map(([name, Section]) => (
          <section key={name} data-section={name}>
            <h2>{name}</h2>
            <Section />
          </section>
        ))}
    </main>
  )
}

/** The theme and the accent that everything below is drawn in. */
function Look() {
  // The two rows of buttons take different routes. A theme is pushed as a `themeChanged` event
  // through `window.fake`, while an accent is written to the settings through the bridge. Accent
  // buttons come from the design tokens, so a new accent there appears here without an edit; the
  // cast is needed because `Object.keys` is typed as plain strings.
  return (
    <div className="gallery-row">
      {(['dark', 'light'] as const).map((theme) => (
        <Button key={theme} small onClick={() => window.fake.push('themeChanged', theme)}>
          {theme}
        </Button>
      ))}
      {(Object.keys(designTokens.accents) as Accent[]).map((accent) => (
        <Button key={accent} small onClick={() => ravvel.settings.set({ accent })}>
          {accent}
        </Button>
      ))}
    </div>
  )
}

const Row = ({ children }: { children: ReactNode }) => <div className="gallery-row">{children}</div>

/**
 * One shared function for callbacks that a piece is given but the gallery doesn't answer. Being a
 * module constant, it keeps the same identity on every render.
 */
const nothing = () => {}

/**
 * Each key serves three times: as the heading, as `data-section`, and as the value that `?only=`
 * is compared with, so renaming one changes what a test must ask for. Sections appear in the order
 * written here. Gallery renders each value as a component, not as a plain call, which is why
 * entries may use hooks. The table must stay outside Gallery: functions created anew on each
 * render would be new component types to React, and their state would be lost.
 */
const SECTIONS: Record<string, () => ReactNode> = {
  // The styles are taken from the design tokens, and each line is set in its own style by
  // `textStyle`, so a style added to the tokens shows up here by itself.
  text: () => (
    <div className="gallery-text">
      {Object.keys(designTokens.text).map((style) => (
        <p key={style} style={textStyle(style)}>
          {style}: Speak instead of type
        </p>
      ))}
    </div>
  ),

  icons: () => (
    <div className="gallery-icons">
      {ICON_NAMES.map((name) => (
        <figure key={name}>
          <Icon name={name} />
          <Icon name={name} size={32} />
          <figcaption>{name}</figcaption>
        </figure>
      ))}
    </div>
  ),

  // The outer loop draws the whole row twice, first at normal size and then small. The key goes
  // through `String` because React's key type doesn't accept a boolean.
  buttons: () => (
    <>
      {[false, true].map((small) => (
        <Row key={String(small)}>
          {(['primary', 'plain', 'quiet', 'danger'] as const).map((look) => (
            <Button key={look} look={look} small={small}>
              {look}
            </Button>
          ))}
          <Button small={small} icon="copy">
            With an icon
          </Button>
          <Button small={small} disabled>
            Disabled
          </Button>
          <Button small={small} look="primary" busy>
            Busy
          </Button>
        </Row>
      ))}
      <Row>
        <IconButton icon="more" label="More" />
        <IconButton icon="more" label="More" aria-expanded />
        <IconButton icon="close" label="Close" disabled />
        <Spinner />
        <KeyCap>right ⌥</KeyCap>
        <KeyCap>Esc</KeyCap>
      </Row>
    </>
  ),

  // The Name and Notes fields share one text, so typing in either shows in both. The first two
  // switches share one boolean in opposite senses: with `on` true the first is on and the second
  // off, and flipping either one flips both.
  fields: () => {
    const [text, setText] = useState('')
    const [on, setOn] = useState(true)
    return (
      <div className="gallery-fields">
        <Field label="Name" placeholder="Customer calls" value={text} onChange={setText} />
        <Field label="Notes" multiline placeholder="Several lines" value={text} onChange={setText} />
        <Field label="Disabled" disabled value="Can’t be changed" onChange={nothing} />
        <Row>
          <Toggle label="Switch" on={on} onChange={setOn} />
          <Toggle label="Other switch" on={!on} onChange={() => setOn(!on)} />
          <Toggle label="Disabled, on" on disabled onChange={nothing} />
          <Toggle label="Disabled, off" on={false} disabled onChange={nothing} />
        </Row>
      </div>
    )
  },

  dialogs: () => {
    // One value instead of three booleans, so at most one of these dialogs is open at a time. Each
    // dialog is mounted only while its name is set, so closing it discards what it held; the name
    // typed into ExampleDialog is empty again next time.
    const [open, setOpen] = useState<'plain' | 'long' | 'word' | null>(null)
    const close = () => setOpen(null)
    return (
      <Row>
        <Button test="open-dialog" onClick={() => setOpen('plain')}>
          Dialog
        </Button>
        <Button test="open-long" onClick={() => setOpen('long')}>
          Long dialog
        </Button>
        <Button test="open-word" onClick={() => setOpen('word')}>
          Add a word
        </Button>
        {open === 'plain' && <ExampleDialog onClose={close} />}
        {open === 'long' && (
          <Dialog title="A long text" onClose={close} footer={<Button onClick={close}>Done</Button>}>
            {Array.from({ length: 40 }, (_, line) => (
              <p key={line}>Line {line + 1} of a text that is longer than the window.</p>
            ))}
          </Dialog>
        )}
        {open === 'word' && <WordDialog workspace={account.workspace} onClose={close} />}
      </Row>
    )
  },

  // Each ExampleMenu keeps its own open state, and the `test` names tell the two buttons apart.
  menus: () => (
    <div className="gallery-menus">
      <ExampleMenu test="menu-top" />
      <ExampleMenu test="menu-bottom" />
    </div>
  ),

  // Besides ordinary names, this covers the awkward ones: a name that is only a dot with an email
  // beside it, a lowercase name in the rounded shape, and an empty app name. The empty string is
  // still a valid key as long as it occurs once in the list.
  pictures: () => (
    <>
      <Row>
        {[20, 28, 40, 64].map((size) => (
          <Avatar key={size} size={size} name="Mira Lindqvist" />
        ))}
        <Avatar size={40} name="." email="bo@example.com" />
        <Avatar size={40} name="north studio" shape="rounded" />
        <Avatar size={40} name="Mira Lindqvist" busy />
      </Row>
      <Row>
        {['Slack', 'Gmail', 'Figma', 'Terminal', 'Safari', 'Notes', 'Messages', 'Blender', ''].map((name) => (
          <TargetAppIcon key={name} name={name} size={28} />
        ))}
      </Row>
      <PhotoEditor target={{ kind: 'me' }} name="Mira Lindqvist" photo={null} photoUrl={null} />
    </>
  ),

  updates: () => {
    // Closing the toast sets this to false and nothing here sets it back, so the toast returns
    // only when the section mounts again, for example after a reload.
    const [release, setRelease] = useState(true)
    return (
      <div className="gallery-updates">
        <UpdatePill
          update={{ state: 'downloaded', version: '1.4.2' }}
          onRestart={nothing}
          onDownload={nothing}
        />
        <UpdatePill
          update={{ state: 'available', version: '1.4.2', manual: true, critical: true }}
          onRestart={nothing}
          onDownload={nothing}
        />
        <UpdatePill
          update={{ state: 'installing', version: '1.4.2' }}
          onRestart={nothing}
          onDownload={nothing}
        />
        {release && (
          <WhatsNewToast
            release={{ version: '1.4.2', notes: ['The bar opens faster', 'History finds accented words'] }}
            onMore={nothing}
            onClose={() => setRelease(false)}
          />
        )}
      </div>
    )
  },

  permissions: () => (
    <>
      {(['notDetermined', 'denied', 'restricted'] as const).map((microphone) => {
        // The other permissions are held at granted so that the microphone is the one thing that
        // differs between the three banners. `as const` keeps the literal types, which would
        // otherwise widen to string.
        const granted = {
          accessibility: 'granted',
          inputMonitoring: 'granted',
          postEvents: 'granted',
        } as const
        // The result can be empty, when there is nothing to report; the `&&` on the next line then
        // draws no banner for that state.
        const notice = permissionNotice({ ...granted, microphone })
        return notice && <PermissionBanner key={microphone} notice={notice} />
      })}
    </>
  ),

  // An empty query falls back to a sample one, so the highlight and the no-matches text have
  // something to show before anybody types. The fallback `cafe` has no accent while the sample
  // text says `café`, which puts accent handling on view. Clearing sets the query to empty and so
  // brings the samples back.
  search: () => {
    const [query, setQuery] = useState('')
    return (
      <>
        <Row>
          <PageSearchField label="Search history" value={query} onChange={setQuery} />
        </Row>
        <p>
          <SearchHighlight text="A café on the way, and another café after it." query={query || 'cafe'} />
        </p>
        <SearchResultCount count={12} more={false} />
        <SearchNoMatches
          what="dictations"
          query={query || 'a walk in the rain'}
          onClear={() => setQuery('')}
        />
      </>
    )
  },

  lists: () => {
    // The title is the identity of a row throughout this section: it is the first function handed
    // to `groupRows`, it marks the current row, it says whose menu is open, and it picks what to
    // delete. Titles in LISTED must therefore stay unique; two rows with the same title would be
    // highlighted and deleted together.
    const [items, setItems] = useState(LISTED)
    // Starts as an empty string, which equals no title in LISTED, so no row is current until one
    // is opened.
    const [open, setOpen] = useState('')
    // Holds a single title or null, so opening the menu of one row closes that of another.
    const [menuFor, setMenuFor] = useState<string | null>(null)
    // Rows are regrouped only when the items change. Opening a row or a menu re-renders the
    // section but hands the list the same `entries` array.
    const entries = useMemo(
      () =>
        groupRows(
          items,
          (it) => it.title,
          (it) => it.group,
        ),
      [items],
    )
    return (
      <GroupedList
        label="Examples"
        entries={entries}
        heading={(group) => group}
        rowHeight={64}
        draw={({ icon, title, line, group }) => (
          <ListRow
            className="gallery-listed"
            data-test="listed"
            current={title === open}
            // Words are changed with their buttons alone.
            onOpen={group === 'Words' ? undefined : () => setOpen(title)}
            actions={<IconButton icon="pencil" label="Edit" />}
            menu={{
              label: 'More',
              test: 'listed-more',
              open: title === menuFor,
              // The flag says whether the menu should be open: true stores this row's title, false
              // clears it.
              onOpen: (it) => setMenuFor(it ? title : null),
              // Deleting filters by title into a new array, and that new identity is what makes
              // the `useMemo` above regroup the rows.
              children: (choose) => (
                <MenuItem
                  danger
                  icon="trash"
                  onClick={choose(() => setItems(items.filter((it) => it.title !== title)))}
                >
                  Delete
                </MenuItem>
              ),
            }}
          >
            <Icon name={icon} />
            <strong dir="auto">{title}</strong>
            <p dir="auto">{line}</p>
          </ListRow>
        )}
      />
    )
  },

  reading: () => {
    // This promise never settles, so the waiting state stays on screen for as long as the page is
    // open.
    const late = useLive(() => new Promise<string>(() => {}))
    // This one rejects every time it is asked, which shows the failure state. Neither source ever
    // yields a text, so the type has to be given by hand and the function inside `Loaded` has no
    // value to draw.
    const failing = useLive<string>(() => Promise.reject(new Error('No answer')))
    return (
      <>
        {[late, failing].map((it, place) => (
          <Loaded key={place} from={it} failure="Couldn’t load voices">
            {(text) => <p>{text}</p>}
          </Loaded>
        ))}
      </>
    )
  },

  keyboards: () => (
    <>
      <Row>
        <KeycapHint keys={['right ⌥', 'E']} />
        <KeycapHint keys={['right ⌥']} hotkey="rightOption" twice />
        <KeycapHint mouse="back" hoverOnly>
          <Button small>Back</Button>
        </KeycapHint>
        <MousePicture button="middle" />
      </Row>
      <div className="gallery-keyboards">
        {KEYBOARDS.map(([keyboard, find]) => {
          // The caption and the highlighted keys come from the same call, so the picture and the
          // words under it can't disagree. Each entry of `lit` is used twice, once in the picture
          // and once for its `where` line.
          const { text, lit } = keycapCaption(find, keyboard)
          // The pairs have no id, so their whole content is the key. Two identical pairs in
          // KEYBOARDS would clash.
          return (
            <figure key={JSON.stringify([keyboard, find])}>
              <KeyboardPicture keyboard={keyboard} lit={lit} />
              <figcaption>
                {text}
                {lit.map(({ id, where }) => (
                  <p key={id}>{where}</p>
                ))}
              </figcaption>
            </figure>
          )
        })}
      </div>
    </>
  ),

  'dictated text': () => (
    <DictatedMailBody
      text={
        'Hi Jonas,\n\nthree things:\n• the chart\n• the summary\n\n1. First\n2. Second\n\n- [ ] Book the room\n\nBest,\nMira'
      }
    />
  ),

  // The shared props come first and `more` is spread last, so an entry in PILLS can override them:
  // `{ quiet: true }` replaces the `quiet={false}` given above it. Moving the spread up would
  // silently undo such entries.
  pills: () => (
    <div className="gallery-pills">
      {PILLS.map(([state, more]) => (
        <BarPill
          key={JSON.stringify([state, more])}
          secs={12}
          levels={[0.3, 0.6, 0.9, 0.5, 0.7, 0.4, 0.8, 0.6, 0.7]}
          quiet={false}
          hotkey="right ⌥"
          state={state}
          {...more}
        />
      ))}
    </div>
  ),

  'privacy settings': () => (
    <Row>
      {(['ask', 'confirm', 'ok'] as const).map((state) => (
        <div key={state} className="gallery-picture">
          <PrivacySettingsPane state={state} pane="accessibility" />
        </div>
      ))}
    </Row>
  ),

  'note text': () => {
    // The single source for the editor, the rendered view and the raw textarea. Typing in the
    // textarea changes the editor's value from outside, just as the button does, so all three
    // should agree after any change.
    const [value, setValue] = useState(NOTE)
    // Reaches the editor alone. The textarea and the button can still change the text while this
    // is on, which shows a read-only editor receiving new content.
    const [readOnly, setReadOnly] = useState(false)
    // Appends a new paragraph after a blank line, starting from the value of the latest render.
    // The button that calls this prevents the default of mouse down, because a press would
    // otherwise move focus to the button; this way the text can arrive while the editor still has
    // the caret.
    const add = () => setValue(`${value}\n\nSaid from outside`)
    return (
      <>
        <Row>
          <Button test="note-add" onMouseDown={(event) => event.preventDefault()} onClick={add}>
            Add from outside
          </Button>
          <Toggle label="Read only" on={readOnly} onChange={setReadOnly} />
        </Row>
        <div className="gallery-note">
          <MarkdownEditor
            testId="note-editor"
            value={value}
            onChange={setValue}
            readOnly={readOnly}
            placeholder="Write notes…"
          />
          <MarkdownView testId="note-view" value={value} />
        </div>
        <textarea
          className="input"
          data-test="note-markdown"
          value={value}
          onChange={(it) => setValue(it.target.value)}
        />
      </>
    )
  },

  'long note': () => {
    // The editor isn't mounted until the click, so the cost of opening a long note falls on that
    // click and not on loading the page.
    const [open, setOpen] = useState(false)
    // Kept here and not in the editor, so edits survive closing and reopening the note.
    const [value, setValue] = useState(LONG_NOTE)
    return (
      <>
        <Row>
          <Button test="open-note" onClick={() => setOpen(!open)}>
            Open a note of 50,000 characters
          </Button>
        </Row>
        {open && <MarkdownEditor testId="long-note" value={value} onChange={setValue} />}
      </>
    )
  },

  'long list': () => {
    // Null until the button is pressed, which is also how the list looks without any items loaded.
    // It then becomes the prepared array in one step.
    const [items, setItems] = useState<HistoryItem[] | null>(null)
    // The records are made once, when the section mounts, so the click has only drawing left to
    // do. The initialiser is passed as a function because a direct call would build all 100,000
    // records again on every render.
    const [ready] = useState(() => madeUpHistory(100_000, 0.4))
    return (
      <>
        <Row>
          <Button test="draw-list" onClick={() => setItems(ready)}>
            Draw 100,000 dictations
          </Button>
        </Row>
        <div className="gallery-list">
          <HistoryList
            items={items}
            query=""
            hotkey="right ⌥"
            copiedId={null}
            onOpen={nothing}
            onAct={nothing}
            menuFor={null}
            onMenu={nothing}
            hasMore={false}
            loading={false}
            onMore={nothing}
            memoryKey="gallery"
            total={undefined}
            onClearQuery={nothing}
          />
        </div>
      </>
    )
  },

  sidebar: () => {
    // Choosing a folder is the one action that works in this section. It starts on `f2`, the
    // folder with the long name and a count of 1204, so the selected look is seen on the row that
    // is tightest for space.
    const [active, setActive] = useState<string | null>('f2')
    return (
      <Row>
        <div className="sidebar gallery-sidebar">
          <Sidebar
            active="notes"
            navigate={nothing}
            person={account}
            workspaceRow={
              <WorkspaceSwitcher
                account={account}
                on={false}
                onSettings={nothing}
                onInvite={nothing}
                onJoinDomain={nothing}
                onStep={nothing}
              />
            }
            folders={{
              folders: [
                { id: 'f1', name: 'Customer calls', count: 12 },
                { id: 'f2', name: 'Everything about the long autumn workshop', count: 1204 },
              ],
              unfiled: 3,
              active,
              open: setActive,
              create: nothing,
              rename: nothing,
              remove: nothing,
            }}
            invite={nothing}
            getMobile={nothing}
            sync="You have reached the fair-use limit. Syncing goes on tomorrow."
          />
        </div>
      </Row>
    )
  },

  'sign-in': () => (
    <div className="gallery-window">
      <SignInGate account={account} onSignedIn={nothing} />
    </div>
  ),
}

/**
 * A sample with many kinds of Markdown: inline marks, a bare address, nested lists and tasks, a
 * quote, a code block and a rule. Whitespace inside the template literal is content, so the lines
 * must stay at the left edge and the indents of nested items must be kept. Backticks are escaped
 * to keep them from ending the literal. The last line mixes Hebrew with a Latin name, a digit and
 * punctuation, to exercise text direction.
 */
const NOTE = `# Autumn workshop

We meet in **Lisbon** in *October*, not in ~~September~~. The plan is at https://example.com/plan, the budget in \`costs.csv\`.
- Flights
- Rooms
  1. for twelve people
  2. with a [projector](https://example.com/projector)

## Open

- [x] Ask Priya about the projector
- [ ] Book the venue
  - [ ] before Friday

> Nobody has ever regretted a quiet launch.

\`\`\`sql
select count(*) from guests
\`\`\`

---

פגישה עם Jonas: הטיוטה מוכנה (גרסה 2)!`

/**
 * Repeats the note until it is long enough, then cuts it to exactly 50,000 UTF-16 units. For a
 * note of 600 units, 50,000 / 600 is 83.3, rounded up to 84 copies or 50,400 units, and the slice
 * drops the last 400. Rounding down would leave it short. This runs while the module loads, so it
 * has to come after NOTE.
 */
const LONG_NOTE = NOTE.repeat(Math.ceil(50_000 / NOTE.length)).slice(0, 50_000)

/**
 * Titles and lines mix writing directions on purpose. The list gives each its own `dir="auto"`, so
 * the Arabic title runs right to left while the English line under it runs left to right. The
 * group name `Words` is compared in the list to leave those rows without an open action, so
 * renaming it here alone would make them open.
 */
const LISTED: Array<{ group: string; icon: IconName; title: string; line: string }> = [
  {
    group: 'Today',
    icon: 'notes',
    title: 'Autumn workshop',
    line: 'Dates, rooms, and who brings the projector',
  },
  { group: 'Today', icon: 'mic', title: 'פגישה עם Jonas', line: 'הטיוטה מוכנה (גרסה 2), אפשר לשלוח!' },
  { group: 'Yesterday', icon: 'headphones', title: 'مقهى على النهر', line: 'The way there, in 12 minutes.' },
  { group: 'Words', icon: 'sparkle', title: 'pgvector', line: 'Added automatically' },
  { group: 'Words', icon: 'plus', title: 'Lindqvist', line: 'Added by hand' },
]

/**
 * Each pair is a keyboard and the keys to find on it. Together they go through the three kinds and
 * the three layouts, with and without a number pad, and both single keys and combinations.
 */
const KEYBOARDS: Array<[KeyboardInfo, KeysToFind]> = [
  [
    { kind: 'macbook', layout: 'ansi' },
    { keys: ['right ⌥'], hotkey: 'rightOption' },
  ],
  [{ kind: 'macbook', layout: 'iso' }, { keys: ['⌃', '⌥', 'E'] }],
  [
    { kind: 'macbook', layout: 'jis' },
    { keys: ['fn'], hotkey: 'fn' },
  ],
  [{ kind: 'apple', layout: 'ansi', numpad: true }, { keys: ['fn', 'T'] }],
  [{ kind: 'apple', layout: 'jis', numpad: true }, { keys: ['right ⌥', 'A'] }],
  [
    { kind: 'pc', layout: 'ansi' },
    { keys: ['Ctrl', 'Win'], hotkey: 'ctrlWin' },
  ],
  [
    { kind: 'pc', layout: 'iso', altGr: true, linux: true },
    { keys: ['right Alt'], hotkey: 'rightAlt', twice: true },
  ],
  [{ kind: 'pc', layout: 'jis' }, { keys: ['right Alt', 'L'] }],
]

/**
 * Each pair is a state and the props that differ from the defaults in the `pills` section. An
 * empty object shows the state with those defaults alone. A state may occur several times as long
 * as its props differ, since the pair as a whole is the React key.
 */
const PILLS: Array<[PillState, Partial<Parameters<typeof BarPill>[0]>]> = [
  ['idle', {}],
  ['idle', { open: true, tip: 'listen' }],
  ['prep', {}],
  ['listen', {}],
  ['listen', { mode: 'edit' }],
  ['listen', { microphoneWave: false }],
  ['listen', { quiet: true }],
  ['think', { progress: 0.5 }],
  ['read', { read: { playing: true, rate: 1.2, left: '3:42', progress: 0.4 } }],
  ['read', { read: { playing: false, status: 'loading', rate: 1 } }],
  [
    'read',
    { read: { playing: false, rate: 1, left: '0:31', progress: 0.8, note: 'Only the first part was read' } },
  ],
]

/**
 * Turns a camel-case token name into the CSS variables for it: `largeTitle` becomes `large-title`,
 * giving `var(--text-large-title)` and `var(--tracking-large-title)`. Every capital gains a
 * hyphen, a leading one included, so names are expected to start in lowercase.
 */
const textStyle = (style: string) => {
  const name = style.replace(/[A-Z]/g, (letter) => `-${letter.toLowerCase()}`)
  return { font: `var(--text-${name})`, letterSpacing: `var(--tracking-${name})` }
}

/**
 * The footer button stays disabled while the name is empty; a single space is enough to enable it.
 * Nothing is created: finishing and cancelling both end in `onClose`, and the parent unmounts the
 * dialog. The menu inside is there to show one opening on top of a dialog.
 */
function ExampleDialog({ onClose }: { onClose: () => void }) {
  const [name, setName] = useState('')
  return (
    <Dialog
      title="New folder"
      step="1 of 2"
      test="example-dialog"
      onClose={onClose}
      onSubmit={onClose}
      cancel="Cancel"
      footer={
        <Button look="primary" disabled={!name} onClick={onClose}>
          Create folder
        </Button>
      }
    >
      <Field label="Name" placeholder="Customer calls" value={name} onChange={setName} test="dialog-name" />
      <ExampleMenu test="menu-in-dialog" />
    </Dialog>
  )
}

function ExampleMenu({ test }: { test: string }) {
  const [open, setOpen] = useState(false)
  // Gives Menu the button it belongs to. The menu is a sibling of the button, not its child, so it
  // couldn't find it otherwise.
  const trigger = useRef<HTMLButtonElement>(null)
  const close = () => setOpen(false)
  return (
    <div>
      <IconButton
        ref={trigger}
        icon="more"
        label="More"
        test={test}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      />
      {open && (
        <Menu trigger={trigger} onClose={close}>
          <MenuItem icon="copy" onClick={close}>
            Copy
          </MenuItem>
          <MenuItem icon="pencil" disabled onClick={close}>
            Rename
          </MenuItem>
          <MenuRule />
          <MenuItem icon="trash" danger onClick={close}>
            Delete
          </MenuItem>
        </Menu>
      )}
    </div>
  )
}

followTheme()
followAccent()
// Must stay below the constants above: the sections read NOTE, LISTED and the others while
// rendering, and a `const` throws if it is read before its line has run.
startPage(Gallery)
warmUpDates()
