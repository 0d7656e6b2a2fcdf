/*
 * Reads one preview in a worker thread and posts it back.
 */
import { parentPort, workerData } from 'node:worker_threads'
import { type PreviewTask, readPreview } from './readPreview'

parentPort?.postMessage(await readPreview(workerData as PreviewTask))
