import './sign-in-gate.css'
import { t } from '../../../shared/i18n'
import type { AccountView } from '../../../shared/records/account'
import { BrandMark } from '../../kit/brand'
import { WindowControls } from '../../kit/window-controls'

export interface SignInGateProps {
  account: AccountView
  onSignedIn: () => void
  platform?: string
  maximizable?: boolean
}

/** Shows in place of every screen while nobody is signed in. */
export function SignInGate({ account, platform, maximizable }: SignInGateProps) {
  return (
    <div className="gate" data-test="gate" data-full data-ended={account.notice ? true : undefined}>
      <header className="top-bar">
        <WindowControls platform={platform} maximizable={maximizable} />
      </header>
      <main>
        <BrandMark size={44} />
        <h1>{t('setup.gate.title')}</h1>
        <p>{t(account.notice ? 'setup.gate.ended' : 'setup.gate.line')}</p>
      </main>
    </div>
  )
}
