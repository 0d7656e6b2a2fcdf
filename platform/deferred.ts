/**
 * Hands out a promise with its resolve and reject. The Promise constructor runs its callback at
 * once, so both are set before deferred returns.
 */
export interface Deferred<Value> {
  promise: Promise<Value>
  resolve(value: Value): void
  reject(error: Error): void
}

/** A promise that is settled from outside. */
export function deferred<Value>(): Deferred<Value> {
  let settle: Omit<Deferred<Value>, 'promise'> | undefined
  const promise = new Promise<Value>((resolve, reject) => (settle = { resolve, reject }))
  return { promise, ...(settle as unknown as Omit<Deferred<Value>, 'promise'>) }
}
