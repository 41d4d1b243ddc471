import * as z from 'zod'
import { id, record } from './values'

/** What an AI tool can be allowed to do, in the order of the consent page. */
export const ToolScope = z.enum([
  'profile:read',
  'notes:read',
  'transcripts:read',
  'vocabulary:read',
  'dictations:read',
  'vocabulary:write',
  'notes:write',
  'tasks:write',
  'listen:write',
])
export type ToolScope = z.infer<typeof ToolScope>

export const ToolConnection = record(() => ({
  id,
  client: z.object({ name: z.string(), uri: z.string().nullable(), logoUri: z.string().nullable() }),
  scopes: z.array(ToolScope),
  /** The scopes in one phrase for the person: "can read notes and words". */
  summary: z.string(),
  workspaceId: id,
  /** The address that the person signed in with. */
  connectedAs: z.string(),
  createdAt: z.int(),
  lastUsedAt: z.int().nullable(),
}))
export type ToolConnection = z.infer<typeof ToolConnection>

export const ToolConnectionList = record(() => ({ connections: z.array(ToolConnection) }))
export type ToolConnectionList = z.infer<typeof ToolConnectionList>
