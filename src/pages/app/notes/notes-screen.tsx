import { ravvel } from '../../kit/bridge'
import type { ScreenProps } from '../app'
import { PlaceholderScreen } from '../placeholder'
import type { NotesPlace } from './place'
import { useStartMeeting } from './use-start-meeting'

export function NotesScreen({ app, place, move }: ScreenProps<NotesPlace>) {
  useStartMeeting(place, move, async (context) => {
    const answer = await ravvel.notes.start('meeting', context?.title, context?.calendarEvent)
    if (answer.ok) move({ note: answer.id })
  })
  return <PlaceholderScreen app={app} page="notes" />
}
