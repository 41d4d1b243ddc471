/*
 * Runs texts through a started test service and compares the exact result, stop by stop. The first
 * test goes from a bare request to one with a style and then to saved instructions. The second
 * puts a played language model behind the service and watches its list of questions, to see which
 * wishes are met by rules alone.
 */
import { expect, test, vi } from 'vitest'
import { TestService } from './accounts/testing'
import { playModel } from './language-model/testing'

test('a casual text has no last stops, but where the application decides on them', async () => {
  const service = await TestService.start()
  const ada = await service.signIn('ada@example.com')
  const raw = 'See you at nine!\nBring cups. Thanks.'
  const app = { name: 'LINE' }
  const style = { kind: 'messaging', tone: 'casual' }
  const polished = async (more: object) => {
    const request = { raw, language: 'en', app, ...more }
    return (await ada.call<{ formatted: string }>('POST /v1/dictations/repolish', request)).formatted
  }
  // Only the stop at the very end goes: the one after "cups" stands within a line, and the
  // exclamation mark stays.
  expect(await polished({})).toBe('see you at nine!\nbring cups. thanks')
  expect(await polished({ style })).toBe('see you at nine!\nbring cups. thanks.')
  const instructions = 'No exclamation marks'
  await ada.call('PUT /v1/styles/instructions/messaging', { instructions })
  expect(await polished({ style })).toBe('see you at nine\nbring cups. thanks')
  const tried = { text: raw, instructions, ...style }
  // Trying the instructions gives the same text as saving them did, though this route gets them in
  // the request.
  expect(await ada.call('POST /v1/styles/custom/try', tried)).toMatchObject({
    after: 'see you at nine\nbring cups. thanks',
  })
  await service.close()
})

test('a language model follows the wishes that rules can’t, and rules the others', async () => {
  const { model, asked, close } = await playModel(() => ({ text: 'Ahoy, the boat leaves at 9!' }))
  const service = await TestService.start({ languageModel: model })
  const ada = await service.signIn('ada@example.com')
  const tried = { text: 'The boat leaves at nine.', kind: 'messaging', tone: 'neutral' }
  const after = async (instructions: string) =>
    (await ada.call<{ after: string }>('POST /v1/styles/custom/try', { ...tried, instructions })).after
  expect(await after('No capitals, no full stops')).toBe('the boat leaves at nine')
  expect(asked).toEqual([])
  expect(await after('Like a pirate')).toBe('Ahoy, the boat leaves at 9!')
  const request = { raw: tried.text, language: 'en', app: { name: 'Slack' } }
  const polished = () => ada.call('POST /v1/dictations/repolish', request)
  // Emptied in place, because the played model holds this same array.
  asked.length = 0
  // Trying a wish saved nothing, so this text is still made without the pirate.
  expect(await polished()).toMatchObject({ formatted: 'the boat leaves at nine' })
  expect(asked).toEqual([])
  await ada.call('PUT /v1/styles/instructions/messaging', { instructions: 'Like a pirate' })
  expect(await polished()).toMatchObject({ formatted: 'Ahoy, the boat leaves at 9!', ownStyle: true })
  close()
  vi.spyOn(console, 'error').mockReturnValue()
  // With the model closed, the rules do what they can: lowercase is met, rhyming isn't, and the
  // neutral tone keeps its last stop.
  expect(await after('Rhyming, lowercase')).toBe('the boat leaves at nine.')
  await service.close()
})
