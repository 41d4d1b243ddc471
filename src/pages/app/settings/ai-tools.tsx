import type { ToolConnection } from '@ravvel/contract/ai-tools'
import { siClaude, siCursor, siGooglegemini } from 'simple-icons'
import { t } from '../../../shared/i18n'
import { MarkTile } from '../../kit/app-icon'

/** The AI tools that can be connected, in the order in which they are shown. */
export const AI_TOOLS = ['claude', 'cursor', 'chatgpt', 'gemini', 'agents'] as const
export type AiTool = (typeof AI_TOOLS)[number]

/** How each is called and recognised; the agents have no name of their own. */
const BRANDS: Record<AiTool, { name?: string; mark: string | { path: string }; color: string }> = {
  claude: { name: 'Claude', mark: siClaude, color: '#c2613f' },
  cursor: { name: 'Cursor', mark: siCursor, color: '#2f2f2f' },
  chatgpt: { name: 'ChatGPT', mark: 'G', color: '#0f8a6c' },
  gemini: { name: 'Gemini', mark: siGooglegemini, color: '#3d6fe0' },
  agents: { mark: '>_', color: '#55606e' },
}

export const aiToolName = (tool: AiTool): string => BRANDS[tool].name ?? t('settings.aiTools.agents.name')

export const AiToolTile = ({ tool }: { tool: AiTool }) => (
  <MarkTile {...BRANDS[tool]} name={aiToolName(tool)} size={28} />
)

/** The first pattern that a client's name matches tells the tool; every other client is an agent. */
const CLIENTS: Array<[RegExp, AiTool]> = [
  [/claude[ -]?code/i, 'agents'],
  [/claude/i, 'claude'],
  [/chatgpt|openai/i, 'chatgpt'],
  [/cursor/i, 'cursor'],
  [/gemini/i, 'gemini'],
]

const toolOf = ({ client }: ToolConnection): AiTool =>
  CLIENTS.find(([pattern]) => pattern.test(client.name))?.[1] ?? 'agents'

type Connections = [first: ToolConnection, ...others: ToolConnection[]]

/** The connections of each tool that has one. */
export const connectedTools = (all: ToolConnection[]): Array<{ tool: AiTool; connections: Connections }> =>
  AI_TOOLS.flatMap((tool) => {
    const [first, ...others] = all.filter((it) => toolOf(it) === tool)
    return first ? [{ tool, connections: [first, ...others] as Connections }] : []
  })

/** As whom a tool is connected, and what it may do; of several clients the first is told about. */
export function connectedLine([{ client, connectedAs: email, summary }, ...others]: Connections): string {
  return others.length
    ? t('settings.aiTools.connectedMore', { client: client.name, count: others.length, email, summary })
    : t('settings.aiTools.connectedAs', { email, summary })
}
