/*
 * Photographs a gallery of preview scenes for a person to look at; no picture is compared with
 * anything. The scenes are gathered by name in a record, and the one test opens a new stage for
 * each, lets the scene fill the store, goes to the moment that the scene answers and saves a
 * screenshot under the scene's name. Two clips of different hue are made once and shared by all
 * scenes.
 */
import { test } from 'vitest'
import { page } from 'vitest/browser'
import { layoutCaptionWords } from '../model/text/captionLayout'
import type { CompositionStore } from '../model/store'
import { addVideo, makeFootage, openStage } from './testing/stage'

const shot = (el: HTMLElement, name: string) =>
  page.elementLocator(el).screenshot({ path: `/work/main/dist/tmp-preview/shots/${name}.png` })

/**
 * A scene fills the store and answers the time in milliseconds to photograph; a and b are the
 * addresses of the two clips.
 */
const scenes: Record<string, (c: CompositionStore, a: string, b: string) => number> = {}
for (const type of [
  'fade',
  'fade-black',
  'flash',
  'slide-left',
  'wipe-up',
  'circle-open',
  'circle-close',
  'zoom-in',
  'pixelize',
  'radial',
]) {
  scenes[`tr-${type}`] = (c, a, b) => {
    const id = addVideo(c, a, { durationMs: 2000, inMs: 1000 })
    addVideo(c, b, { durationMs: 2000, inMs: 3000, startMs: 2000 })
    c.setTransition(id, { type, durationMs: 1000 })
    // The second clip is placed at 2000 ms, so the picture is taken 200 ms before it, or 250 ms
    // for zoom-in.
    return type === 'zoom-in' ? 1750 : 1800
  }
}
for (const style of ['pop', 'karaoke', 'pill'] as const) {
  scenes[`cap-${style}`] = (c, a) => {
    addVideo(c, a)
    const t = c.addTextClip('title', 0)
    if (t)
      c.updateText(t.id, {
        content: 'one two three',
        fontSizePct: 10,
        yPct: 60,
        captionAnim:
          layoutCaptionWords({
            words: ['one', 'two', 'three'].map((text, i) => ({
              text,
              startMs: i * 500,
              endMs: i * 500 + 500,
            })),
            clipStartMs: 0,
            clipDurationMs: 3000,
            style,
            highlight: '#ffd400',
            bold: true,
            emoji: { char: '🔥', triggerIndex: 1 },
          }) ?? undefined,
      })
    // The words last 500 ms each, so 700 falls into the second, "two", which is also the one that
    // triggers the emoji.
    return 700
  }
}
scenes.broken = (c, a) => {
  addVideo(c, a)
  // The id has to be spelled as addVideo builds it from the address, or the mark misses the clip.
  c.markUnresolved(`file-${a}`, { fileName: 'holiday.mov', reason: 'missing' })
  const up = c.addTrack('video')
  const ai = c.addAiBlock(up?.id ?? '', 'image', 0)
  if (ai) c.setClipTransform(ai.id, { xPct: 75, yPct: 70 })
  const up2 = c.addTrack('video')
  const an = c.addAnimateBlock(up2?.id ?? '', 0)
  if (an) c.setClipTransform(an.id, { xPct: 25, yPct: 25, scale: 0.4 })
  return 500
}
scenes.hevc = c => {
  addVideo(c, '/dist/test-media/nothing.mp4', { label: 'Phone.mov' })
  return 500
}
scenes.neon = (c, a) => {
  addVideo(c, a)
  const t = c.addTextClip('title', 0)
  if (t) {
    c.updateText(t.id, { content: 'Shining smoke', fontSizePct: 16, yPct: 40 })
    c.addFx(t.id, 'shine', { atMs: 0, durationMs: 2000 })
    c.addFx(t.id, 'smoke', { atMs: 0, durationMs: 2000 })
  }
  // Within both effects, which run from 0 to 2000 ms.
  return 1100
}

test('gallery', async () => {
  const a = await makeFootage({ hue: [110, 150] })
  const b = await makeFootage({ hue: [180, 100] })
  for (const [name, fill] of Object.entries(scenes)) {
    let at = 0
    const s = await openStage(c => {
      // openStage calls this before it resolves, so the time is known when show needs it.
      at = fill(c, a, b)
      c.clearSelection()
    })
    // A scene that never gets ready is logged by name and photographed as it stands, so the others
    // still get their turn.
    await s.show(at).catch(e => console.log(name, String(e)))
    await new Promise(r => setTimeout(r, 300))
    await shot(s.stage, name)
    s.close()
  }
}, 120000)
