/*
 * Derives one on/off switch from the list of AI tool connections: it is on while at least one
 * connection has the 'dictations:read' scope. The switch stores nothing itself. Moving it opens a
 * dialog, which either leads to the tools page, where access is granted, or disconnects the
 * connections that can read. The list is then loaded again, and the switch follows from it.
 */
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import { Button, Toggle } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { SettingRow } from '../../kit/setting-rows'
import { aiToolName, connectedTools } from './ai-tools'
import { namesTogether } from './page-values'
import { OutcomeLine, useActions } from './use-actions'
import { disconnect, useAiTools } from './use-ai-tools'

/** Which AI tools may read dictations. Each is asked for when it is connected, and they lose it by being disconnected. */
export function AiHistoryRow({ openTools }: { openTools: () => void }) {
  const { value, error, again } = useAiTools()
  const actions = useActions()
  const [asks, setAsks] = useState<'enable' | 'disable' | null>(null)
  // Before the first answer this is empty, so the switch shows off; it stays disabled until there
  // is a value or an error.
  const readers = (value?.connections ?? []).filter(({ scopes }) => scopes.includes('dictations:read'))
  // Grouping by tool first names a tool once, even when two of its clients have access.
  const names = namesTogether(connectedTools(readers).map(({ tool }) => aiToolName(tool)))
  const title = t('settings.data.aiHistory.rowTitle')
  const isBusy = actions.isBusy('disconnect')
  const close = () => setAsks(null)

  // The dialog closes only on a truthy result, so after a failure it stays open with the outcome
  // line inside it. again() runs either way, because the switch may only show what the reloaded
  // list says.
  async function turnOff(): Promise<void> {
    const failure = t('settings.data.aiHistory.disconnectFailed')
    if (await actions.run('disconnect', () => disconnect(readers), failure)) close()
    again()
  }
  return (
    <SettingRow
      title={title}
      sub={
        readers.length
          ? t('settings.data.aiHistory.allowedFor', { names })
          : t('settings.data.aiHistory.grantedPerTool')
      }
    >
      <Toggle
        label={title}
        on={readers.length > 0}
        disabled={!value && !error}
        onChange={(on) => setAsks(on ? 'enable' : 'disable')}
        test="ai-history"
      />
      {asks === 'enable' && (
        <Dialog
          title={t('settings.data.aiHistory.enableTitle')}
          test="ai-history-enable-dialog"
          onClose={close}
          cancel={t('common.close')}
          footer={
            <Button look="primary" test="ai-history-open-tools" onClick={openTools}>
              {t('settings.data.aiHistory.openTools')}
            </Button>
          }
        >
          <p>{t('settings.data.aiHistory.enableBody')}</p>
        </Dialog>
      )}
      {asks === 'disable' && (
        <Dialog
          title={t('settings.data.aiHistory.disableTitle')}
          test="ai-history-disable-dialog"
          onClose={close}
          cancel={t('common.cancel')}
          footer={
            <Button look="danger" busy={isBusy} test="ai-history-confirm-off" onClick={turnOff}>
              {t(isBusy ? 'settings.aiTools.disconnecting' : 'settings.data.aiHistory.confirmOff')}
            </Button>
          }
        >
          <p>{t('settings.data.aiHistory.disableBodyNamed', { names })}</p>
          <OutcomeLine of={actions} test="ai-history-problem" />
        </Dialog>
      )}
    </SettingRow>
  )
}
