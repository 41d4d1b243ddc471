/*
 * Feeds Home from two live reads over the bridge, the view and the insights, and joins them with
 * settings, permission notices and resume dismissals into the props of one page inside the app's
 * frame. A snapshot kept at module level outlives the component, so a new visit for the same
 * account and language can draw at once while the fresh reads are under way. With neither a fresh
 * nor a kept view the page stays empty until the read fails, and then a retry is offered. Settings
 * changed here are written through the bridge first, and its answer is then taken into the local
 * copy.
 */
import { lazy, Suspense, useEffect, useEffectEvent, useRef, useState } from 'react'
import { hotkeyDisplayName, hotkeyKeycaps } from '../../../shared/hotkey-texts'
import { getLocale, t } from '../../../shared/i18n'
import type { HomeView, InsightsView, NextThing } from '../../../shared/records/home'
import {
  defaultHotkeyForPlatform,
  defaultShortcutsForPlatform,
  formatKeycaps,
} from '../../../shared/shortcuts'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import { LoadFailure } from '../../kit/loaded'
import { usePermissionNotice } from '../../kit/permission'
import { useShortcutRecorder } from '../../kit/shortcut-recorder'
import { useSettings } from '../../kit/use-settings'
import type { App, ScreenProps } from '../app'
import { Frame } from '../frame'
import { scopeOf } from '../use-account'
import { type HomeGo, HomePage } from './home-page'
import type { HomePlace } from './place'
import { dismissResume, isResumeDismissed, readResumeDismissals } from './resume-dismissals'
import { ShortcutsCard } from './shortcuts-card'

/** A recording tells of itself all the time; Home reads once for all that comes within this time. */
const GATHER_MS = 400
const REFRESH_MS = 60_000

/**
 * Has the shape of a change subscription, a callback in and a stop function out, so it can stand
 * in the list of changes beside the bridge's events. Without the returned stop function the timer
 * would outlive Home.
 */
const everyMinute = (again: () => void) => {
  const timer = setInterval(again, REFRESH_MS)
  return () => clearInterval(timer)
}

/**
 * Built once outside the component, so both reads get the same object and the same subscribe
 * functions on every render.
 */
const news = {
  gatherMs: GATHER_MS,
  changes: [
    ravvel.history.onChanged,
    ravvel.account.onChanged,
    ravvel.library.onChanged,
    ravvel.notes.onChanged,
    ravvel.listen.onChanged,
    ravvel.settings.onChanged,
    everyMinute,
  ],
}

/** What Home last showed, of whom and in which language: the next visit begins with it. */
let last: { scope: string; view: HomeView; insights: InsightsView | null } | null = null

/**
 * React's lazy wants a module with a default export, so the named one is wrapped. The import
 * begins when the dialog is first rendered, not when Home opens.
 */
const ShareDialog = lazy(async () => ({ default: (await import('./share/share-dialog')).ShareDialog }))

export function HomeScreen({ app, place }: ScreenProps<HomePlace>) {
  const home = useLive(ravvel.home.get, news)
  const newInsights = useLive(ravvel.insights.get, news).value
  // The language belongs to the scope because the view carries finished texts, such as its
  // greeting and date.
  const scope = `${scopeOf(app.account)} ${getLocale()}`
  // The initializer runs at mount only, so the starting snapshot stays fixed for this visit
  // although the effect below keeps overwriting the shared one.
  const [before] = useState(() => (last?.scope === scope ? last : null))
  const view = home.value ?? before?.view
  const insights = newInsights ?? before?.insights ?? null
  // Reads the current scope without making it a trigger. If the stored view is English and the
  // insights arrive first in a new language, home.value is still the stored object, so the entry
  // keeps its English scope until a new view comes.
  const remember = useEffectEvent(() => {
    // After a change of language, the insights may come before the view does.
    if (home.value)
      last = { scope: home.value === last?.view ? last.scope : scope, view: home.value, insights }
  })
  useEffect(() => remember(), [home.value, insights])
  const settings = useSettings()
  const permission = usePermissionNotice()
  const [dismissals, setDismissals] = useState(readResumeDismissals)
  const next = useKeptMilestone(view?.next ?? null)
  const go = ways(app)
  const { platform } = ravvel
  // The platform's defaults stand in while settings are still loading, and for a field that is
  // undefined.
  const { hotkey = defaultHotkeyForPlatform(platform), shortcuts = defaultShortcutsForPlatform(platform) } =
    settings.value ?? {}

  const recorder = useShortcutRecorder(settings.value, async (patch) =>
    settings.take(await ravvel.settings.set(patch)),
  )
  const [sharing, setSharing] = useState(false)
  // The share value acts as a counter: a rise from 1 to 2 opens the dialog again after it was
  // closed, while 0 leaves it as it is.
  useEffect(() => {
    if (place.share > 0) setSharing(true)
  }, [place.share])

  // A failed write is swallowed on purpose of the second handler: the local settings stay
  // untouched, so the notice remains pending and visible.
  const closeNotice = () => void ravvel.settings.set({ hotkeyNotice: 'seen' }).then(settings.take, () => {})

  return (
    <Frame {...app.frame} active="home">
      {view ? (
        <HomePage
          view={{ ...view, next, resume: stillOffered(view, dismissals) }}
          insights={insights}
          hotkeyKeys={hotkeyKeycaps(hotkey, platform)}
          listenKeys={formatKeycaps(shortcuts.listen, platform)}
          go={go}
          permission={permission}
          onDismissResume={(resume) => setDismissals((it) => dismissResume(it, resume))}
          hotkeyNotice={
            settings.value?.hotkeyNotice === 'pending'
              ? {
                  keyLabel: hotkeyDisplayName(hotkey, platform),
                  onDismiss: closeNotice,
                  onChange() {
                    closeNotice()
                    go.shortcuts()
                  },
                }
              : null
          }
          teamNudge={settings.value?.hotkeyNotice === 'pending' ? null : app.teamNudge}
          me={app.account}
          onAccount={() => app.go('settings', 'account')}
          onTimeRangeChange={(range) => void ravvel.home.setTimeRange(range).then(home.again, () => {})}
          onShare={insights ? () => setSharing(true) : undefined}
          shortcuts={
            <ShortcutsCard
              settings={{ hotkey, shortcuts }}
              recorder={recorder}
              onCustomize={go.shortcuts}
              platform={platform}
            />
          }
          mobile={app.mobile.card}
        />
      ) : (
        home.error && (
          <div className="page-column">
            <LoadFailure message={t('home.loadFailed')} onRetry={home.again} />
          </div>
        )
      )}
      {sharing && insights && (
        <Suspense>
          <ShareDialog view={insights} onClose={() => setSharing(false)} />
        </Suspense>
      )}
    </Frame>
  )
}

/**
 * Practice is the exception here: it runs setup through the bridge instead of moving to another
 * screen.
 */
const ways = ({ go }: App): HomeGo => ({
  history: (id) => go('history', id),
  words: () => go('dictionary'),
  practice: () => ravvel.setup.run(),
  notes: (id) => go('notes', id),
  listen: (id) => go('listen', id),
  meeting: (context) => go('notes', 'new-meeting', context),
  shortcuts: () => go('settings', 'shortcuts'),
})

const stillOffered = ({ resume }: HomeView, dismissals: ReturnType<typeof readResumeDismissals>) =>
  resume && !isResumeDismissed(dismissals, resume) ? resume : null

/** A milestone comes in one answer only, but Home reads again at once: it stays until Home is left. */
function useKeptMilestone(next: NextThing | null): NextThing | null {
  // A ref is enough, since the render that brings the milestone returns it directly and only later
  // renders need the kept one.
  const milestone = useRef<NextThing | null>(null)
  useEffect(() => {
    if (next?.kind === 'milestone') milestone.current = next
  }, [next])
  // The kept milestone fills in only for null or names. After a milestone, an answer of notes
  // shows notes, and a following null brings the milestone back.
  return next === null || next.kind === 'names' ? (milestone.current ?? next) : next
}
