import './setup'

/**
 * The page's own world and that of its bridge script share the document but no objects. Values cross as the details
 * of synchronous events, which the browser copies; functions and promises cross as numbers that stand for them.
 */
type Reference = { $function: number } | { $promise: number }
/**
 * `returned` and `threw` need no id because they answer the call in progress; `settled` comes
 * later and has to name its promise.
 */
type Crossing =
  | { kind: 'expose'; name: string; value: unknown }
  | { kind: 'call'; id: number; args: unknown[] }
  | { kind: 'returned'; value: unknown }
  | { kind: 'threw'; message: string }
  | { kind: 'settled'; id: number; value: unknown; failed: boolean }
  | { kind: 'released'; id: number }

/**
 * The side with a preload script sends as `bridge` and hears `page`, the other the reverse, so
 * neither hears itself.
 */
const [outgoing, incoming] = hostSetup.preload ? ['bridge', 'page'] : ['page', 'bridge']
const functions = new Map<number, (...args: unknown[]) => unknown>()
const promises = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
const forgotten = new FinalizationRegistry((id: number) => dispatch({ kind: 'released', id }))
let lastId = 0
/**
 * The reply to the latest call, left by the listener for `callThere` to pick up.
 */
let answer: Crossing | undefined

document.addEventListener(`${hostSetup.crossing}-${incoming}`, (event) => {
  const crossing = (event as CustomEvent<Crossing>).detail
  switch (crossing.kind) {
    case 'expose':
      return void Object.defineProperty(window, crossing.name, {
        value: freeze(unwrap(crossing.value)),
        enumerable: true,
      })
    case 'call':
      // Sent while the caller's event is still being dispatched, which is what makes the call
      // synchronous.
      return dispatch(callHere(crossing.id, crossing.args))
    case 'settled': {
      const promise = promises.get(crossing.id)
      promises.delete(crossing.id)
      if (crossing.failed) promise?.reject(new Error(crossing.value as string))
      else promise?.resolve(unwrap(crossing.value))
      return
    }
    case 'released':
      return void functions.delete(crossing.id)
    default:
      answer = crossing
  }
})

export function exposeInMainWorld(name: string, api: unknown): void {
  dispatch({ kind: 'expose', name, value: wrap(api) })
}

function dispatch(detail: Crossing): void {
  document.dispatchEvent(new CustomEvent(`${hostSetup.crossing}-${outgoing}`, { detail }))
}

function callHere(id: number, args: unknown[]): Crossing {
  try {
    return { kind: 'returned', value: wrap(functions.get(id)?.(...args.map(unwrap))) }
  } catch (error) {
    return { kind: 'threw', message: messageOf(error) }
  }
}

function callThere(id: number, args: unknown[]): unknown {
  dispatch({ kind: 'call', id, args: args.map(wrap) })
  const returned = answer
  // Cleared so that a later call without a reply fails instead of taking this one.
  answer = undefined
  if (returned?.kind === 'returned') return unwrap(returned.value)
  throw new Error(returned?.kind === 'threw' ? returned.message : 'The other side has gone')
}

function wrap(value: unknown): unknown {
  if (typeof value === 'function') {
    const id = ++lastId
    functions.set(id, value as () => unknown)
    return { $function: id }
  }
  if (value instanceof Promise) {
    const id = ++lastId
    // These callbacks run only after the current synchronous code, so the other side has stored
    // the promise's number before it settles.
    value.then(
      (result) => dispatch({ kind: 'settled', id, value: wrap(result), failed: false }),
      (error) => dispatch({ kind: 'settled', id, value: messageOf(error), failed: true }),
    )
    return { $promise: id }
  }
  return mapPlain(value, wrap)
}

function unwrap(value: unknown): unknown {
  const reference = value as Partial<Reference> | null | undefined
  if (typeof reference !== 'object' || reference === null) return value
  if ('$function' in reference) {
    const id = reference.$function as number
    const proxy = (...args: unknown[]) => callThere(id, args)
    // Registers the number rather than the proxy, since a registry that held the proxy would keep
    // it from being collected.
    forgotten.register(proxy, id)
    return proxy
  }
  if ('$promise' in reference) {
    return new Promise((resolve, reject) => promises.set(reference.$promise as number, { resolve, reject }))
  }
  return mapPlain(value, unwrap)
}

function mapPlain(value: unknown, change: (item: unknown) => unknown): unknown {
  if (Array.isArray(value)) return value.map(change)
  if (typeof value !== 'object' || value === null) return value
  const prototype = Object.getPrototypeOf(value)
  // Plain objects have no prototype or one at the end of the chain, whichever world they come
  // from. Dates, maps and class instances pass unchanged, and nothing inside them is wrapped.
  if (prototype !== null && Object.getPrototypeOf(prototype) !== null) return value
  return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, change(item)]))
}

function freeze(value: unknown): unknown {
  // Freezing a typed array that has elements throws, so views are left out.
  if (typeof value === 'object' && value !== null && !ArrayBuffer.isView(value)) {
    Object.values(value).forEach(freeze)
    Object.freeze(value)
  }
  return value
}

function messageOf(error: unknown): string {
  // Only the message crosses; the other side makes a new `Error` of it, without the original stack
  // or class.
  return error instanceof Error ? error.message : String(error)
}
