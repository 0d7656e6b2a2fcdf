import { parentPort, workerData } from 'node:worker_threads'
import { voiceActivity } from './voiceActivity'

const activity = voiceActivity(workerData as Int16Array)
parentPort?.postMessage(activity, [activity.buffer])
