/** Works on several items at a time, and hands out the results in the order of the items. */
export async function* inOrder<Item, Result>(
  items: readonly Item[],
  work: (item: Item) => Promise<Result>,
  atOnce: number,
): AsyncGenerator<Result> {
  const running: Promise<Result>[] = []
  for (const item of items) {
    const next = work(item)
    next.catch(() => {}) // heard of when its turn comes
    running.push(next)
    if (running.length === atOnce) yield (await running.shift()) as Result
  }
  for (const rest of running) yield await rest
}
