/*
 * Does the one task handed over in workerData and posts its result to the parent thread.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { cleanUpSound } from '../cleanUpSound'
import { speak } from './speak'
import type { VoiceTask } from './voiceWork'

const task = workerData as VoiceTask
parentPort?.postMessage(await (task.name === 'speak' ? speak(task.given) : cleanUpSound(task.given)))
