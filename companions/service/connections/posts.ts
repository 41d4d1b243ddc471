/*
 * Posts notes to work apps and keeps a copy of each post that can be opened as a page. A person
 * can send a note by hand, or give a folder a destination that autosend then uses for its finished
 * notes. Both ways end in send, which needs a connection in the caller's workspace and remembers
 * the place last posted to. The table folder_send holds one destination for a person and folder,
 * and the by_folder mark on a post keeps a folder from sending a note twice.
 */
import { randomUUID } from 'node:crypto'
import {
  AutosendResult,
  type ConnectionProvider,
  FolderSend,
  SendNoteRequest,
  SendNoteResult,
  SetFolderSend,
} from '@ravvel/contract/notes'
import { meetingOf, shareUrl } from '../notes/meetings'
import { noteFor } from '../notes/readings'
import { asText } from '../notes/text'
import { escaped, plainPage } from '../plain-page'
import { refuse } from '../refusal'
import type { SignedIn } from '../router'
import type { Area } from '../service'
import { held, mayRead } from '../sync/rows'
import { connected, WORK_APPS } from './work-apps'

interface Destination {
  provider: ConnectionProvider
  targetId: string
}

/** Notes that are posted to a connected tool, by hand or because of their folder. */
export const posts: Area = (service) => {
  const { db, migrate, now, post, route, address } = service
  // The second step creates a trigger on connection and reads sync_row, so both tables have to
  // exist before it runs. The trigger compares the folder's space with the workspace of the
  // removed connection: disconnecting HubSpot in one workspace leaves the folders of another with
  // their HubSpot destinations.
  migrate('posts', [
    `CREATE TABLE post (
      id TEXT PRIMARY KEY,
      note_id TEXT NOT NULL REFERENCES meeting ON DELETE CASCADE,
      provider TEXT NOT NULL,
      place TEXT NOT NULL,
      text TEXT NOT NULL,
      -- A folder posts each note once.
      by_folder INTEGER NOT NULL,
      at INTEGER NOT NULL
    );
    CREATE INDEX post_of ON post (note_id);
    CREATE TABLE folder_send (
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      folder_id TEXT NOT NULL,
      provider TEXT NOT NULL,
      target_id TEXT NOT NULL,
      target_name TEXT NOT NULL,
      PRIMARY KEY (person_id, folder_id)
    );`,
    `-- A folder posts nothing to a tool that its workspace has no connection to.
    CREATE TRIGGER folder_send_without_connection AFTER DELETE ON connection
    BEGIN
      DELETE FROM folder_send WHERE person_id = OLD.person_id AND provider = OLD.provider
      AND folder_id IN (SELECT id FROM sync_row WHERE entity = 'folder' AND space = OLD.workspace_id);
    END;
    DELETE FROM folder_send WHERE NOT EXISTS (
      SELECT 1 FROM connection JOIN sync_row ON space = workspace_id
      WHERE person_id = folder_send.person_id AND provider = folder_send.provider
      AND entity = 'folder' AND id = folder_id
    );`,
  ])

  // The checks go from the note to the connection to the place, and each refuses by throwing, so
  // nothing is written or posted unless all three pass. The order decides the answer: a person who
  // can't see the note gets not_found even without a connection.
  function send(caller: SignedIn, noteId: string, { provider, targetId }: Destination, byFolder: boolean) {
    const meeting = meetingOf(service, noteId, caller.person.id)
    connected(service, caller, provider)
    const { name, targets, place } = WORK_APPS[provider]
    const target =
      targets.find(({ id }) => id === targetId) ?? refuse('not_found', `${name} has no such place`)
    // That of a public note asks nobody to sign in.
    const link = meeting.visibility === 'public' ? shareUrl(service, meeting) : `${address()}/n/${noteId}`
    const text = `${asText(noteFor(service, meeting, null))}\n\n${link}`
    const id = randomUUID()
    // One write for both, so that a stored post and the last target of the connection can't come
    // apart.
    db.write(() => {
      db.run(
        'INSERT INTO post VALUES (?, ?, ?, ?, ?, ?, ?)',
        id,
        noteId,
        provider,
        place(target.name),
        text,
        byFolder,
        now(),
      )
      db.run(
        `UPDATE connection SET target_id = ?, target_name = ?
         WHERE person_id = ? AND workspace_id = ? AND provider = ?`,
        target.id,
        target.name,
        caller.person.id,
        caller.workspaceId,
        provider,
      )
    })
    // Comes after the write, so a failure to store the post means that it isn't sent either.
    post(`${name} ${place(target.name)}`, text)
    return { url: `${address()}/posts/${id}`, targetName: target.name }
  }

  route(
    'POST /v1/notes/:id/send',
    { body: SendNoteRequest, answer: SendNoteResult },
    ({ params, body, caller }) => send(caller, params.id, body, false),
  )

  /** The post as the tool would show it. */
  route('GET /posts/:id', { auth: 'anyone' }, ({ params }) => {
    // The text is put into markup here and needs escaping; pre-wrap keeps its line breaks,
    // including the empty line before the link.
    const found = db.get<{ provider: ConnectionProvider; place: string; text: string }>(
      'SELECT provider, place, text FROM post WHERE id = ?',
      params.id,
    )
    if (!found) return plainPage('There is no such post', '')
    return plainPage(
      `${WORK_APPS[found.provider].name}, ${found.place}`,
      `<p style="white-space: pre-wrap; overflow-wrap: anywhere">${escaped(found.text)}</p>`,
    )
  })

  // Null stands for a folder without a destination: the GET route answers it as it is, and
  // autosend takes it as nothing to do.
  const destinationOf = (personId: string, folderId: string): FolderSend['send'] =>
    db.get<NonNullable<FolderSend['send']>>(
      `SELECT provider, target_id AS targetId, target_name AS targetName FROM folder_send
       WHERE person_id = ? AND folder_id = ?`,
      personId,
      folderId,
    ) ?? null

  route('GET /v1/folders/:folderId/send', { answer: FolderSend }, ({ params, caller }) => ({
    send: destinationOf(caller.person.id, params.folderId),
  }))

  route(
    'PUT /v1/folders/:folderId/send',
    { body: SetFolderSend },
    ({ params: { folderId }, body, caller }) => {
      const folder = held(service, 'folder', folderId)
      // An unknown folder, a deleted one and one that the caller may not read get the same answer.
      if (!folder || folder.deleted_at || !mayRead(service, caller.person.id, folder))
        refuse('not_found', 'There is no such folder')
      connected(service, caller, body.provider)
      // The key is person and folder, so a new choice replaces the earlier one, and people who
      // share a folder each have their own.
      db.run(
        'INSERT OR REPLACE INTO folder_send VALUES (?, ?, ?, ?, ?)',
        caller.person.id,
        folderId,
        body.provider,
        body.targetId,
        body.targetName,
      )
    },
  )

  route('DELETE /v1/folders/:folderId/send', {}, ({ params, caller }) => {
    db.run('DELETE FROM folder_send WHERE person_id = ? AND folder_id = ?', caller.person.id, params.folderId)
  })

  route('POST /v1/notes/:id/autosend', { answer: AutosendResult }, ({ params: { id }, caller }) => {
    const { status } = meetingOf(service, id, caller.person.id)
    const row = held(service, 'note', id)
    const folderId: string | null = row ? JSON.parse(row.row).folder_id : null
    // A note outside a folder, or one whose status isn't "done" yet, counts as having no
    // destination. It can be tried again later.
    const to = folderId && status === 'done' ? destinationOf(caller.person.id, folderId) : null
    if (!to) return { status: 'none' as const }
    // Posts by hand have by_folder 0 and don't count. The person isn't part of the question, so a
    // note that one member's folder has sent is "already" for the others too.
    if (db.get('SELECT 1 FROM post WHERE note_id = ? AND by_folder = 1', id))
      return { status: 'already' as const }
    // Nothing is awaited between the question above and the insert in send, so two requests to
    // this process can't both get past it.
    return { status: 'sent' as const, provider: to.provider, ...send(caller, id, to, true) }
  })
}
