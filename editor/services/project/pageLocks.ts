/** Locks that all windows of the application share; a window that dies lets go of its own. */
function sharedLocks(): LockManager | null {
  return (globalThis.navigator as Partial<Navigator> | undefined)?.locks ?? null
}

/** Runs the work while no other window runs work of that name. */
export async function withLock<T>(name: string, work: () => Promise<T>): Promise<T> {
  const locks = sharedLocks()
  return locks ? await locks.request(name, work) : await work()
}

/** As `withLock`, but answers null at once when another window is at it. */
export async function withLockOrSkip<T>(name: string, work: () => Promise<T>): Promise<T | null> {
  const locks = sharedLocks()
  if (!locks) return await work()
  return await locks.request(name, { ifAvailable: true }, async lock => (lock ? await work() : null))
}

const openPage = 'tovu-editor-page'
let announced: Promise<boolean> | null = null

/** Whether this page, when it first asked, was the application's only one. From then on others see it. */
export function wasFirstPage(): Promise<boolean> {
  announced ??= announcePage()
  return announced
}

async function announcePage(): Promise<boolean> {
  const locks = sharedLocks()
  if (!locks) return true
  const { held = [] } = await locks.query()
  void locks.request(openPage, { mode: 'shared' }, () => new Promise<never>(() => undefined))
  return !held.some(lock => lock.name === openPage)
}
