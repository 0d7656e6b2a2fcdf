/*
 * Feeds made-up FFmpeg logs to `factsIn` and compares what it reads from them, so no program runs.
 * One helper writes a video stream's line and another puts such lines under an input's header. The
 * table varies the stream's text, and the last test strings two inputs together in one log.
 */
import { expect, test } from 'vitest'
import { factsIn } from './mediaFacts'

/**
 * `factsIn` splits the log where a line starts with "Input #", so the closing line break matters:
 * it lets a second input be appended. 1 min 2.5 s is the 62,500 ms expected below.
 */
const said = (...lines: string[]) =>
  `Input #0, mov,mp4, from 'a.mov':\n  Duration: 00:01:02.50, start: 0.0, bitrate: 9 kb/s\n${lines.join('\n')}\n`
const film = (text: string) => `  Stream #0:0[0x1](und): Video: ${text}, 25 fps, 25 tbr, 600 tbn (default)`
const plain = 'h264 (High), yuv420p, 1920x1080 [SAR 1:1 DAR 16:9]'

// Rows name only the facts they are about. A quarter turn swaps 1920x1080, so the width becomes
// 1080; pixels of 32:27 stretch 720 to 853.3, rounded to 853.
test.each([
  { text: plain, found: { width: 1920, height: 1080 } },
  {
    text: `${plain}\n    Side data:\n      displaymatrix: rotation of -90.00 degrees`,
    found: { width: 1080 },
  },
  {
    text: 'dvvideo, yuv420p(smpte170m), 720x480 [SAR 32:27 DAR 16:9]',
    found: { width: 853, matrix: 'bt601' },
  },
  {
    text: 'hevc (Main 10), yuv420p10le(tv, bt2020nc/bt2020/arib-std-b67), 8x8',
    found: { matrix: 'bt2020', hdr: 'hlg' },
  },
  { text: 'prores (4444) (ap4h / 0x68347061), yuva444p12le(tv, progressive), 8x8', found: { alpha: true } },
  {
    text: 'vp9 (Profile 0), yuv420p(tv), 8x8\n    Metadata:\n      alpha_mode      : 1',
    found: { alpha: true },
  },
])('$text', ({ text, found }) => {
  // The frame rate belongs on the stream's first line, so the side data and metadata are split off
  // and put back below it.
  const [line = '', ...more] = text.split('\n')
  const facts = factsIn(said(film(line), ...more))
  expect(facts).toMatchObject({ durationMs: 62_500, hasSound: false, picture: { fps: 25, ...found } })
  // `toMatchObject` overlooks facts that a row doesn't name, so these three are compared again, as
  // undefined unless the row has them.
  const { alpha, matrix, hdr } = { alpha: undefined, matrix: undefined, hdr: undefined, ...found }
  expect([facts?.picture?.alpha, facts?.picture?.matrix, facts?.picture?.hdr]).toEqual([alpha, matrix, hdr])
})

test('the cover of a song is no film, each input has its own facts, and what is no medium has none', () => {
  const song = said('  Stream #0:0: Audio: mp3, 44100 Hz', `${film('png, rgba(pc), 600x600')} (attached pic)`)
  const both = song + said(film(plain)).replace('#0, mov', '#1, mov')
  expect(factsIn(both)).toMatchObject({ hasSound: true, picture: null })
  expect(factsIn(both, 1)).toMatchObject({ hasSound: false, picture: { codec: 'h264' } })
  expect(factsIn('a.mp4: Invalid data found when processing input')).toBeNull()
})
