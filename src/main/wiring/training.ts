import { TrainingPreference } from '../account/training-preference'
import { serviceRoot } from '../service/client'
import type { Parts } from './parts'

/** The choice of whoever is signed in; the person of test runs has nothing to decide at the service. */
export function wireTraining(parts: Parts): TrainingPreference {
  const { launch, settings } = parts
  let helpImprove = true
  const testPerson = {
    key: 'test-person',
    async authed(_method: string, _path: string, body?: unknown) {
      if (body) helpImprove = (body as { helpImprove: boolean }).helpImprove
      const none = { collecting: false, hasCollected: false, deletionQueued: false }
      return { helpImprove, changedAt: null, offInWorkspaces: [], ...none }
    },
  }
  return new TrainingPreference({
    account() {
      const person = parts.account.person()
      if (!person) return launch.testPerson ? testPerson : null
      const key = `${serviceRoot(settings.get().serviceUrl)}\n${person.personId}`
      return { key, authed: (...call) => parts.account.authed(...call) }
    },
    hasOptOut: (key) => settings.hasTrainingOptOut(key),
    setOptOut: (key, pending) => settings.setTrainingOptOut(key, pending),
  })
}
