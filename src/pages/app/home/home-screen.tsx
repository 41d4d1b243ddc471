import { t, tParts } from '../../../shared/i18n'
import { BarPill } from '../../bar/pill'
import { Button, KeyCap } from '../../kit/controls'
import type { IconName } from '../../kit/icons'
import { PermissionBanner, usePermissionNotice } from '../../kit/permission'
import type { App } from '../app'
import { Frame } from '../frame'
import { historyExampleItems } from '../history/rows'
import { type Example, Examples } from '../placeholder'

export function HomeScreen({ app: { frame, hotkey, go } }: { app: App }) {
  const notice = usePermissionNotice()
  return (
    <Frame {...frame} active="home">
      <div className="page-column">
        {notice && <PermissionBanner key={notice.permission} notice={notice} />}
        <HomePlaceholder hotkey={hotkey} onHistory={() => go('history')} />
      </div>
    </Frame>
  )
}

const HOME_ICONS: IconName[] = ['mail', 'speech', 'terminal']
const SPOKEN = [0.3, 0.5, 0.9, 0.7, 0.4, 0.8, 0.6, 0.95, 0.7]

/** Home until it has its figures: how to dictate, and what comes of it. */
function HomePlaceholder({ hotkey, onHistory }: { hotkey: string; onHistory: () => void }) {
  const dictated = historyExampleItems().map(
    ({ formatted, appName }, place): Example => [HOME_ICONS[place]!, formatted, appName!],
  )
  return (
    <div className="placeholder" data-test="placeholder">
      <section className="home-lead">
        <div className="home-pill" inert>
          <BarPill state="listen" secs={7} levels={SPOKEN} quiet={false} hotkey={hotkey} />
        </div>
        <h1>{tParts('home.next.first.title', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}</h1>
        <p>{t('setup.test.body.nothing')}</p>
        <Button small icon="history" onClick={onHistory}>
          {t('shell.placeholder.openHistory')}
        </Button>
      </section>
      <Examples examples={dictated} />
    </div>
  )
}
