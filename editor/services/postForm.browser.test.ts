/*
 * Uploads blobs of a chosen size to a path of the page's own server and looks at the progress and
 * the final answer of `postForm`.
 */
import { expect, test } from 'vitest'
import { postForm } from './postForm'

function send(megabytes: number) {
  const form = new FormData()
  form.append('file', new Blob([new Uint8Array(megabytes * 1024 ** 2)]))
  const progress: number[] = []
  const task = postForm<number>('/nowhere', {}, form, percent => progress.push(percent), {
    // The status becomes the data, so whatever the server answers counts as an arrival; a lost
    // request would give null.
    answered: status => ({ data: status, status, error: null }),
    transport: 'Network error',
  })
  return { ...task, progress }
}

test('progress comes in whole percents up to the end', async () => {
  const { promise, progress } = send(4)
  expect((await promise).data).toBeGreaterThan(0)
  expect(progress.at(-1)).toBe(100)
  expect(progress.every(Number.isInteger)).toBe(true)
})

test('an upload can be called off', async () => {
  const { promise, abort } = send(1)
  abort()
  expect(await promise).toEqual({ data: null, status: 0, error: 'Upload cancelled' })
})
