/*
 * Keeps the AI tools that a person has connected, and lets that person list and remove them. The
 * rows come from the POST route in mcp.ts, which inserts by position, so the column order of the
 * table is part of what the two share. Both the list route and the data export read through
 * toolsOf, which passes each row to connectionRecord for the shape of the contract.
 */
import { type ToolConnection, ToolConnectionList, ToolScope } from '@ravvel/contract/ai-tools'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'

interface ToolRow {
  id: string
  client: string
  scopes: string
  workspace_id: string
  email: string
  created_at: number
}

/** The AI tools that people let read what is theirs; `mcp.ts` connects them. */
export const aiTools: Area = (service) => {
  const { db, migrate, route } = service
  migrate('ai tools', [
    `CREATE TABLE ai_tool (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      client TEXT NOT NULL,
      -- As a JSON list.
      scopes TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );`,
  ])

  route('GET /v1/tools/connections', { answer: ToolConnectionList }, ({ caller }) => ({
    connections: toolsOf(service, caller.person.id),
  }))

  route('DELETE /v1/tools/connections/:id', {}, ({ params: { id }, caller }) => {
    // Matching the person too makes somebody else's connection answer like one that doesn't exist.
    const removed = db.run('DELETE FROM ai_tool WHERE id = ? AND person_id = ?', id, caller.person.id)
    if (!removed) refuse('not_found', 'No such connection')
  })
}

export const toolsOf = ({ db }: Service, personId: string): ToolConnection[] =>
  db
    .all<ToolRow>(
      `SELECT ai_tool.*, email FROM ai_tool JOIN person ON person.id = person_id
       WHERE person_id = ? ORDER BY ai_tool.created_at`,
      personId,
    )
    .map(connectionRecord)

function connectionRecord({ id, client, scopes, workspace_id, email, created_at }: ToolRow) {
  // The parse throws on a scope that the contract doesn't know, and the whole list fails with it.
  const granted = ToolScope.array().parse(JSON.parse(scopes))
  return {
    id,
    client: { name: client, uri: null, logoUri: null },
    scopes: granted,
    summary: summaryOf(granted),
    workspaceId: workspace_id,
    connectedAs: email,
    createdAt: created_at,
    lastUsedAt: null,
  }
}

/** What a tool can be allowed to read here, in the words of the person. */
export const READABLE = {
  'notes:read': 'notes',
  'vocabulary:read': 'words',
  'dictations:read': 'dictations',
} satisfies Partial<Record<ToolScope, string>>

function summaryOf(scopes: ToolScope[]): string {
  // The order is that of READABLE: dictations:read before notes:read still gives "can read notes
  // and dictations".
  const readable = Object.entries(READABLE).flatMap(([scope, what]) =>
    scopes.includes(scope as ToolScope) ? [what] : [],
  )
  return `can read ${new Intl.ListFormat('en').format(readable)}`
}
