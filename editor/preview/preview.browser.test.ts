/*
 * Opens real previews in a browser and judges them mainly by the pixels they paint. A test fills a
 * composition through stageWith, moves the stage to a time with show, and reads colours from
 * picture at points given as fractions of width and height. Where the page settles later than the
 * call returns, the check sits in vi.waitFor, which repeats it until it passes or time runs out.
 * Opened stages gather in one list, which is emptied after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { commands } from 'vitest/browser'
import { nextTick } from 'vue'
import { GRADE_DEFAULTS } from '../model/look/grade'
import type { CompositionStore } from '../model/store'
import type { ColorGrade } from '../model/types'
import { fx } from '../render/testing/reel'
import { stagePage } from '../../shell/animate/stagePage'
import { animationHostPage } from './animation/animationHost'
import type { EditorPreviewProps } from './stageContract'
import { addVideo, colorAt, makeFootage, openStage, type TestStage } from './testing/stage'

const open: TestStage[] = []
afterEach(() => {
  // splice(0) empties the list while handing over its stages, so none is closed a second time
  // after the next test. It also runs when a test has failed halfway.
  for (const stage of open.splice(0)) stage.close()
})

async function stageWith(fill: (comp: CompositionStore) => void, props: Partial<EditorPreviewProps> = {}) {
  // The selection is cleared after filling, so that nothing a test adds is still selected when its
  // picture is read.
  const stage = await openStage(comp => {
    fill(comp)
    comp.clearSelection()
  }, props)
  open.push(stage)
  return stage
}

/**
 * closeTo passes below half of ten to the minus precision. With 6, the precision is -log10(12),
 * and half of 12 gives back a tolerance of 6 per channel.
 */
const near = (color: number[], within = 6) =>
  color.map(value => expect.closeTo(value, -Math.log10(2 * within)))
const grade = (values: Partial<ColorGrade>): ColorGrade => ({ ...GRADE_DEFAULTS, ...values })

test('layers lie in the order of their tracks, and disabled ones are gone', async () => {
  const red = await makeFootage({ hue: [100, 200] })
  const blue = await makeFootage({ hue: [200, 100] })
  const { comp, stage, ...shown } = await stageWith(comp => {
    addVideo(comp, red)
    const top = comp.addTrack('video')
    addVideo(comp, blue, { trackId: top?.id, startMs: 0, transform: { xPct: 50, yPct: 50, scale: 1 } })
  })
  // Compares two channels instead of exact values, so that the shifts of video encoding don't
  // matter. The point near the lower left corner is covered by the upper clip too, which is
  // centred at full scale.
  const isBlue = async () => {
    await shown.show(1000)
    const [r, , b] = colorAt(await shown.picture(), 0.05, 0.9)
    return b > r
  }
  expect(await isBlue()).toBe(true)
  const [top, bottom] = comp.composition.tracks.filter(track => track.kind === 'video')
  const indexOf = (id?: string) =>
    stage.querySelector<HTMLElement>(`[data-testid="epv-layer-${id}"]`)?.style.zIndex
  // The list of tracks begins with the uppermost, while z-index counts from the bottom: the second
  // video track gets 1, the first gets 2.
  expect([indexOf(bottom?.id), indexOf(top?.id)]).toEqual(['1', '2'])
  comp.toggleTrackDisabled(top?.id ?? '')
  // The elements of a disabled layer are dropped with a later frame. Reading the picture before
  // that could still show blue.
  await vi.waitFor(() => expect(stage.querySelectorAll('video')).toHaveLength(1))
  expect(await isBlue()).toBe(false)
})

test('effects keep to the picture: its letterbox and round corners stay clear', async () => {
  const square = await makeFootage({ width: 360, height: 360 })
  const shown = await stageWith(comp => {
    addVideo(comp, square, { effects: [{ type: 'vignette', amount: 0.5 }] })
    const top = comp.addTrack('video')
    addVideo(comp, square, {
      trackId: top?.id,
      startMs: 0,
      transform: { xPct: 86, yPct: 50, scale: 0.25 },
      frame: { shape: 'circle', borderWidth: 0, borderColor: '#fff' },
      effects: [{ type: 'light-leak', amount: 1 }],
      color: grade({ exposure: 1 }),
    })
  })
  await shown.show(1000)
  await vi.waitFor(async () => {
    const picture = await shown.picture()
    // In a 16:9 frame a square picture spans about 0.22 to 0.78 of the width, so 0.1 lies in the
    // letterbox. A quarter of the width around 0.86 reaches from 0.735 to 0.985, which puts the
    // next point in a corner that the circle cuts off. The third, at the circle's centre, proves
    // that the picture is there at all.
    expect(colorAt(picture, 0.1, 0.5)).toEqual([0, 0, 0])
    expect(colorAt(picture, 0.975, 0.3)).toEqual([0, 0, 0])
    expect(colorAt(picture, 0.86, 0.5)[0]).toBeGreaterThan(60)
  })
})

/** A photo that is white up to that width, and nothing beyond. */
function whitePhoto(width: number) {
  const path = `<path fill="#fff" d="M0 0h${width}v360H0z"/>`
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360">${path}</svg>`
  // The encoding is needed for more than the angle brackets: a bare # in the fill colour would end
  // the data URL and begin a fragment.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`
}

test('the spotlight on a photo leaves alone what is seen through its holes', async () => {
  const mimeType = 'image/svg+xml'
  const shown = await stageWith(comp => {
    addVideo(comp, whitePhoto(640), { mimeType })
    const place = { trackId: comp.addTrack('video')?.id, startMs: 0 }
    const transform = { xPct: 50, yPct: 50, scale: 1 }
    // This photo is white on its left half and transparent on its right. At 0.4 the spotlight must
    // darken it; at 0.6 the white photo underneath shows through and must keep its full 255.
    addVideo(comp, whitePhoto(320), { mimeType, ...place, transform, fx: [fx('spotlight')] })
  })
  await shown.show(500)
  await vi.waitFor(async () => {
    const picture = await shown.picture()
    expect(colorAt(picture, 0.4, 0.1)[0]).toBeLessThan(150)
    expect(colorAt(picture, 0.6, 0.1)).toEqual([255, 255, 255])
  })
})

test('colours that come apart leave no coloured strip at the edges', async () => {
  const shown = await stageWith(comp => {
    const effects = [{ type: 'aberration', amount: 1 }]
    addVideo(comp, whitePhoto(640), { mimeType: 'image/svg+xml', effects })
  })
  await shown.show(0)
  await vi.waitFor(async () => {
    const picture = await shown.picture()
    // On plain white, channels that are shifted apart show up just where one of them runs out, at
    // the left and right edges. In a picture 640 wide, 0.004 is between two and three pixels from
    // the edge.
    for (const x of [0.004, 0.5, 0.996]) expect(colorAt(picture, x, 0.5)).toEqual([255, 255, 255])
  })
})

test('two previews of a project, each at its own time, do not share an animated grade', async () => {
  const url = await makeFootage()
  const fill = (comp: CompositionStore) => {
    const id = addVideo(comp, url, {
      keyframes: [
        { atMs: 0, easing: 'linear', grade: grade({ exposure: -1 }) },
        { atMs: 4000, easing: 'linear', grade: grade({ exposure: 1 }) },
      ],
    })
    // Both compositions get the same clip id on purpose. Filters are looked up by id in the whole
    // document, so ids made from the clip's alone would let one preview use the other's grade.
    comp.updateClip(id, { id: 'the-clip' })
  }
  const [editor, player] = [await stageWith(fill), await stageWith(fill, { playerMode: true })]
  await editor.show(0)
  await player.show(4000)
  const light = async (stage: TestStage) => colorAt(await stage.picture(), 0.05, 0.9)[0]
  // At 0 ms the exposure is -1 and at 4000 ms it is 1, so a shared filter would make at least one
  // of these two limits fail.
  expect(await light(editor)).toBeLessThan(60)
  expect(await light(player)).toBeGreaterThan(230)
  const ids = [...document.querySelectorAll('.epv-filters filter')].map(({ id }) => id)
  expect(ids).toHaveLength(2)
  expect(new Set(ids).size).toBe(2)
})

test('a title is drawn with its effects from its first frame on', async () => {
  const { stage, ...shown } = await stageWith(comp => {
    const title = comp.addTextClip('title', 1000)
    if (!title) throw new Error('no title')
    comp.updateText(title.id, { content: '███', fontSizePct: 30, yPct: 50, color: '#ffffff' })
    comp.addFx(title.id, 'dissolve', { atMs: 0, durationMs: 1000 })
  })
  const light = async () => {
    const { data } = await shown.picture()
    // The data holds four bytes per pixel, so every fourth value from 0 is red. For a white title
    // on black the mean of red is enough to tell how much is drawn.
    return data.reduce((sum, value, i) => (i % 4 === 0 ? sum + value : sum), 0) / (data.length / 4)
  }
  await shown.show(1000)
  expect(stage.querySelector('.epv-inkbox')?.getAttribute('data-fx')).toContain('"dissolve",0,0,0')
  // The title starts at 1000, so this is the very beginning of its dissolve and almost nothing may
  // be lit. By 2500 it is 1500 ms old and the dissolve of 1000 ms is over.
  expect(await light()).toBeLessThan(2)
  await shown.show(2500)
  expect(await light()).toBeGreaterThan(20)
})

test('the effects of titles also work on shapes', async () => {
  const shown = await stageWith(comp => {
    const shape = comp.addShapeClip('rect', 0)
    if (shape) comp.addFx(shape.id, 'dissolve', { atMs: 0, durationMs: 1000 })
  })
  const light = async () => (await shown.picture()).data.reduce((sum, value) => sum + value, 0)
  await shown.show(0)
  const before = await light()
  await shown.show(2000)
  // The sum includes alpha, which may weigh heavily whatever is drawn; a rise of one percent is
  // therefore asked for, not a fixed amount.
  expect(await light()).toBeGreaterThan(1.01 * before)
})

test('a shine crosses the letters of a title and nothing beside them', async () => {
  const shown = await stageWith(comp => {
    const title = comp.addTextClip('title', 0)
    if (!title) throw new Error('no title')
    // Full blocks give solid ink, so the sampled points can't fall into a gap within a letter.
    comp.updateText(title.id, { content: '███', fontSizePct: 30, yPct: 50, color: '#203080' })
    comp.addFx(title.id, 'shine', { atMs: 0, durationMs: 1000 })
  })
  await shown.show(500)
  await vi.waitFor(async () => {
    const picture = await shown.picture()
    const [middle, side, above] = [
      colorAt(picture, 0.5, 0.5),
      colorAt(picture, 0.36, 0.5),
      colorAt(picture, 0.5, 0.2),
    ]
    // Halfway through the effect the shine is at the centre. The side point is ink that it isn't
    // touching and keeps the title's own colour, and the point above is bare background.
    expect(middle[0]).toBeGreaterThan(side[0] + 80)
    expect(side).toEqual(near([0x20, 0x30, 0x80]))
    expect(above).toEqual([0, 0, 0])
  })
})

test('what is missing or unknown to the browser says so, and can be chosen only in the editor', async () => {
  const url = await makeFootage()
  const foreign = await makeFootage({ codec: 'mpeg4' })
  const fill = (comp: CompositionStore) => {
    // Four clips of a second each, one kind of trouble per clip: marked as missing, a codec the
    // browser lacks, an image format it lacks, and an address that doesn't answer. The seeks below
    // land in the middle of the last three.
    addVideo(comp, url, { durationMs: 1000 })
    addVideo(comp, foreign, { startMs: 1000, durationMs: 1000, label: 'Old camera.avi' })
    const scan = { startMs: 2000, durationMs: 1000, label: 'scan.tiff', mimeType: 'image/tiff' }
    addVideo(comp, 'data:image/tiff,II', scan)
    addVideo(comp, 'http://localhost:1/gone.mp4', { startMs: 3000, durationMs: 1000 })
    comp.markUnresolved(`file-${url}`, { fileName: 'holiday.mov', reason: 'missing' })
  }
  const onReplaceSource = vi.fn()
  const editor = await stageWith(fill, { onReplaceSource } as Partial<EditorPreviewProps>)
  const find = (stage: TestStage, id: string) =>
    stage.stage.querySelector<HTMLElement>(`[data-testid="${id}"]`)
  await vi.waitFor(() => expect(find(editor, 'epv-broken')?.textContent).toContain('holiday.mov'))
  find(editor, 'epv-broken')?.click()
  expect(onReplaceSource).toHaveBeenCalledExactlyOnceWith(editor.comp.composition.clips[0]?.id)
  for (const [atMs, name] of [
    [1500, 'Old camera.avi'],
    [2500, 'scan.tiff'],
  ] as const) {
    editor.playback.seek(atMs)
    await vi.waitFor(() => expect(find(editor, 'epv-unplayable')?.textContent).toContain(name))
  }
  // Nothing is said of a file that can't be found: it may be looked for just now.
  editor.playback.seek(3500)
  // The video has to fail first: before that, the absence of a message would prove nothing. Since
  // the address gives no good answer, noteFailure doesn't count the file as unreadable.
  const hasFailed = () => [...editor.stage.querySelectorAll('video')].some(({ error }) => error)
  await vi.waitFor(() => expect(hasFailed()).toBe(true))
  await vi.waitFor(() => expect(find(editor, 'epv-unplayable')).toBeNull())

  const player = await stageWith(fill, { playerMode: true })
  await vi.waitFor(() => expect(find(player, 'epv-broken')?.tagName).toBe('DIV'))
})

test('an animation runs its script, and the editor is out of its reach', async () => {
  // The page must be served before the stage opens. Its sandbox allows scripts but not the same
  // origin, so reading the parent's document or localStorage throws.
  await commands.servePage(animationHostPage, stagePage, "script-src 'unsafe-inline'; sandbox allow-scripts")
  const shown = await stageWith(comp => {
    const top = comp.addTrack('video')
    const block = comp.addAnimateBlock(top?.id ?? '', 0)
    if (!block) throw new Error('no block')
    comp.setClipTransform(block.id, { xPct: 50, yPct: 50, scale: 1 })
    // Green needs two things: the script has run, and both reads have thrown. Even an empty
    // storage would turn it red, as a length of 0 is not 'none'.
    const html = `<body style="margin:0"><script>
      let reach = 'none'
      try { reach = parent.document.title } catch {}
      try { reach = localStorage.length } catch {}
      document.body.style.background = reach === 'none' ? '#00ff00' : '#ff0000'
    </script>`
    comp.updateAnimate(block.id, { html })
  })
  await vi.waitFor(async () => expect(colorAt(await shown.picture(), 0.5, 0.5)).toEqual(near([0, 255, 0])))
})

test('the clock waits for what plays, not for what stands or runs backwards', async () => {
  const url = await makeFootage()
  const { playback, stage } = await stageWith(comp => {
    addVideo(comp, url, { durationMs: 7000, reversed: true })
    const top = comp.addTrack('video')
    addVideo(comp, url, { trackId: top?.id, startMs: 0, durationMs: 7000 })
  })
  await nextTick()
  playback.play()
  // The reversed clip's element stays paused throughout; if the clock waited for it, the playhead
  // would never get this far.
  await vi.waitFor(() => expect(playback.playheadMs.value).toBeGreaterThan(300))
  const [backwards, forwards] = [...stage.querySelectorAll('video')]
  // On a busy machine all of them wait for each other now and then.
  await vi.waitFor(() => expect([backwards?.paused, forwards?.paused]).toEqual([true, false]))
  // Played backwards, the clip begins near the seventh second of its source, so falling below 6.9
  // shows that the paused element is being moved frame by frame.
  await vi.waitFor(() => expect(backwards?.currentTime).toBeLessThan(6.9)) // a seek takes its time
})
