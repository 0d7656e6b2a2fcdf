import { setTimeout as sleep } from 'node:timers/promises'
import type { Cloud } from './cloud'
import { Refusal } from './refusal'

const running = new Set<Promise<object>>()

/** What an earlier run of this cloud was still at when it had to end may come this much later. */
const lateWithinMs = 15_000
const lookEveryMs = 250

/**
 * Does work whose result may not be lost, and keeps the answer: who asked may be gone before it is finished, and
 * then fetches it under the id of the request.
 */
export async function keepAnswer<Answer extends object>(
  cloud: Cloud,
  workspaceId: string,
  requestId: string | null | undefined,
  work: () => Promise<Answer>,
): Promise<Answer> {
  if (!requestId) return work()
  const { db, now } = cloud
  const mine = [workspaceId, requestId]
  const isKnown = db.get('SELECT 1 FROM finishedWork WHERE workspaceId = ? AND requestId = ?', ...mine)
  if (isKnown) return (await keptAnswer(cloud, workspaceId, requestId)) as Answer
  db.insert('finishedWork', { workspaceId, requestId, answer: '', createdAt: now() })
  const finishing = work()
  running.add(finishing)
  try {
    const answer = await finishing
    const text = JSON.stringify(answer)
    db.run('UPDATE finishedWork SET answer = ? WHERE workspaceId = ? AND requestId = ?', text, ...mine)
    return answer
  } catch (error) {
    db.run('DELETE FROM finishedWork WHERE workspaceId = ? AND requestId = ?', ...mine)
    throw error
  } finally {
    running.delete(finishing)
  }
}

/** The answer to an earlier request, as soon as there is one. */
export async function keptAnswer(
  { db, now }: Cloud,
  workspaceId: string,
  requestId: string,
): Promise<object> {
  const since = now()
  for (;;) {
    const row = db.get<{ answer: string }>(
      'SELECT answer FROM finishedWork WHERE workspaceId = ? AND requestId = ?',
      workspaceId,
      requestId,
    )
    if (row?.answer) return JSON.parse(row.answer) as object
    const isOver = running.size === 0 && now() - since > lateWithinMs
    if (!row || isOver) throw new Refusal(404, 'Nothing was finished for that request.')
    await sleep(lookEveryMs)
  }
}

/** Whoever asked may be gone: an ending cloud finishes what it began. */
export async function endOfWork(): Promise<void> {
  await Promise.allSettled(running)
}
