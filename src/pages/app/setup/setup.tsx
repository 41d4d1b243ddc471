import './setup.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { BrandMark } from '../../kit/brand'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { WindowControls } from '../../kit/window-controls'
import { SignInGate } from '../account/sign-in-gate'
import { useAccount } from '../use-account'

/** The setup window: first the sign-in, then on to the application. */
export function Setup() {
  const account = useAccount()
  const [busy, setBusy] = useState(false)
  if (!account) return null
  if (account.status !== 'signedIn')
    return <SignInGate account={account} onSignedIn={() => {}} maximizable={false} />

  async function finish() {
    setBusy(true)
    await ravvel.setup.finish().catch(() => setBusy(false))
  }
  return (
    <div className="setup">
      <header className="top-bar">
        <WindowControls maximizable={false} />
      </header>
      <main>
        <BrandMark size={44} tone="var(--brand-soft)" />
        <h1>{t('setup.start.title')}</h1>
        <Button autoFocus look="primary" busy={busy} test="setup-continue" onClick={finish}>
          {t('setup.continue')}
        </Button>
      </main>
    </div>
  )
}
