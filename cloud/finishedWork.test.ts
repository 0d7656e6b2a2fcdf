/*
 * Plays two runs of the cloud over one database file to show that an order survives the first run
 * and is carried out once by the second.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Database } from './database'
import { FinishedWork } from './finishedWork'

test('what one run of the cloud could not finish is made once by the next that is asked for it', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tovu-work-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const open = () => new Database(join(folder, 'cloud.db'))
  const db = open()
  db.insert('workspaces', { id: 'org', name: 'Ours', quotaBytes: 1, createdAt: 0 })
  const order = { requestId: 'r1', text: 'Hello' }
  let finish = (_: object) => {}
  const first = new FinishedWork(db, Date.now)
  const cutOff = first.once('speech', () => new Promise<object>(done => (finish = done)))('org', order)
  // Closed while the work is pending, so neither the answer nor the removal of the order can be
  // written. The order stays in the file for the next run.
  db.close()
  finish({ said: 'too late' })
  await expect(cutOff).rejects.toThrow()

  const next = new FinishedWork(open(), Date.now)
  const speak = vi.fn((_: string, { text }: typeof order) => Promise.resolve({ said: text }))
  const speakOnce = next.once('speech', speak)
  // Three requests at the same time must share one piece of work.
  const answers = [next.answer('org', 'r1'), speakOnce('org', order), next.answer('org', 'r1')]
  expect(await Promise.all(answers)).toEqual(Array(3).fill({ said: 'Hello' }))
  // By now the work is over, so this answer comes from the database.
  expect(await speakOnce('org', order)).toEqual({ said: 'Hello' })
  expect(speak).toHaveBeenCalledOnce()
  await expect(next.answer('org', 'r2')).rejects.toMatchObject({ status: 404 })
})
