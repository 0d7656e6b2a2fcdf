/*
 * Runs the cut planner on small transcripts and compares its plan with cuts written as short
 * strings. Each case starts listening at 0 and overrides only the options it names; the shortest
 * pause is 600 ms and the padding 80 ms unless a case says otherwise.
 */
import { expect, test } from 'vitest'
import { mergeTidyCuts, planTidyCuts, TIDY_DEFAULTS, type TranscriptWord } from './tidyCuts'

/**
 * The asterisk is taken off the text and lives on only as the filler flag.
 */
const word = (text: string, startMs: number, endMs: number): TranscriptWord => ({
  text: text.replace('*', ''),
  startMs,
  endMs,
  filler: text.startsWith('*'),
})

/** Words with an asterisk are fillers; cuts are written "start–end label". */
test.each([
  {
    what: 'a filler and the pauses around speech',
    words: [word('Hello', 500, 900), word('*um,', 900, 1200), word('world', 2000, 2400)],
    endMs: 10_000,
    cuts: ['900–1230 “um”', '1280–1920 0.6s pause', '2480–10000 7.5s pause'],
  },
  {
    what: 'the shortest pause',
    words: [word('a', 0, 100), word('b', 700, 800)],
    cuts: ['180–620 0.4s pause'],
  },
  { what: 'a pause too short', words: [word('a', 0, 100), word('b', 699, 800)], cuts: [] },
  {
    what: 'no pause while somebody else still speaks',
    words: [word('long', 0, 3000), word('no', 500, 700), word('so', 3100, 3500)],
    endMs: 3500,
    cuts: [],
  },
  { what: 'silence alone', words: [word(' ', 5, 9)], endMs: 12_000, cuts: ['0–12000 12.0s pause'] },
  {
    what: 'fillers side by side',
    words: [word('so', 0, 1000), word('*uh', 1000, 1200), word('*um', 1200, 1500), word('right', 1500, 1900)],
    endMs: 2000,
    cuts: ['1000–1500 “uh”'],
  },
  {
    what: 'a filler that touches a pause',
    words: [word('so', 0, 400), word('*um', 1400, 1600), word('ok', 1700, 2000)],
    endMs: 2000,
    options: { padMs: 0 },
    cuts: ['400–1630 1.2s pause'],
  },
  {
    what: 'fillers that may stay',
    words: [word('so', 0, 400), word('*um', 500, 700)],
    options: { removeFillers: false },
    cuts: [],
  },
])('cuts $what', ({ words, endMs = 900, options, cuts }) => {
  // A gap from 100 to 700 is exactly 600 ms, so it counts; 80 ms stay on either side and 180–620
  // is cut. A gap of 599 ms gives nothing. At the edges of the range no padding stays, hence
  // 2480–10000.
  const plan = planTidyCuts(words, 0, endMs, { ...TIDY_DEFAULTS, ...options })
  expect(plan.map(cut => `${cut.startMs}–${cut.endMs} ${cut.label}`)).toEqual(cuts)
  // A plan is already merged, so merging it again must change nothing.
  expect(mergeTidyCuts(plan)).toEqual(plan)
})
