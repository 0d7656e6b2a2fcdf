import type { Database } from './database'
import { Refusal } from './refusal'

interface Order {
  /** Under which the answer is fetched when it got lost on its way. */
  requestId?: string | null
}

type Make<Ordered extends Order, Answer extends object> = (
  workspaceId: string,
  order: Ordered,
) => Promise<Answer>

/**
 * Work whose result may not be lost. An order is written down before anything is done: should this cloud end meanwhile,
 * the next one carries it out when its answer is asked for.
 */
export class FinishedWork {
  private readonly makers = new Map<string, Make<never, object>>()
  private readonly underWay = new Map<string, Promise<object>>()

  constructor(
    private readonly db: Database,
    private readonly now: () => number,
  ) {}

  /** Makes what `make` does, but only once for each request. Orders are kept under `kind`, also in later versions. */
  once<Ordered extends Order, Answer extends object>(
    kind: string,
    make: Make<Ordered, Answer>,
  ): Make<Ordered, Answer> {
    this.makers.set(kind, make)
    return async (workspaceId, order) => {
      const { requestId } = order
      if (!requestId) return make(workspaceId, order)
      if (!this.find(workspaceId, requestId)) {
        const ordered = JSON.stringify({ kind, order })
        this.db.insert('finishedWork', { workspaceId, requestId, ordered, answer: '', createdAt: this.now() })
      }
      return (await this.answer(workspaceId, requestId)) as Answer
    }
  }

  /** The answer to an earlier request, as soon as there is one. */
  async answer(workspaceId: string, requestId: string): Promise<object> {
    const row = this.find(workspaceId, requestId)
    if (row?.answer) return JSON.parse(row.answer) as object
    if (!row?.ordered) throw new Refusal(404, 'Nothing was finished for that request.')
    const key = `${workspaceId}/${requestId}`
    const making = this.underWay.get(key) ?? this.carryOut(workspaceId, requestId, row.ordered)
    this.underWay.set(key, making)
    return making.finally(() => this.underWay.delete(key))
  }

  private async carryOut(workspaceId: string, requestId: string, ordered: string): Promise<object> {
    const { kind, order } = JSON.parse(ordered) as { kind: string; order: never }
    const mine = [workspaceId, requestId]
    try {
      const answer = await this.makers.get(kind)?.(workspaceId, order)
      if (!answer) throw new Refusal(404, `Nothing here makes “${kind}”.`)
      const text = JSON.stringify(answer)
      this.db.run(
        `UPDATE finishedWork SET answer = ?, ordered = '' WHERE workspaceId = ? AND requestId = ?`,
        text,
        ...mine,
      )
      return answer
    } catch (error) {
      this.db.run('DELETE FROM finishedWork WHERE workspaceId = ? AND requestId = ?', ...mine)
      throw error
    }
  }

  private find(workspaceId: string, requestId: string) {
    return this.db.get<{ ordered: string; answer: string }>(
      'SELECT ordered, answer FROM finishedWork WHERE workspaceId = ? AND requestId = ?',
      workspaceId,
      requestId,
    )
  }
}
