import type { Page } from 'playwright-core'

/** Reads how long the page itself was at work, so that a busy machine doesn't count. */
export async function processorTime(page: Page) {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  return async (kind: 'ScriptDuration' | 'TaskDuration') => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === kind)?.value ?? NaN)
  }
}
