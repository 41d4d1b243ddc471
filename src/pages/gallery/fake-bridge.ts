/*
 * Builds a bridge with the areas and methods that BRIDGE describes, and answers them within the
 * page. Methods that invoke or send are recorded in calls under their key from CH; those that
 * invoke then get their result from the function with that key in answers. In the other direction,
 * push hands its payload to the listeners that the subscribing methods have registered under the
 * same key.
 */
import { BRIDGE, type Bridge } from '../../shared/bridge'
import { CH, type InvokeKey, type Invokes, type Pushes, type PushKey } from '../../shared/ipc'

export type Answers = {
  [Key in InvokeKey]?: (
    ...args: Parameters<Invokes[Key]>
  ) => ReturnType<Invokes[Key]> | Promise<ReturnType<Invokes[Key]>>
}

export interface FakeBridge {
  bridge: Bridge
  /** What the main process would answer; can be changed while the page runs. */
  answers: Answers
  /** Everything that the page sent or asked, oldest first. */
  calls: Array<{ key: string; args: unknown[] }>
  push<Key extends PushKey>(key: Key, ...payload: Pushes[Key]): void
}

interface Entry {
  kind: 'invoke' | 'send' | 'subscribe'
  channel: string
  payload?: boolean
  args?: (...args: unknown[]) => unknown[]
}

const keyOf = Object.fromEntries(Object.entries(CH).map(([key, channel]) => [channel, key]))

/** A main process made of answers, so that a page can be seen and tested in any browser. */
export function createFakeBridge(
  answers: Answers,
  values: Pick<Bridge, 'platform' | 'locale' | 'appStore'>,
): FakeBridge {
  const calls: FakeBridge['calls'] = []
  const listeners = new Map<string, Set<(...payload: unknown[]) => void>>()

  function method({ kind, channel, payload, args: fill }: Entry) {
    const key = keyOf[channel]!
    if (kind === 'subscribe') {
      return (callback: (...payload: unknown[]) => void) => {
        // Without a declared payload the callback gets no arguments, whatever push was given.
        const listener = payload ? callback : () => callback()
        const all = listeners.get(key) ?? new Set()
        listeners.set(key, all.add(listener))
        return () => all.delete(listener)
      }
    }
    return (...given: unknown[]) => {
      const args = fill ? fill(...given) : given
      calls.push({ key, args })
      if (kind === 'send') return
      // Looked up at each call, so a changed answer counts from the next one. An answer that
      // throws becomes a rejected promise.
      const answer = answers[key as InvokeKey] as ((...args: unknown[]) => unknown) | undefined
      return answer
        ? Promise.resolve().then(() => answer(...args))
        : Promise.reject(new Error(`Nothing answers ${key} here`))
    }
  }

  const areas = Object.entries(BRIDGE).map(([area, methods]) => [
    area,
    Object.fromEntries(Object.entries(methods).map(([name, entry]) => [name, method(entry as Entry)])),
  ])

  return {
    bridge: { ...values, ...Object.fromEntries(areas) } as Bridge,
    answers,
    calls,
    push(key, ...payload) {
      // Goes through a copy, so listeners may unsubscribe meanwhile.
      for (const listener of [...(listeners.get(key) ?? [])]) listener(...payload)
    },
  }
}
