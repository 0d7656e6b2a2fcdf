/** What the work gives, or null when that takes too long; the work itself goes on. */
export function inTime<T>(work: Promise<T>, limitMs: number): Promise<T | null> {
  let timer: ReturnType<typeof setTimeout>
  const tooLate = new Promise<null>(resolve => (timer = setTimeout(() => resolve(null), limitMs)))
  return Promise.race([work, tooLate]).finally(() => clearTimeout(timer))
}
