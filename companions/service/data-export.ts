/*
 * Gathers a person's data from the other parts of the service into one answer. Each part is asked
 * through its own function by the person's id, so it decides itself what it gives away. The answer
 * is checked as a record with string keys, not section by section.
 */
import * as z from 'zod'
import { devicesOf, personOf } from './accounts/me'
import { personRecord } from './accounts/people'
import { summaryOf, workspacesOf } from './accounts/workspaces'
import { toolsOf } from './connections/ai-tools'
import { booksOf } from './listen/books'
import { marksOf } from './listen/marks'
import { meetingsOf } from './notes/meetings'
import type { Area } from './service'
import { instructionsOf } from './styles'
import { rowsOwnedBy } from './sync/rows'

/** Everything that the service keeps for a person, as one record that they take with them. */
export const dataExport: Area = (service) => {
  const answer = z.record(z.string(), z.unknown())
  // The synced rows are spread before meetings and listen, so these two win should a key be the
  // same.
  service.route('GET /v1/me/export', { answer }, ({ caller: { person, deviceId } }) => ({
    exportedAt: new Date(service.now()).toISOString(),
    person: personRecord(service, personOf(service, person.id)),
    devices: devicesOf(service, person.id, deviceId),
    workspaces: workspacesOf(service, person.id).map((it) => summaryOf(service, it)),
    aiTools: toolsOf(service, person.id),
    styleInstructions: instructionsOf(service, person.id),
    ...rowsOwnedBy(service, person.id),
    meetings: meetingsOf(service, person.id),
    listen: { books: booksOf(service, person.id), marks: marksOf(service, person.id) },
  }))
}
