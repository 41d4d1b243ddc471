import './window-controls.css'
import { createPortal } from 'react-dom'
import { t } from '../../shared/i18n'
import { ravvel } from './bridge'
import { Icon, type IconName } from './icons'
import { useLive } from './live'

interface Props {
  platform?: string
  maximizable?: boolean
}

/**
 * Windows and Linux: the page draws the buttons that the system's own title bar would have. They lie over everything
 * else: under a dialog's scrim, pressing one would discard what was typed there.
 */
export function WindowControls({ platform = ravvel.platform, maximizable = true }: Props) {
  const { value: maximized, take } = useLive(ravvel.window.isMaximized, {
    pushes: ravvel.window.onMaximizedChanged,
  })

  if (platform === 'darwin') return null
  const buttons = (
    <div className="window-controls">
      <Control icon="minimize" label={t('shell.window.minimize')} onClick={ravvel.window.minimize} />
      {maximizable && (
        <Control
          icon={maximized ? 'restore' : 'maximize'}
          label={t(maximized ? 'shell.window.restore' : 'shell.window.maximize')}
          onClick={async () => take(await ravvel.window.maximizeToggle())}
        />
      )}
      <Control icon="close" label={t('common.close')} onClick={ravvel.window.close} />
    </div>
  )
  return (
    <>
      <div className="window-controls-room" data-maximizable={maximizable || undefined} />
      {createPortal(buttons, document.body)}
    </>
  )
}

function Control({ icon, label, onClick }: { icon: IconName; label: string; onClick: () => void }) {
  return (
    // Like the system's own, they are no stop for the Tab key, and a click leaves the focus where it was.
    <button
      type="button"
      tabIndex={-1}
      data-control={icon}
      title={label}
      aria-label={label}
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => onClick()}
    >
      <Icon name={icon} />
    </button>
  )
}
