import { t } from '../../shared/i18n'

/** How an AI assistant is told of our tools server. */
export interface ConnectWay {
  /** Goes to the clipboard: the address, or the command to run. */
  copy: string
  /** A page or a link of the assistant's own. */
  open?: string
  command?: string
  finish: string
}

const SERVER_NAME = 'ravvel'

const byCommand = (command: string, finish: string): ConnectWay => ({ copy: command, command, finish })

const WAYS: Record<string, (url: string) => ConnectWay> = {
  claude: (url) => ({
    copy: url,
    open: 'https://claude.ai/settings/connectors',
    finish: t('settings.aiTools.finish.claude'),
  }),
  chatgpt: (url) => ({
    copy: url,
    open: 'https://chatgpt.com/',
    finish: t('settings.aiTools.finish.chatgpt'),
  }),
  cursor(url) {
    const config = encodeURIComponent(Buffer.from(JSON.stringify({ url })).toString('base64'))
    return {
      copy: url,
      open: `cursor://anysphere.cursor-deeplink/mcp/install?name=${SERVER_NAME}&config=${config}`,
      finish: t('settings.aiTools.finish.cursor'),
    }
  },
  gemini: (url) =>
    byCommand(`gemini mcp add --transport http ${SERVER_NAME} ${url}`, t('settings.aiTools.finish.gemini')),
  agents: (url) =>
    byCommand(
      `claude mcp add --transport http ${SERVER_NAME} ${url} --scope user`,
      t('settings.aiTools.finish.agents'),
    ),
}

export function connectWay(tool: string, url: string): ConnectWay {
  const way = Object.hasOwn(WAYS, tool) ? WAYS[tool] : undefined
  if (!way) throw new Error('this assistant can’t be connected')
  return way(url)
}
