/*
 * Shows either the list of Settings or one of its pages, as the place says. Opening a page and
 * going back are both a `move` to a new `sub`, with null for the list. The last open page is
 * remembered here, above the keyed frame, so it outlives the frame's remount and tells the list
 * where the person came from.
 */
import './settings.css'
import { useEffect, useRef } from 'react'
import { t } from '../../../shared/i18n'
import type { SettingsPageName } from '../../../shared/settings-pages'
import { useCaughtFocus } from '../../kit/focus'
import type { ScreenProps } from '../app'
import { Crumbs, Frame } from '../frame'
import { SETTINGS_PAGES, type SettingsPageProps } from './pages'
import { type SettingsPlace, settingsPageOf } from './place'
import { SettingsHome } from './settings-home'

export function SettingsScreen({ app, place, move }: ScreenProps<SettingsPlace>) {
  const page = settingsPageOf(place)
  const open = (sub: SettingsPageName) => move({ sub })
  const last = useRef(page)
  // Null is skipped: on the way back to the list the ref still holds the page just left.
  useEffect(() => {
    if (page) last.current = page
  }, [page])
  const title = page && t(`settings.title.${page}`)
  return (
    // Each page begins at its top.
    <Frame
      key={page}
      {...app.frame}
      active="settings"
      heading={page ? undefined : t('shell.nav.settings')}
      crumbs={
        title && <Crumbs back={t('shell.nav.settings')} onBack={() => move({ sub: null })} title={title} />
      }
    >
      {page ? (
        <SettingsPage app={app} open={open} page={page} />
      ) : (
        <SettingsHome app={app} open={open} cameFrom={last.current} />
      )}
    </Frame>
  )
}

function SettingsPage({ page, ...props }: SettingsPageProps & { page: SettingsPageName }) {
  // The heading takes the focus when a page opens; `tabIndex={-1}` lets a script focus it without
  // making it a Tab stop.
  const title = useCaughtFocus<HTMLHeadingElement>()
  const Content = SETTINGS_PAGES[page]
  return (
    <div className="page-column" data-test={`page-${page}`}>
      <h1 ref={title} className="page-heading" tabIndex={-1}>
        {t(`settings.title.${page}`)}
      </h1>
      <div className="settings-column">
        <Content {...props} />
      </div>
    </div>
  )
}
