import type { ToolConnection } from '@ravvel/contract/tools'
import { t } from '../../../shared/i18n'

/** The AI tools that can be connected, in the order in which they are shown. */
export const AI_TOOLS = ['claude', 'cursor', 'chatgpt', 'gemini', 'agents'] as const
export type AiTool = (typeof AI_TOOLS)[number]

export const aiToolName = (tool: AiTool): string =>
  tool === 'agents'
    ? t('settings.aiTools.agents.name')
    : { claude: 'Claude', cursor: 'Cursor', chatgpt: 'ChatGPT', gemini: 'Gemini' }[tool]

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

/** The connections of each tool that has one. */
export const connectedTools = (
  all: ToolConnection[],
): Array<{ tool: AiTool; connections: ToolConnection[] }> =>
  AI_TOOLS.map((tool) => ({ tool, connections: all.filter((it) => toolOf(it) === tool) })).filter(
    ({ connections }) => connections.length > 0,
  )
