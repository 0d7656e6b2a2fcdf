import { Server, type Socket } from 'node:net'
import { join } from 'node:path'
import { startCloud } from './server'

const preferredPort = 3333
const { env, stdin } = process
const hasLauncher = process.connected

const cloud = await startCloud({
  dataFolder: env.TOVU_CLOUD_DATA ?? 'tovu-cloud',
  port: Number(env.TOVU_CLOUD_PORT ?? preferredPort),
  isListenedFor: hasLauncher,
  quotaGb: env.TOVU_CLOUD_QUOTA_GB ? Number(env.TOVU_CLOUD_QUOTA_GB) : undefined,
  ffmpeg: env.TOVU_FFMPEG,
  listeningThread: join(import.meta.dirname, 'listeningThread.js'),
  voiceThread: join(import.meta.dirname, 'voiceThread.js'),
  previewThread: join(import.meta.dirname, 'previewThread.js'),
  localFile,
})

/** The launcher waits for our end no longer than this. */
const longestEndMs = 4000
/** After a crash of the launcher nobody waits for us, while its browser may take long to end on a busy computer. */
const longestEndAloneMs = 12_000
/** After such a crash the browser ends too, but not at once, and until then nobody else may take the port. */
const browserEndMs = 2000
let isEnding = false

function end(): void {
  if (isEnding) return
  isEnding = true
  // An upload that hangs must not keep us alive.
  setTimeout(() => process.connected && process.exit(1), longestEndMs).unref()
  setTimeout(() => process.exit(1), longestEndAloneMs).unref()
  void cloud.close().then(() => {
    const isLauncherGone = hasLauncher && !process.connected
    setTimeout(() => process.exit(0), isLauncherGone ? browserEndMs : 0)
  })
}

// These reach the launcher too, which first lets the editor save and then closes our input.
let isAskedToEnd = false
for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP']) {
  process.on(signal, () => {
    isAskedToEnd = true
    if (!process.connected) end()
  })
}
process.once('disconnect', () => isAskedToEnd && end())
stdin.once('end', end).once('error', end).resume()

/** Only the launcher has this channel, so what it carries never passes the network. Both sides may ask. */
const questions = { owner: cloud.owner, signInOwner: cloud.signInOwner, serve }
const awaited = new Map<string, (answer: string | null) => void>()
interface Message {
  id: string
  question?: keyof typeof questions
  answer?: string | null
}
process.on('message', ({ id, question, answer }: Message, handle?: Socket | Server) => {
  if (question) process.send?.({ id, answer: questions[question](handle) ?? null })
  else awaited.get(id)?.(answer ?? null)
})

/** The launcher shares its port, and hands over the connections that reached it there. */
function serve(handle?: Socket | Server): void {
  if (handle instanceof Server) handle.on('connection', cloud.serve)
  else if (handle) cloud.serve(handle)
}

function localFile(grantId: string): Promise<string | null> {
  const id = crypto.randomUUID()
  return new Promise<string | null>(resolve => {
    awaited.set(id, resolve)
    if (!process.send?.({ id, question: 'localFile', about: grantId })) resolve(null)
  }).finally(() => awaited.delete(id))
}

console.log(`cloud ready ${cloud.baseUrl}`)
