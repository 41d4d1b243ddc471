/*
 * Draws an imitation of the system's microphone question, in the words for the current platform,
 * with a pointer on the yes button until isPressed turns true.
 */
import './alerts.css'
import { t } from '../../../../shared/i18n'
import { BrandMark } from '../../../kit/brand'
import { ravvel } from '../../../kit/bridge'
import { MockPointer } from '../../../kit/mock-window'

/**
 * Functions, so that t runs at each render and not once at import. The order title, body, no, yes
 * is fixed, since MicPermissionAlert takes the texts apart by place; Linux shares its title with
 * Windows and its body with the Mac.
 */
const TEXTS = {
  darwin: () => [
    t('setup.visuals.micAlert.mac.title'),
    t('setup.visuals.micAlert.mac.body'),
    t('setup.visuals.micAlert.mac.dontAllow'),
    t('setup.visuals.micAlert.mac.allow'),
  ],
  win32: () => [
    t('setup.visuals.micAlert.win.title'),
    t('setup.visuals.micAlert.win.body'),
    t('setup.visuals.micAlert.win.no'),
    t('setup.visuals.micAlert.win.yes'),
  ],
  linux: () => [
    t('setup.visuals.micAlert.win.title'),
    t('setup.visuals.micAlert.mac.body'),
    t('setup.visuals.micAlert.linux.cancel'),
    t('setup.visuals.micAlert.linux.allow'),
  ],
}

/** How this system asks for the microphone. */
export function MicPermissionAlert({ isPressed }: { isPressed: boolean }) {
  const [title, body, no, yes] = TEXTS[ravvel.platform as keyof typeof TEXTS]()
  return (
    <div className="mock-alert">
      <BrandMark size={44} tone="var(--brand-soft)" />
      <strong>{title}</strong>
      <p>{body}</p>
      <footer>
        <span>{no}</span>
        <span data-pressed={isPressed || undefined} data-yes>
          {yes}
          {!isPressed && <MockPointer />}
        </span>
      </footer>
    </div>
  )
}
