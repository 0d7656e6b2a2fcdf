import { backgroundGate } from '../../services/backgroundWork'

interface MediaJob {
  /** Short ones, so that another job need not wait long for its turn. */
  steps: AsyncGenerator<void, void>
  /** Whether anybody looks at what it prepares. */
  isWanted: () => boolean
  onEnd: (isDone: boolean) => void
}

/**
 * Runs jobs one at a time, in the order they were asked for; what nobody looks at any more waits until the others are
 * done. A job begins only while background work is not held back.
 */
export function mediaJobs() {
  const jobs: MediaJob[] = []
  const next = () => jobs.find(({ isWanted }) => isWanted()) ?? jobs[0]
  let isRunning = false

  async function run(): Promise<void> {
    isRunning = true
    const begun = new WeakSet<MediaJob>()
    for (let job = next(); job; job = next()) {
      if (!begun.has(job)) await backgroundGate()
      begun.add(job)
      const step = await job.steps.next().catch(() => null)
      if (step && !step.done) continue
      jobs.splice(jobs.indexOf(job), 1)
      job.onEnd(step !== null)
    }
    isRunning = false
  }

  return function queueMediaJob(job: MediaJob): void {
    jobs.push(job)
    if (!isRunning) void run()
  }
}
