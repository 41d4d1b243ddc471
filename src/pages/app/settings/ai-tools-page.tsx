/*
 * Lists the AI tools with their connection state and lets the person connect or disconnect them.
 * Connecting starts through the bridge but is finished elsewhere, so the page keeps a text per
 * tool about what is left to do and reloads the connections at an interval until the tool turns
 * up. A row therefore has three states: connected, waiting to be finished, or not connected, and a
 * connection wins over a waiting text. If connecting also answers with a command, a dialog shows
 * it for copying.
 */
import './ai-tools-page.css'
import { useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { LoadFailure } from '../../kit/loaded'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { useCopy } from '../history/use-copy'
import { AI_TOOLS, type AiTool, AiToolTile, aiToolName, connectedLine, connectedTools } from './ai-tools'
import { OutcomeLine, useActions } from './use-actions'
import { disconnect, useAiTools } from './use-ai-tools'
import { WaitingButton } from './waiting-button'

/**
 * Three seconds between two looks at the connections while a tool is waiting.
 */
const LOOK_AGAIN_MS = 3000

interface Command {
  tool: AiTool
  text: string
}

/** The AI tools that may read the person's notes and words. */
export function AiToolsPage() {
  const { value, error, again } = useAiTools()
  const actions = useActions()
  /** What is left to do elsewhere, for each tool that the person is connecting. */
  const [toFinish, setToFinish] = useState<Partial<Record<AiTool, string>>>({})
  const [command, setCommand] = useState<Command | null>(null)
  // A tool without connections has no entry here, so get() gives undefined and has() gives false;
  // the rows and the waiting check rely on that.
  const connected = new Map(
    connectedTools(value?.connections ?? []).map(({ tool, connections }) => [tool, connections]),
  )
  // Entries in toFinish stay after a tool has connected, so they have to be compared with the live
  // connections. With cursor and gemini begun and cursor connected, gemini keeps this true; once
  // gemini connects too, it turns false and the polling stops.
  const isWaiting = Object.keys(toFinish).some((tool) => !connected.has(tool as AiTool))
  // The cleanup stops the timer when nothing is waiting any more and when the page closes. A new
  // identity of again restarts the interval.
  useEffect(() => {
    if (!isWaiting) return
    const timer = setInterval(again, LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [isWaiting, again])

  // Copies the record without this tool's key, leaving the previous state object unchanged.
  const forget = (tool: AiTool) => setToFinish(({ [tool]: _, ...others }) => others)

  // A falsy answer ends here with nothing recorded, so the row keeps its connect button. Otherwise
  // the finish text is stored under the tool, which puts the row into the waiting state and starts
  // the polling.
  async function connect(tool: AiTool): Promise<void> {
    const failure = t('settings.aiTools.connectFailed')
    const answer = await actions.run(tool, () => ravvel.tools.connect(tool), failure)
    if (!answer) return
    setToFinish((all) => ({ ...all, [tool]: answer.finish }))
    if (answer.command) setCommand({ tool, text: answer.command })
  }

  // The waiting text left over from connecting has to go first. If it stayed, the row would fall
  // back to waiting once the connection is gone, and the polling would start again. The reload at
  // the end runs after a failure as well.
  async function remove(tool: AiTool): Promise<void> {
    const failure = t('settings.aiTools.disconnectFailed', { name: aiToolName(tool) })
    forget(tool)
    await actions.run(tool, () => disconnect(connected.get(tool) ?? []), failure)
    again()
  }

  // The failure view takes the page only while there is no value at all. With neither value nor
  // error nothing is drawn, and an error that comes beside a value leaves the list standing.
  if (!value) return error && <LoadFailure message={error.message} onRetry={again} test="ai-message" />
  return (
    <>
      <SettingGroup test="ai-list">
        {AI_TOOLS.map((tool) => {
          const connections = connected.get(tool)
          const busy = actions.isBusy(tool)
          const name = aiToolName(tool)
          return (
            <SettingRow
              key={tool}
              icon={<AiToolTile tool={tool} />}
              title={name}
              sub={
                connections
                  ? connectedLine(connections)
                  : (toFinish[tool] ?? t('settings.aiTools.notConnected'))
              }
              test={`ai-${tool}`}
            >
              {connections ? (
                <Button
                  small
                  busy={busy}
                  aria-label={`${t('settings.sources.disconnect')}: ${name}`}
                  test={`ai-disconnect-${tool}`}
                  onClick={() => remove(tool)}
                >
                  {t(busy ? 'settings.aiTools.disconnecting' : 'settings.sources.disconnect')}
                </Button>
              ) : toFinish[tool] ? (
                <WaitingButton onPress={again} />
              ) : (
                <Button
                  small
                  busy={busy}
                  aria-label={`${t('settings.sources.connect')}: ${name}`}
                  test={`ai-connect-${tool}`}
                  onClick={() => connect(tool)}
                >
                  {t('settings.sources.connect')}
                </Button>
              )}
            </SettingRow>
          )
        })}
      </SettingGroup>
      <OutcomeLine of={actions} test="ai-error" />
      {command && <CommandDialog {...command} mcpUrl={value.mcpUrl} onClose={() => setCommand(null)} />}
    </>
  )
}

/** For tools that are connected by a command in a terminal. */
function CommandDialog({ tool, text, mcpUrl, onClose }: Command & { mcpUrl: string; onClose: () => void }) {
  const { copied, copy } = useCopy()
  return (
    <Dialog
      title={t(
        tool === 'gemini' ? 'settings.aiTools.dialog.titleGemini' : 'settings.aiTools.dialog.titleAgents',
      )}
      test="ai-command"
      onClose={onClose}
      footer={<Button onClick={onClose}>{t('common.close')}</Button>}
    >
      <p>{t('settings.aiTools.dialog.runInTerminal')}</p>
      <div className="ai-command">
        <code dir="ltr">{text}</code>
        <Button small icon={copied ? 'check' : 'copy'} test="ai-command-copy" onClick={() => copy(text)}>
          {t(copied ? 'common.copied' : 'common.copy')}
        </Button>
      </div>
      <p className="dialog-help">{t('settings.aiTools.dialog.otherAgents', { url: mcpUrl })}</p>
    </Dialog>
  )
}
