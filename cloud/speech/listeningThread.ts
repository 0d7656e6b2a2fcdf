/*
 * Judges in a worker thread the samples it was started with, and posts back the voice activity.
 */
import { parentPort, workerData } from 'node:worker_threads'
import type { Stretch } from './speechStretches'
import { voiceActivity } from './voiceActivity'

const { samples, recordings } = workerData as { samples: Int16Array; recordings: Stretch[] }
const activity = voiceActivity(samples, recordings)
// Moves the buffer instead of copying it.
parentPort?.postMessage(activity, [activity.buffer])
