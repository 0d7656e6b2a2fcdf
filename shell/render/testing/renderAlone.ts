import { readFile } from 'node:fs/promises'
import type { RenderPlan } from '../../../bridge/renderPlan'
import { jobsIn } from './plans'

/** A process of its own that starts or resumes a render, and says how far it is. */
const [folder = '', planFile = ''] = process.argv.slice(2)
const { plan, clips } = JSON.parse(await readFile(planFile, 'utf8')) as {
  plan: RenderPlan
  clips: Record<string, string>
}
const jobs = jobsIn(folder, clips)
const report = (event: object) => process.stdout.write(`${JSON.stringify(event)}\n`)
const pending = await jobs.pendingLocalRenderPlan()
const result = await (pending
  ? jobs.resumePendingLocalRenderPlan(report)
  : jobs.runLocalRenderPlan(plan, report))
report({ path: result?.path, peakMemoryMB: process.resourceUsage().maxRSS / 1024 })
