/*
 * Checks the order in which footageDetails works through files, and what it remembers after its
 * project closes. A small generator stands in for the real finding and logs each step, so the log
 * shows which file was worked on and when. The stubbed fetch gives each file a modification date,
 * by which a changed file is told from an unchanged one.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { footageDetails } from './footageDetails'

/** When each file was last written. */
let files: Record<string, string> = {}

beforeEach(() => {
  files = {}
  vi.stubGlobal('fetch', async (address: string) => {
    const name = new URL(address).pathname.slice(1)
    const headers = { 'content-range': 'bytes 0-0/9', 'last-modified': files[name] ?? 'Monday' }
    return new Response('x', { status: 206, headers })
  })
})
afterEach(() => vi.unstubAllGlobals())

/** Finds two things in every file, and notes for which it did so. */
function details(onFound?: (thing: string) => void) {
  const log: string[] = []
  const { detailsOf, close } = footageDetails<string>(async function* (url, show) {
    const name = url.replace('tovu-local://', '')
    for (const part of [1, 2]) {
      log.push(`${name}${part}`)
      if (name === 'broken') throw new Error('It can’t be read.')
      show(Array.from({ length: part }, (_, i) => `${name}${i + 1}`))
      onFound?.(`${name}${part}`)
      yield
    }
  })
  return { log, close, look: (name: string) => detailsOf(`tovu-local://${name}`) }
}

test('files of a closed project make way for those that somebody looks at, and are finished after them', async () => {
  const { log, look, close } = details(thing => {
    if (thing !== 'a1') return
    // Closing between two steps of a leaves both a and b unfinished and no longer wanted, while c
    // and d are opened after it.
    close()
    look('c')
    look('d')
  })
  const a = look('a')
  look('b')
  await vi.waitFor(() => expect(log).toEqual(['a1', 'c1', 'c2', 'd1', 'd2', 'a2', 'b1', 'b2']))
  // The ref handed out before closing still fills, since a goes on with the same steps.
  expect(a.value).toEqual(['a1', 'a2'])
})

test('opened again, a file shows at once what is known of it, unless it changed or could not be read', async () => {
  const { log, look, close } = details()
  const names = ['same', 'changed', 'broken']
  names.forEach(look)
  await vi.waitFor(() => expect(log).toEqual(['same1', 'same2', 'changed1', 'changed2', 'broken1']))
  close()
  files['changed'] = 'Tuesday'
  log.length = 0
  expect(look('same').value).toEqual(['same1', 'same2'])
  names.forEach(look)
  await vi.waitFor(() => expect(log).toHaveLength(3))
  // Nothing is logged for the unchanged file. The order of the others depends on when the version
  // check of the changed one ends, so the log is sorted first.
  expect(log.sort()).toEqual(['broken1', 'changed1', 'changed2'])
})
