/*
 * Plays recorded voices into the running application and reports the median and the longest wait
 * for the text; only the median has a limit.
 */
import { PEOPLE } from '../../companions/service/speech/bench/people'
import { SpeakingService } from '../service'
import { timesToText } from './dictating'
import { atMost, type Figure, median } from './figure'

const DICTATIONS = 20
const MEDIAN_MS = 500

/** How long people wait for what they said. */
export async function run(): Promise<Figure[]> {
  const service = await SpeakingService.start('')
  try {
    // One more than is measured, because timesToText drops the first. Voices repeat once the list
    // is used up.
    const said = Array.from({ length: DICTATIONS + 1 }, (_, at) => [PEOPLE[at % PEOPLE.length]!.file])
    const waits = await timesToText({ service, said })
    return [
      atMost('from the key to the text in another window, median', median(waits), 'ms', MEDIAN_MS),
      { name: 'from the key to the text in another window, longest', value: Math.max(...waits), unit: 'ms' },
    ]
  } finally {
    await service.close()
  }
}
