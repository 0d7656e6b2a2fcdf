/** Gives a worker its one task and ends it with the answer. What is transferred can't be read here afterwards. */
export async function askOnce<Answer>(
  worker: Worker,
  question: unknown,
  transferred: Transferable[],
): Promise<Answer> {
  try {
    return await new Promise((resolve, reject) => {
      worker.addEventListener('message', ({ data }: MessageEvent<Answer>) => resolve(data))
      worker.addEventListener('error', ({ message }) => reject(new Error(message || 'The worker failed.')))
      worker.postMessage(question, transferred)
    })
  } finally {
    worker.terminate()
  }
}
