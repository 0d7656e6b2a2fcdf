import { join } from 'node:path'
import { apiBaseAt, holdPort } from './port'

const preferredPort = 3333
const { env, stdin } = process

// The launcher goes on with the address while the rest is loaded.
const port = await holdPort(Number(env.TOVU_CLOUD_PORT ?? preferredPort))
console.log(`cloud at ${apiBaseAt(port.port)}`)
const { startCloud } = await import('./server')

const cloud = await startCloud({
  dataFolder: env.TOVU_CLOUD_DATA ?? 'tovu-cloud',
  port,
  quotaGb: env.TOVU_CLOUD_QUOTA_GB ? Number(env.TOVU_CLOUD_QUOTA_GB) : undefined,
  ffmpeg: env.TOVU_FFMPEG,
  listeningThread: join(import.meta.dirname, 'listeningThread.js'),
  voiceThread: join(import.meta.dirname, 'voiceThread.js'),
  localFile,
})

const longestEndMs = 10_000
let isEnding = false

function end(): void {
  if (isEnding) return
  isEnding = true
  setTimeout(() => process.exit(1), longestEndMs).unref() // an upload that hangs must not keep us alive
  void cloud.close().then(() => process.exit(0))
}

process.on('SIGTERM', end)
// In a terminal the interrupt reaches the launcher too, which first lets the editor save and then closes our input.
process.on('SIGINT', () => stdin.isTTY && end())
stdin.once('end', end).once('error', end).resume()

/** Only the launcher has this channel, so what it carries never passes the network. Both sides may ask. */
const questions = { owner: cloud.owner, signInOwner: cloud.signInOwner }
const awaited = new Map<string, (answer: string | null) => void>()
interface Message {
  id: string
  question?: keyof typeof questions
  answer?: string | null
}
process.on('message', ({ id, question, answer }: Message) => {
  if (question) process.send?.({ id, answer: questions[question]() })
  else awaited.get(id)?.(answer ?? null)
})

function localFile(grantId: string): Promise<string | null> {
  const id = crypto.randomUUID()
  return new Promise<string | null>(resolve => {
    awaited.set(id, resolve)
    if (!process.send?.({ id, question: 'localFile', about: grantId })) resolve(null)
  }).finally(() => awaited.delete(id))
}

console.log(`cloud ready ${cloud.baseUrl}`)
