/*
 * Shows the page of one library item in one of three states: still opening, failed with a retry
 * button, or open in `ItemPlayer`. All three share the same frame, and the state follows from
 * `answer` alone. The listed title stands in the crumbs until the opened entry brings its own.
 */
import './open-item.css'
import type { ListenItemRow } from '@ravvel/contract/core-module'
import type { ReactNode } from 'react'
import { t } from '../../../shared/i18n'
import { Button, Spinner } from '../../kit/controls'
import type { App } from '../app'
import { Crumbs, Frame } from '../frame'
import { ItemPlayer } from './item-player'
import type { SleepSetting } from './sleep'
import { clipTitle } from './titles'
import type { Opened } from './use-opened'

const CRUMB_TITLE = 40

interface Props {
  app: App
  /** What the library calls it. */
  title: string
  opened: Opened
  sleep: SleepSetting
  onSleep: (sleep: SleepSetting) => void
  onRename: (item: ListenItemRow, title: string) => void
  /** Somebody elsewhere asked to hear it; `onAutoplay` says that it plays. */
  autoplay: boolean
  onAutoplay: () => void
  onBack: () => void
}

/**
 * What remains in `player`, the sleep and autoplay props, goes to `ItemPlayer` untouched.
 */
export function OpenItem({ app, title: listedTitle, opened, onRename, onBack, ...player }: Props) {
  const { answer, time, jumped, again, jump } = opened
  // A plain function that is called, not a component: a component type created anew on each render
  // would make React remount everything inside it, the player included.
  const frame = (title: string, tools: ReactNode, body: ReactNode) => (
    <Frame
      {...app.frame}
      active="listen"
      canvas
      crumbs={<Crumbs back={t('listen.title')} onBack={onBack} title={clipTitle(title, CRUMB_TITLE)} />}
      actions={tools}
    >
      {body}
    </Frame>
  )
  if (!answer) {
    return frame(
      listedTitle,
      null,
      <div className="listen-state" role="status" data-test="listen-opening">
        <Spinner size={20} />
        <strong>{t('listen.open.preparingTitle')}</strong>
        <p>{t('listen.open.preparingDetail')}</p>
      </div>,
    )
  }
  if (!answer.ok) {
    return frame(
      listedTitle,
      null,
      <div className="listen-state" role="alert" data-test="listen-open-error">
        <strong>{answer.message}</strong>
        <Button test="listen-open-retry" onClick={again}>
          {t('listen.reader.retry')}
        </Button>
      </div>,
    )
  }
  // A different `time` makes React discard the player with its state and mount a new one, even for
  // the same item. `ItemPlayer` receives `frame` so that it can supply both the tools and the
  // body.
  return (
    <ItemPlayer
      key={time}
      {...player}
      opened={answer}
      jumped={jumped}
      onJump={jump}
      onRename={(title) => onRename(answer.entry, title)}
      frame={(tools, body) => frame(answer.entry.title, tools, body)}
    />
  )
}
