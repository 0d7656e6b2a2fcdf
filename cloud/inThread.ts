import { Worker, type WorkerOptions } from 'node:worker_threads'

/** Runs `program` in a thread of its own on what it is given, and resolves with its one answer. */
export function inThread<Answer>(
  program: string,
  given: unknown,
  signal?: AbortSignal,
  resourceLimits?: WorkerOptions['resourceLimits'],
): Promise<Answer> {
  return new Promise((resolve, fail) => {
    const thread = new Worker(program, { workerData: given, execArgv: ['--no-warnings'], resourceLimits })
    const stop = () => void thread.terminate()
    signal?.addEventListener('abort', stop, { once: true })
    thread.once('message', resolve)
    thread.once('error', fail)
    thread.once('exit', () => {
      signal?.removeEventListener('abort', stop)
      fail(signal?.aborted ? signal.reason : new Error('The work in a thread broke off.')) // without effect after an answer
    })
  })
}
