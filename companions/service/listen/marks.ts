/*
 * Keeps each person's marks in one table and lists, adds and deletes them over routes. Marks name
 * their item by id only, without a foreign key, so they may exist before its row does and don't go
 * away with it: forgetMarks has to be called for that. Those of a deleted person go by cascade.
 */
import { randomUUID } from 'node:crypto'
import { AddListenMark, ListenMark, ListenMarks } from '@ravvel/contract/listen-books'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'

/** Bookmarks and highlights. */
export const marks: Area = (service) => {
  const { db, migrate, now, route } = service
  migrate('listen marks', [
    `CREATE TABLE listen_mark (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      item_id TEXT NOT NULL,
      kind TEXT NOT NULL,
      start INTEGER NOT NULL,
      "end" INTEGER NOT NULL,
      text TEXT NOT NULL,
      note TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );
    CREATE INDEX listen_mark_item ON listen_mark (person_id, item_id, start);`,
  ])

  // Without an item in the query nothing matches, and the list is empty.
  route('GET /v1/listen/marks', { answer: ListenMarks }, ({ query, caller: { person } }) => ({
    marks: marksOf(service, person.id).filter(({ itemId }) => itemId === query.get('item')),
  }))

  route(
    'POST /v1/listen/marks',
    { body: AddListenMark, answer: ListenMark },
    ({ body, caller: { person } }) => {
      const { id = randomUUID(), itemId, kind, start, end, text = '', note = '' } = body
      const owner = db.get<{ id: string }>('SELECT person_id AS id FROM listen_mark WHERE id = ?', id)
      // A device may choose the id, and sending it again replaces the person's own mark. Without
      // this check the REPLACE below would overwrite somebody else's.
      if (owner && owner.id !== person.id) refuse('conflict', 'This id is taken')
      const mark = { id, itemId, kind, start, end, text, note, createdAt: now() }
      const values = [id, person.id, itemId, kind, start, end, text, note, mark.createdAt]
      // Names no columns, so the values must stay in the order of the table.
      db.run(`INSERT OR REPLACE INTO listen_mark VALUES (${values.map(() => '?')})`, ...values)
      return mark
    },
  )

  route('DELETE /v1/listen/marks/:id', {}, ({ params, caller: { person } }) => {
    // An unknown id, or one of another person, deletes nothing and is no error.
    db.run('DELETE FROM listen_mark WHERE id = ? AND person_id = ?', params.id, person.id)
  })
}

export const marksOf = ({ db }: Service, personId: string): ListenMark[] =>
  db.all<ListenMark>(
    `SELECT id, item_id AS itemId, kind, start, "end", text, note, created_at AS createdAt
     FROM listen_mark WHERE person_id = ? ORDER BY item_id, start`,
    personId,
  )

export function forgetMarks({ db }: Service, personId: string, itemId: string | null): void {
  // A null item equals nothing in SQL, so no mark is deleted then.
  db.run('DELETE FROM listen_mark WHERE person_id = ? AND item_id = ?', personId, itemId)
}
