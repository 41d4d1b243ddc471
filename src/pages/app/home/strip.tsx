/*
 * Renders the dismissible strips on Home: the hotkey notice, the audio to resume and the team
 * nudge. The three exported components only choose texts, icon and test names, and pass them to
 * Strip, which owns the layout. Acting and dismissing are reported through callbacks; the strips
 * don't hide themselves, so the caller has to stop rendering them.
 */
import './strip.css'
import { type ReactNode, useId } from 'react'
import { t } from '../../../shared/i18n'
import type { TeamNudge as Nudge } from '../../../shared/records/account'
import type { HomeResume } from '../../../shared/records/home'
import { IconButton } from '../../kit/controls'
import { Icon, type IconName } from '../../kit/icons'

/**
 * `label` and `role` also decide how the section gets its accessible name, so set them with that
 * in mind. `above` and `below` are left out of the page when empty.
 */
interface StripProps {
  test: string
  icon: IconName
  pillar?: 'listen'
  title: string
  /** A line over the title, or under it. */
  above?: ReactNode
  below?: ReactNode
  action: string
  actionTest: string
  disabled?: boolean
  onAct: () => void
  dismissTest: string
  onDismiss: () => void
  label?: string
  role?: 'status'
  moment?: string
}

/** One thing that Home offers, which the person may take or put away. */
function Strip(props: StripProps) {
  const { test, icon, pillar, title, above, below, action, disabled, onAct, onDismiss, label, role } = props
  // Unique for each instance, so several strips can stand on the page without their title ids
  // clashing.
  const titleId = useId()
  // The title names the section only when neither `label` nor `role` is given, as with the team
  // nudge. The close button stands beside the action button and not in it, because buttons can't
  // be nested, and so it still works while the action is disabled.
  return (
    <section
      className="home-strip"
      data-test={test}
      data-moment={props.moment}
      role={role}
      aria-label={label}
      aria-labelledby={label || role ? undefined : titleId}
    >
      <button
        type="button"
        className="home-strip-action"
        data-test={props.actionTest}
        disabled={disabled}
        onClick={onAct}
      >
        <span className="home-strip-icon home-tint" data-pillar={pillar}>
          <Icon name={icon} />
        </span>
        <span className="home-strip-text">
          {above && <small>{above}</small>}
          <strong id={titleId} dir="auto">
            {title}
          </strong>
          {below && <small>{below}</small>}
        </span>
        <span className="home-pill-label">{action}</span>
      </button>
      <IconButton icon="close" label={t('home.dismiss')} test={props.dismissTest} onClick={onDismiss} />
    </section>
  )
}

/**
 * The status role makes it a polite live region, so a screen reader can announce the notice
 * without moving the focus.
 */
export function HotkeyNotice(props: { keyLabel: string; onChange: () => void; onDismiss: () => void }) {
  return (
    <Strip
      test="home-hotkey-notice"
      role="status"
      icon="info"
      title={t('home.hotkeyNotice.title', { key: props.keyLabel })}
      action={t('home.hotkeyNotice.change')}
      actionTest="home-hotkey-notice-change"
      onAct={props.onChange}
      dismissTest="home-hotkey-notice-dismiss"
      onDismiss={props.onDismiss}
    />
  )
}

/**
 * The title is that of the item being resumed, so a fixed, translated label names the section
 * instead. The same label stands over the title, followed by what is left.
 */
export function ResumeCard(props: { resume: HomeResume; onResume: () => void; onDismiss: () => void }) {
  const { title, left } = props.resume
  return (
    <Strip
      test="home-resume"
      label={t('home.resume.title')}
      icon="headphones"
      pillar="listen"
      title={title}
      above={
        <>
          {t('home.resume.title')} · <em>{left}</em>
        </>
      }
      action={t('home.resume.cta')}
      actionTest="home-resume-action"
      onAct={props.onResume}
      dismissTest="home-resume-dismiss"
      onDismiss={props.onDismiss}
    />
  )
}

export function TeamNudge({
  nudge,
  onAct,
  onDismiss,
}: {
  nudge: Nudge
  onAct: () => void
  onDismiss: () => void
}) {
  const { moment, workspace, domain, colleagues } = nudge
  // The name of an existing workspace comes first; the nudge's own team name stands in when there
  // is none.
  const name = workspace?.name ?? nudge.teamName
  // Each moment has a function, and only the one picked by `moment` is called, so the texts of the
  // other two aren't built.
  const texts = {
    // A request already made is tested before the join rule, so a person who has asked sees that
    // and not another offer. Without a workspace the member count falls back to 1.
    join: () => ({
      title: t('home.team.join.title', { name }),
      meta: t('home.team.join.meta', { count: workspace?.memberCount ?? 1 }),
      action: workspace?.requested
        ? t('home.team.join.asked')
        : workspace?.joinRule === 'auto'
          ? t('home.team.join.cta')
          : t('home.team.join.ask'),
    }),
    start: () => ({
      title: t('home.team.start.title', { count: colleagues, domain }),
      meta: t('home.team.start.meta'),
      action: t('home.team.start.cta'),
    }),
    // The count joins those waiting with the colleagues: 2 waiting and 3 colleagues give 5.
    // Without a workspace only the colleagues count.
    grow: () => ({
      title: t('home.team.grow.title', { count: (workspace?.waiting ?? 0) + colleagues, name }),
      meta: t('home.team.grow.meta'),
      action: t('home.team.grow.cta'),
    }),
  }[moment]()
  // The action is blocked in one case, joining when the request has been made. Comparing with true
  // keeps the result a boolean when there is no workspace.
  return (
    <Strip
      test="home-team-nudge"
      moment={moment}
      icon="people"
      title={texts.title}
      below={texts.meta}
      action={texts.action}
      actionTest="home-team-nudge-action"
      disabled={moment === 'join' && workspace?.requested === true}
      onAct={onAct}
      dismissTest="home-team-nudge-dismiss"
      onDismiss={onDismiss}
    />
  )
}
