import { startCloud } from './server'

const preferredPort = 3333
const { env, stdin } = process

const cloud = await startCloud({
  dataFolder: env.TOVU_CLOUD_DATA ?? 'tovu-cloud',
  port: Number(env.TOVU_CLOUD_PORT ?? preferredPort),
  quotaGb: env.TOVU_CLOUD_QUOTA_GB ? Number(env.TOVU_CLOUD_QUOTA_GB) : undefined,
  ffmpeg: env.TOVU_FFMPEG,
  ownerSession: env.TOVU_CLOUD_OWNER_SESSION,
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

console.log(`cloud ready ${cloud.baseUrl}`)
