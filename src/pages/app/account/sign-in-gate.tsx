/*
 * Fills the window with the sign-in flow below a bar of window controls. The account only decides
 * which line stands under the title, and `onSignedIn` is handed through to the flow.
 */
import './sign-in-gate.css'
import { t } from '../../../shared/i18n'
import type { AccountView } from '../../../shared/records/account'
import { BrandMark } from '../../kit/brand'
import { ravvel } from '../../kit/bridge'
import { WindowControls } from '../../kit/window-controls'
import { SignInFlow } from './sign-in-flow'

export interface SignInGateProps {
  /**
   * `deleted` goes before `notice` in choosing the line; `data-ended` looks at `notice` alone.
   */
  account: Pick<AccountView, 'notice' | 'deleted'>
  onSignedIn: () => void
  platform?: string
  maximizable?: boolean
}

/** Shows in place of every screen while nobody is signed in. */
export function SignInGate(props: SignInGateProps) {
  // Without a `platform` the bridge's own is taken; either way the styles and the window controls
  // get the same one.
  const { account, onSignedIn, platform = ravvel.platform, maximizable } = props
  return (
    <div
      className="gate"
      data-test="gate"
      data-platform={platform}
      data-full
      data-ended={account.notice ? true : undefined}
    >
      <header className="top-bar">
        <WindowControls platform={platform} maximizable={maximizable} />
      </header>
      <main>
        <BrandMark size={44} tone="var(--brand-soft)" />
        <SignInFlow
          title={t('setup.gate.title')}
          line={t(
            account.deleted ? 'setup.gate.deleted' : account.notice ? 'setup.gate.ended' : 'setup.gate.line',
          )}
          onSignedIn={onSignedIn}
        />
      </main>
    </div>
  )
}
