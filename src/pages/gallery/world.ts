/*
 * Builds a made-up application from the page's address and puts it on `window` in place of the
 * real bridge. The address is read once at load. From it come the settings, the account and the
 * history that the answers share, so a change made through one answer shows in the next.
 * `createWorld` makes the bridge first and then adds the answers for notes and setup, which need
 * its `push`. All this has to happen before the page's own code runs, since that finds its bridge
 * on `window`.
 */
import { READY_VIEW } from '../../shared/ipc'
import type { AccountView, Role } from '../../shared/records/account'
import type { HistoryItem } from '../../shared/records/history'
import type { WorkspaceDetail } from '../../shared/records/workspace'
import { createFakeBridge, type FakeBridge } from './fake-bridge'
import { homeAnswers } from './home-world'
import { libraryAnswers } from './library-world'
import { listenAnswers } from './listen-world'
import { notesAnswers } from './notes-world'
import { madeUpSettings, settingsAnswers } from './settings-world'
import { setupAnswers } from './setup-world'

/** The address decides what the made-up application is like: `?theme=light&accent=sky&platform=win32`. */
const wish = new URLSearchParams(location.search)

const platform = wish.get('platform') ?? 'darwin'
/**
 * Holds only the two platforms with a name of their own here. Whatever isn't listed is reported as
 * `linux` by `historySources`.
 */
const THIS_KIND: Record<string, string> = { darwin: 'mac', win32: 'windows' }

/**
 * One object for the life of the page: `settingsGet` hands it out and `settingsSet` writes into
 * it.
 */
const settings = madeUpSettings(wish, platform)

const noPhoto = { photoUrl: null, photo: null }

/** `?role=member` shows the current workspace as a member sees it; `?role=personal` is a person alone in their own. */
const role = wish.get('role') ?? 'owner'
/**
 * A person alone is shown as the owner of a workspace with one member, so `personal` is turned
 * into `owner` wherever a role is needed.
 */
const isPersonal = role === 'personal'
const current = {
  id: isPersonal ? 'w-own' : 'w-north',
  name: isPersonal ? 'Mira’s workspace' : 'North Studio',
  role: (isPersonal ? 'owner' : role) as Role,
  memberCount: isPersonal ? 1 : 6,
  ...noPhoto,
}
/**
 * The person's own workspace is added only when another is current. Otherwise `w-own` would be in
 * the list twice.
 */
const WORKSPACES = [
  ...(isPersonal ? [] : [{ ...current, id: 'w-own', name: 'Mira’s workspace', memberCount: 1 }]),
  current,
]

/**
 * Made once at load, so its times count from then: with `?deleting` the workspace ends two days
 * after the page was opened. For that wish its presence counts and not its value, so `deleting=0`
 * sets the date as well.
 */
export const account: AccountView = {
  status: wish.get('signedIn') === '0' ? 'none' : 'signedIn',
  offline: false,
  email: 'mira.lindqvist@example.com',
  name: 'Mira Lindqvist',
  personId: 'p-mira',
  activeWorkspaceId: current.id,
  workspace: { ...current, deleteAt: wish.has('deleting') ? Date.now() + 2 * 86_400_000 : null },
  workspaces: WORKSPACES,
  invitations: [
    {
      token: 't-harbour',
      workspaceName: 'Harbour Radio',
      inviterName: 'Jonas Weber',
      memberCount: 14,
      workspacePhotoUrl: null,
      inviterPhotoUrl: null,
    },
  ],
  devices: 2,
  deviceList: [],
  hasMobileDevice: true,
  domainWorkspaces: [
    {
      id: 'w-research',
      name: 'Research',
      memberCount: 9,
      joinRule: 'ask',
      requested: false,
      approverName: 'Priya Raman',
      photoUrl: null,
      photo: null,
    },
  ],
  teamNudge: null,
  ownWorkspaceId: 'w-own',
  notice: null,
  deleted: false,
  providers: { apple: 'available', google: 'available' },
  syncFailing: wish.get('sync') === 'failing',
  syncFairUseNotice: null,
  photoUrl: null,
  photo: null,
}

/**
 * The roles of the first two depend on each other, so that the workspace shows one owner. With
 * `role=owner` Mira owns it and Priya is an admin; with `role=member` Mira is a member and Priya
 * the owner. The person at the page has to stay first, because the member list is cut to
 * `memberCount` from the front and gives the first place the account's id.
 */
const PEOPLE: Array<[name: string | null, email: string, role: Role]> = [
  ['Mira Lindqvist', 'mira.lindqvist@example.com', role === 'personal' ? 'owner' : (role as Role)],
  ['Priya Raman', 'priya@example.com', role === 'owner' ? 'admin' : 'owner'],
  ['Jonas Weber', 'jonas.weber@example.com', 'member'],
  [null, 'studio@example.com', 'member'],
  ['Ana Sofía Prieto', 'ana@example.com', 'member'],
  ['Åsa Holm', 'asa@example.com', 'admin'],
]

/**
 * Made anew at each `wsLoad`, so the dates are relative to that moment: members joined 40 days
 * ago, the two invitations went out one and two days ago and last one more day. A personal
 * workspace keeps only the first of `PEOPLE` and has no invitations.
 */
function workspaceDetail(): WorkspaceDetail {
  const { email, personId } = account
  const joinedAt = Date.now() - 40 * 86_400_000
  return {
    workspace: {
      ...account.workspace!,
      ownerId: 'p-0',
      invitedCount: isPersonal ? 0 : 2,
      joinRule: 'ask',
      domain: isPersonal ? null : 'example.com',
      createdAt: joinedAt,
    },
    own: isPersonal,
    me: { personId: personId!, email: email!, name: account.name },
    members: PEOPLE.slice(0, current.memberCount).map(([name, email, role], place) => ({
      personId: place ? `p-${place}` : personId!,
      name,
      email,
      role,
      joinedAt,
      ...noPhoto,
    })),
    invited: (isPersonal ? [] : ['lena@example.com', 'tomas.novak@example.org']).map((email, place) => ({
      id: `i-${place}`,
      kind: 'email',
      email,
      invitedAt: Date.now() - (place + 1) * 86_400_000,
      expiresAt: Date.now() + 86_400_000,
    })),
    ownName: 'Mira’s workspace',
  }
}

const DICTATIONS: Array<[app: string, text: string]> = [
  [
    'Mail',
    'Hi Jonas,\n\nthanks for the draft. Two small things before it goes out: the second chart needs a source, and I would move the summary to the top.\n\nBest,\nMira',
  ],
  ['Slack', 'Running five minutes late, please start without me.'],
  ['Notes', '1. Book the venue\n2. Ask Priya about the projector\n3. Send the invitations by Friday'],
  ['Visual Studio Code', 'Explain why the cache is keyed by the voice and not only by the chunk.'],
  ['Safari', 'best walking route along the river with a café on the way'],
  ['Messages', 'Yes! Saturday works. Should I bring the big tent or the small one?'],
]

const HOUR = 3_600_000

/**
 * Makes entries from newest to oldest and starts over in `DICTATIONS` when its texts run out.
 * Entry 7 takes the second text, lasts 4000 + 7 × 2600 = 22,200 ms and, at five hours apart, lies
 * 35 and a quarter hours back. The quarter hour keeps the newest entry in the past, too. Places
 * that divide by three (0, 3, 6) have no recording, so both kinds are on show. Pass `now` for
 * dates that don't move.
 */
export function madeUpHistory(count: number, hoursApart = 5, now = Date.now()): HistoryItem[] {
  return Array.from({ length: count }, (_, place) => {
    const [appName, formatted] = DICTATIONS[place % DICTATIONS.length]!
    return {
      id: `d-${place}`,
      formatted,
      raw: formatted.toLowerCase().replace(/[.,!?\n]+/g, ' '),
      appName,
      language: 'en',
      durationMs: 4000 + (place % 9) * 2600,
      createdAt: now - place * hoursApart * HOUR - HOUR / 4,
      audioPath: place % 3 ? `d-${place}.wav` : undefined,
      deviceId: 'this',
    }
  })
}

function createWorld(): FakeBridge {
  const theme = wish.get('theme') === 'light' ? 'light' : 'dark'
  const shownLocale = wish.get('locale') ?? 'en'
  // Only a missing wish becomes 60. `?dictations=0` stays 0 and gives an empty history.
  const dictations = madeUpHistory(Number(wish.get('dictations') ?? 60))
  // The answers below name `world` before it has a value. That works because they do so inside
  // functions that run later. Handing over `world.push` itself in this call would throw, hence the
  // small arrow functions around it.
  const world = createFakeBridge(
    {
      themeChanged: () => theme,
      uiLocale: () => shownLocale,
      settingsGet: () => settings,
      // The shared object is changed before the news goes out, so whoever asks again on hearing it
      // gets the new values. Listeners receive a copy and therefore see a different object each
      // time.
      settingsSet: (patch) => {
        Object.assign(settings, patch)
        world.push('settingsChanged', { ...settings })
        return settings
      },
      accountGet: () => account,
      wsLoad: () => ({ ok: true, detail: workspaceDetail() }),
      wsAct: () => ({ ok: true }),
      workspacePick: () => {},
      workspaceCreate: () => ({ ok: true, id: 'w-new' }),
      workspaceInvite: () => ({ ok: true }),
      workspaceJoin: () => ({ ok: true, status: 'joined' }),
      // This answer tells only `denied` from the rest: `microphone=notDetermined` comes out as
      // granted here.
      permissionsGet: () => ({
        microphone: wish.get('microphone') === 'denied' ? 'denied' : 'granted',
        accessibility: 'granted',
        postEvents: 'granted',
        inputMonitoring: 'granted',
      }),
      permissionsRequest: () => Promise.reject(new Error('No system here')),
      updateGet: () => (wish.has('update') ? { state: 'downloaded', version: '1.4.2' } : { state: 'idle' }),
      photoSet: () => ({ ok: true, photo: null, photoUrl: null }),
      updateWhatsNew: () => null,
      windowIsMaximized: () => false,
      windowMaximizeToggle: () => true,
      // The cursor is the place of the next entry, written as a string. With 60 entries and a
      // limit of 50, the first page ends with cursor "50"; the second ends at 100, past the last
      // entry, and returns null. An exactly full last page returns null as well. The empty query
      // matches everything.
      historyPage: ({ cursor, limit = 50, query = '' }) => {
        const found = dictations.filter((it) => it.formatted.toLowerCase().includes(query.toLowerCase()))
        const start = Number(cursor ?? 0)
        const end = start + limit
        return { items: found.slice(start, end), nextCursor: end < found.length ? String(end) : null }
      },
      // Has to filter as `historyPage` does, or the number would not fit the list beneath it.
      historySearchCount: (query) =>
        dictations.filter((it) => it.formatted.toLowerCase().includes(query.toLowerCase())).length,
      historyGet: (id) => dictations.find((it) => it.id === id) ?? null,
      historyCopy: () => {},
      historyDelete: (id) => {
        dictations.splice(
          dictations.findIndex((it) => it.id === id),
          1,
        )
        world.push('historyChanged')
      },
      historySources: () => ({ thisDeviceId: 'this', thisKind: THIS_KIND[platform] ?? 'linux', kinds: {} }),
      analyticsBoot: () => ({ enabled: false, launchId: 'gallery', appVersion: '0.1.0' }),
      ...settingsAnswers(wish, platform, (...news) => world.push(...news)),
      ...homeAnswers(wish),
      ...listenAnswers(wish, () => world.push('listenChanged')),
      ...libraryAnswers(wish, current, () => world.push('libraryChanged')),
    },
    { platform, locale: shownLocale, appStore: wish.get('edition') === 'store' },
  )
  // `?notes=none`, `recording` and `offer` show the Notes page in those states; `&trouble=quiet`, `lid`, `ending`,
  // `away` and `lane` are what can befall a recording, `&lines=4000` what was said in it.
  const notes = notesAnswers({
    personId: account.personId!,
    workspaceId: current.id,
    isEmpty: wish.get('notes') === 'none',
    isRecording: wish.get('notes') === 'recording',
    wantsOffer: wish.get('notes') === 'offer',
    trouble: wish.get('trouble'),
    lines: Number(wish.get('lines')) || null,
    push: world.push,
  })
  // Could not be part of the call above, since `push` is handed over directly and exists only now.
  // Entries of the same name are replaced.
  Object.assign(world.answers, notes)
  // Has to run before the page subscribes, because it replaces the function through which the page
  // does so.
  openFirst(world, wish.get('note'))
  // Comes last, so that in the setup view its answers win over those of the same name from above.
  if (wish.get('view') === 'setup') Object.assign(world.answers, setupAnswers(wish, world.push))
  return world
}

/** `?note=n-made-0` goes to that note as soon as the page listens. */
function openFirst({ bridge, push }: FakeBridge, note: string | null): void {
  if (!note) return
  const { onNavigate } = bridge.app
  // The push waits for a microtask, which runs only after the line below has added the listener.
  // Sent at once, it would come before that listener could hear it. Each further subscription
  // sends it again.
  bridge.app.onNavigate = (listener) => {
    queueMicrotask(() => push('appNavigate', 'notes', note))
    return onNavigate(listener)
  }
}

declare global {
  interface Window {
    /** For people at the console and for tests: what the page asked, and how to answer or push. */
    fake: FakeBridge
    readyView: typeof READY_VIEW
  }
}

// Answers like a running application, for whichever page is loaded next.
window.fake = createWorld()
// The same object that `window.fake` holds, so the page uses the `onNavigate` that was replaced in
// `openFirst`.
window.ravvel = window.fake.bridge
window.readyView = READY_VIEW
