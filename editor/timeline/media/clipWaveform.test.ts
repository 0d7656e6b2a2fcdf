/*
 * Checks the path on which a waveform comes from the editor shell, because the file is too large
 * to decode whole and the page can't cut its sound into pieces. A hand-built film header is served
 * through a stubbed fetch, and a stubbed shell supplies the duration and the peaks of each
 * ten-minute piece.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { times } from '../../model/numbers'
import { useBackgroundWork } from '../../services/backgroundWork'
import { installEditorShell } from '../../services/editorShell'
import { clearWaveformCache, useClipWaveform } from './clipWaveform'

afterEach(() => {
  clearWaveformCache()
  installEditorShell(null)
  vi.unstubAllGlobals()
})

const uint32 = (value: number) => [24, 16, 8, 0].map(shift => (value >>> shift) & 0xff)
const letters = (text: string) => [...text].map(letter => letter.charCodeAt(0))
const box = (type: string, ...content: number[][]): number[] => {
  const inside = content.flat()
  // The size at the front counts itself and the type, hence the 8 extra bytes.
  return [...uint32(inside.length + 8), ...letters(type), ...inside]
}
const list = (...values: number[]) => [0, ...values].flatMap(uint32)

/**
 * The beginning of a film with uncompressed sound, as cameras write it. Each sample counts as a frame, so no list of them
 * would fit into memory.
 */
function cameraFilm(): Uint8Array<ArrayBuffer> {
  const samples = 2 ** 30
  const format = box('sowt', Array(28).fill(0))
  const table = box(
    'stbl',
    box('stsd', list(1), format),
    box('stsz', list(4, samples)),
    box('stsc', list(1, 1, samples, 1)),
    box('stco', list(1, 4096)),
  )
  const sound = box('mdia', box('hdlr', list(0), letters('soun')), box('minf', table))
  return new Uint8Array([...box('ftyp', letters('qt  ')), ...box('moov', box('trak', sound))])
}

test('a long film that can’t be entered in the middle is heard by the shell, silence included', async () => {
  const minutes = 25
  const film = cameraFilm()
  vi.stubGlobal('fetch', async (_address: string, { headers }: { headers?: { Range?: string } } = {}) => {
    // The last byte of a range is included, but the end of a slice is not, hence last + 1 below. A
    // request without a range gets the first byte only.
    const [from = 0, last = 0] = (headers?.Range ?? '').match(/\d+/g)?.map(Number) ?? []
    const content = { 'content-range': `bytes ${from}-${last}/${2 ** 30}` }
    return new Response(film.slice(from, last + 1), { status: 206, headers: content })
  })
  // At 100 peaks a second, ten minutes are 60,000 peaks. The empty piece is silence, whereas null
  // would make the job fail. The last five minutes need 30,000 peaks, so the one extra must be cut
  // off.
  const parts = [times(60_000, () => 8192), [], times(30_001, () => 16_384)]
  const listenToMedia = vi.fn(async (_url: string, fromMs: number) => parts[fromMs / 600_000] ?? null)
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: {},
    lookIntoMedia: async () => ({ durationMs: minutes * 60_000, picture: null, frames: [] }),
    listenToMedia,
  })

  const peaks = useClipWaveform('tovu-local://camera')
  await vi.waitFor(() => expect(useBackgroundWork().pending.value).toBe(0))
  expect(peaks.value).toHaveLength(minutes * 60 * 100)
  // The first and last peak of each piece show that none is shifted. Peaks are relative to the
  // highest, so 8192 / 16,384 gives 0.5.
  expect([0, 59_999, 60_000, 119_999, 120_000, 149_999].map(at => peaks.value[at])).toEqual([
    0.5, 0.5, 0, 0, 1, 1,
  ])
  expect(listenToMedia).toHaveBeenCalledTimes(3)
})
