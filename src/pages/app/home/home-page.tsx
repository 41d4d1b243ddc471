/*
 * Lays out Home from one view, optional insights and a set of callbacks. HomePage asks layoutOf
 * which parts to show, builds them, and arranges them for a first run or for later visits. Its
 * props can be frozen while the practice field has the focus, so everything below must be derived
 * from the held props and not from the newest ones. The chosen time range is kept here as well, in
 * step with local storage and with the preference that arrives in the view.
 */
import './home.css'
import type { HomeTimeRange } from '@ravvel/contract/home'
import { parseHomeTimeRange } from '@ravvel/contract/home'
import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { HomeMeeting, HomeResume, HomeView, InsightsView } from '../../../shared/records/home'
import type { MeetingContext } from '../../../shared/records/meeting'
import { BrandTile } from '../../kit/app-icon'
import { Avatar } from '../../kit/avatar'
import { Button } from '../../kit/controls'
import { afterPress } from '../../kit/focus'
import type { IconName } from '../../kit/icons'
import { PermissionBanner, type PermissionNotice } from '../../kit/permission'
import { readStored, writeStored } from '../../kit/storage'
import type { ShownNudge } from '../account/use-team-nudge'
import { ActivityHeatMap, WhereCard } from './activity'
import { columns as gridColumns } from './grid'
import { heatColumns } from './heat-columns'
import { AlsoTiles, JumpTiles } from './jump-tiles'
import { type Layout, layoutOf } from './layout'
import { TimeSavedPanel } from './saved-panel'
import { AppTile, HomeStepButton, HomeStepCard } from './steps'
import { HotkeyNotice, ResumeCard, TeamNudge } from './strip'
import { shownTimeRanges } from './time-saved'

/** Where Home's cards lead. */
export interface HomeGo {
  history: (id?: string) => void
  words: () => void
  /** The guided first run. */
  practice: () => void
  notes: (id?: string) => void
  listen: (id?: string) => void
  meeting: (context: MeetingContext) => void
  shortcuts: () => void
}

interface Props {
  view: HomeView
  /**
   * Null is a normal state: the card of categories is then left out, and the heat map draws from
   * the view's grid.
   */
  insights: InsightsView | null
  hotkeyKeys: string[]
  listenKeys: string[]
  go: HomeGo
  permission: PermissionNotice | null
  /**
   * Without it the header has no share button.
   */
  onShare?: () => void
  onDismissResume: (resume: HomeResume) => void
  hotkeyNotice: { keyLabel: string; onChange: () => void; onDismiss: () => void } | null
  teamNudge: ShownNudge | null
  me: { name: string | null; email: string | null; photoUrl: string | null; photo: string | null }
  onAccount: () => void
  onTimeRangeChange: (range: HomeTimeRange) => void
  /** The card that shows the shortcuts, and the one that leads to the phone. */
  shortcuts: ReactNode
  mobile: ReactNode
}

export function HomePage(newest: Props) {
  // While somebody is at the practice field, nothing moves it: the news waits until they leave.
  const [held, hold] = useState<Props | null>(null)
  // The whole set is swapped at once, callbacks included, so view, insights and permission always
  // belong to the same render.
  const props = held ?? newest
  const { view, insights, go, permission, hotkeyKeys, listenKeys, mobile } = props
  // Kept here and not in the card, so the text survives when the layout moves the card. It also
  // feeds layoutOf, which lets the layout take account of what was typed.
  const [practiceText, setPracticeText] = useState('')
  const [range, pickRange] = useTimeRange(view.preferredRange, props.onTimeRangeChange)
  const layout = layoutOf(view, insights, { hasPermissionNotice: permission !== null, practiceText })
  const columns = heatColumns(view, insights)
  const step = (name: 'dictate' | 'listen' | 'meeting', wide: boolean) => (
    <HomeStepCard
      key={name}
      step={name}
      wide={wide}
      field={{
        value: practiceText,
        onChange: (event) => setPracticeText(event.target.value),
        onFocus: () => hold(newest),
        // Pressing something else blurs the field before the click arrives. Were the page to move
        // in between, the click could miss its target, so letting go passes through afterPress.
        onBlur: () => afterPress(() => hold(null)),
      }}
      {...{ go, hotkeyKeys, listenKeys }}
    />
  )
  // Absent panels are filtered out, because the length decides below whether the step card is
  // wide: it is when it stands alone.
  const panels = [
    layout.savedPanel && (
      <TimeSavedPanel
        key="saved"
        {...{ view, insights, range }}
        ranges={shownTimeRanges(view.timeSaved)}
        onRangeChange={pickRange}
        onHistory={() => go.history()}
      />
    ),
    layout.activityPanel && <ActivityHeatMap key="activity" {...{ view, insights, columns }} />,
  ].filter(Boolean)
  // Decides the last row together with view.dictated: both make two columns, one makes a single
  // column, and neither leaves the row out.
  const hasWhere = insights !== null && insights.categories.length > 0

  return (
    <div className="page-column home">
      <Header {...props} firstRun={layout.firstRun} />
      {props.hotkeyNotice && <HotkeyNotice {...props.hotkeyNotice} />}
      {props.teamNudge && <TeamNudge {...props.teamNudge} />}
      <Top {...props} layout={layout} />
      {layout.firstRun ? (
        <>
          <Panels test="home-bento">{[step('dictate', true)]}</Panels>
          <AlsoTiles also={view.also} go={go} />
          {mobile}
        </>
      ) : (
        <>
          {layout.practice && <Panels test="home-bento-practice">{[step('dictate', true)]}</Panels>}
          <Panels test="home-bento">
            {[...panels, layout.stepCard && step(layout.stepCard, panels.length === 0)].filter(Boolean)}
          </Panels>
          <JumpTiles {...{ view, layout, go }} />
          {mobile}
          {(view.dictated || hasWhere) && (
            <div className="home-grid" style={gridColumns(hasWhere && view.dictated ? 2 : 1)}>
              {hasWhere && <WhereCard insights={insights} />}
              {view.dictated && props.shortcuts}
            </div>
          )}
        </>
      )}
      {view.resume && (
        <ResumeCard
          resume={view.resume}
          onResume={() => go.listen(view.resume!.id)}
          onDismiss={() => props.onDismissResume(view.resume!)}
        />
      )}
    </div>
  )
}

/**
 * At most two columns, while data-count tells the true number: three children give a count of 3 in
 * 2 columns. An empty list draws nothing.
 */
const Panels = ({ test, children }: { test: string; children: ReactNode[] }) =>
  children.length > 0 && (
    <div
      className="home-grid"
      data-test={test}
      data-count={children.length}
      style={gridColumns(Math.min(2, children.length))}
    >
      {children}
    </div>
  )

const RANGE_KEY = 'ravvel.home.timeRange'

/** The range that was picked last, here or on another device. */
function useTimeRange(preferred: HomeTimeRange | undefined, onPick: (range: HomeTimeRange) => void) {
  // The preference in the view wins; the stored range is read just when there is none at the first
  // render.
  const [range, setRange] = useState(() => preferred ?? parseHomeTimeRange(readStored(RANGE_KEY)))
  const [seen, setSeen] = useState(preferred)
  // Adopts a range without reporting it. A range that came in with the view goes through here, so
  // it isn't sent back as if it had been picked.
  const take = (next: HomeTimeRange) => {
    setRange(next)
    writeStored(RANGE_KEY, next)
  }
  // An answer that was on its way when the person picked says once more what was seen before.
  if (preferred && preferred !== seen) {
    // Setting state while rendering makes React render again at once. Recording the value as seen
    // makes the condition false the next time; without it this would loop.
    setSeen(preferred)
    take(preferred)
  }
  // With A seen and B picked, a late A changes nothing, and B is taken as seen once the view
  // brings it.
  const pick = (next: HomeTimeRange) => {
    take(next)
    onPick(next)
  }
  return [range, pick] as const
}

function Header({ view, me, onAccount, onShare, firstRun }: Props & { firstRun: boolean }) {
  return (
    <header className="home-head" data-test="home-insights-head">
      <button
        type="button"
        className="home-avatar"
        data-test="home-avatar"
        aria-label={t('home.header.account')}
        title={t('home.header.account')}
        onClick={onAccount}
      >
        <Avatar size={44} {...me} />
      </button>
      <div className="home-greeting">
        <h1 data-test="home-greeting" dir="auto">
          {view.greeting}
        </h1>
        <p>{view.date}</p>
      </div>
      {onShare && !firstRun && (
        <Button small icon="share" test="home-share-btn" onClick={onShare}>
          {t('home.header.share')}
        </Button>
      )}
    </header>
  )
}

function Top({ layout, permission, view, listenKeys, go }: Props & { layout: Layout }) {
  // The notice is asserted, so layoutOf may choose this only when hasPermissionNotice was true.
  // The key gives another permission a fresh banner.
  if (layout.top === 'permission')
    return <PermissionBanner key={permission!.permission} notice={permission!} />
  // The cast relies on layoutOf as well: the view's step has to be listen or meeting here.
  if (layout.top === 'step')
    return <HomeStepButton step={view.step as 'listen' | 'meeting'} listenKeys={listenKeys} go={go} />
  return layout.top === 'next' && <NextItem view={view} go={go} />
}

/**
 * No entry for a meeting, which gets the calendar's tile instead; a new kind needs an icon here or
 * a branch of its own.
 */
const NEXT_ICONS: Record<'notes' | 'milestone' | 'names', IconName> = {
  notes: 'notes',
  milestone: 'sparkle',
  names: 'book',
}

/** The one timely thing. */
function NextItem({ view, go }: { view: HomeView; go: HomeGo }) {
  // May be drawn only when view.next is set; Top leaves that to the layout.
  const { kind, title, now, fact, action, urgent, to, id } = view.next!
  // The target picks one handler out of the four. Only a note uses the id; a meeting starts with
  // the title shown and its calendar event.
  const open = {
    history: () => go.history(),
    words: () => go.words(),
    note: () => go.notes(id),
    meeting: () => go.meeting({ title, calendarEvent: eventOf(view.nextMeeting, title) }),
  }[to]
  return (
    <button type="button" className="home-next" data-test="home-next" data-kind={kind} onClick={open}>
      {kind === 'meeting' ? (
        <BrandTile brand="googleCalendar" size={32} />
      ) : (
        <AppTile icon={NEXT_ICONS[kind]} />
      )}
      <span className="home-next-text">
        <strong dir="auto">{title}</strong>
        {(now || fact) && (
          <small>
            {now && <em>{now}</em>}
            {now && fact && ' · '}
            {fact}
          </small>
        )}
      </span>
      <span className="home-pill-label" data-look={urgent ? 'primary' : undefined}>
        {action}
      </span>
    </button>
  )
}

/**
 * Prefers the view's next meeting, then makes an event from the bare title; with an empty title
 * there is no event at all.
 */
const eventOf = (meeting: HomeMeeting | null, title: string) => meeting ?? (title ? { title } : null)
