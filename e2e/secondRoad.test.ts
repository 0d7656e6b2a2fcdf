/*
 * Takes one project the whole way, from a spoken take to a film that plays on a second device of
 * the same account. The page and an assistant connected over HTTP take turns on the same open
 * project, so what one does is the starting point of the other. The order matters: lengths and
 * places are read right after the step that settles them, and later steps are measured against
 * them. It is skipped where `canListen` is false, because the captions need real speech
 * recognition.
 */
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { connectOverHttp } from './assistantClient'
import { sharedAccount } from './devices'
import { testMedia } from './media'
import { clipsNamed, newProject } from './project'
import { canListen, opening, speech } from './speech'

interface ClipRow {
  label: string
  startMs: number
}

/** Records what the devices show and say, for so many seconds. */
async function record(page: Page, seconds: number) {
  await page.getByTestId('elp-record').click()
  await expect.poll(() => page.getByTestId('erd-record').isEnabled()).toBe(true)
  await page.getByTestId('erd-record').click()
  // There is room for one digit only: 8 becomes `REC 00:08`, while 10 would wait for a text that
  // never shows.
  await page
    .getByTestId('erd-rec')
    .filter({ hasText: `REC 00:0${seconds}` })
    .waitFor()
  await page.getByTestId('erd-stop').click()
  await clipsNamed(page, 'Recording').waitFor()
}

/**
 * The End key moves the playhead behind the last clip first, since the voice is placed at the
 * playhead.
 */
async function sayAtTheEnd(page: Page, text: string) {
  await page.keyboard.press('End')
  await page.getByTestId('elp-ai-voice').click()
  await page.getByTestId('evo-add-line').click()
  await page.getByTestId('evo-line').last().fill(text)
  await page.getByTestId('evo-generate').click()
  await clipsNamed(page, 'Voiceover').waitFor()
}

test.skipIf(!canListen)(
  'a take becomes a film with captions, voice, animation and music, a template, and a file for every device',
  async () => {
    // The microphone plays a spoken sentence after two seconds of silence, which gives the
    // captions known words to find and the tidying a pause to cut.
    const flags = [
      '--use-fake-device-for-media-stream',
      '--use-fake-ui-for-media-stream',
      `--use-file-for-fake-audio-capture=${await speech('voice.wav', 1)}`,
      '--screen-info={1680x1000}',
    ]
    const account = await sharedAccount()
    const desk = await account.device({ env: { TOVU_BROWSER_FLAGS: flags.join(' ') } })
    const { page } = desk
    await newProject(page, 'Welcome')

    // ---- A take, with its words and without its pauses ----
    await record(page, 8)
    await page.getByTestId('ave-captions').click()
    await page.getByTestId('ecd-generate').click()
    // The caption must carry the words that `speech.ts` expects to be recognised, so this checks
    // the recognition and not just that some caption appeared.
    await clipsNamed(page, opening).first().waitFor()
    await page.getByTestId('ave-tidy').click()
    await page.getByTestId('etd-apply').click()
    await page.getByText('shorter. Undo').waitFor()
    const { call } = await connectOverHttp(desk.dataDir)
    await call('set_canvas', { width: 1280, height: 720 })
    // Read after the pauses are gone and before the voice is added: this is where the take ends,
    // and so where both the voice and the cut to the beat should begin.
    const { durationMs: takeMs } = await call<{ durationMs: number }>('describe_project')
    await sayAtTheEnd(page, 'And this is how we did it.')

    // ---- An assistant adds pictures on the beat, and a title that moves ----
    for (const name of ['photo.png', 'blue-2s.mp4', 'drums-6s.mp3'])
      await call('add_device_media', { path: testMedia(name) })
    await call('cut_to_beat', { every: 2, use_bars: false, start_ms: takeMs })
    const { beatMs } = await call<{ beatMs: number[] }>('analyze_audio')
    // Asked for after the cut, when the clips have their final places. The title added below lies
    // within the first second, so it doesn't change the length that the finished film is compared
    // with.
    const { clips, durationMs } = await call<{ clips: ClipRow[]; durationMs: number }>('describe_project')
    const startOf = (name: string) => clips.find(({ label }) => label === name)?.startMs
    // A precision of -2 allows a difference of less than 50 ms.
    expect(startOf('Voiceover')).toBeCloseTo(takeMs, -2)
    // This one has to match exactly: the clip starts on one of the beats that were found, or the
    // test fails. A clip that is missing gives undefined and fails as well.
    expect(beatMs).toContain(startOf('blue-2s.mp4'))
    const html = '<h1 style="color: white">Welcome</h1>'
    // The three calls build on each other: the first makes the clip, and its id tells the other
    // two where the HTML goes and what to render.
    const { clipId } = await call('animate_create', { at_ms: 0, duration_ms: 1000 })
    await call('animate_set_html', { clip_id: clipId, html })
    await call('animate_render', { clip_id: clipId })

    // ---- A template for the next one ----
    await page.getByTestId('ave-save-template').click()
    await page.getByTestId('tsave-name').getByRole('textbox').fill('Weekly welcome')
    await page.getByTestId('tsave-save').click()
    await page.getByText('“Weekly welcome” saved').waitFor()

    // ---- The film for the workspace, its subtitles beside it ----
    await page.getByTestId('ave-caption-export').click()
    await page.getByTestId('ece-format-vtt').click()
    await page.getByTestId('ece-download').click()
    // The whole list is compared, so exactly one file may arrive, and it must be an `.srt`.
    await expect.poll(() => readdir(desk.savedDir)).toEqual([expect.stringMatching(/\.srt$/)])
    // The subtitles are the only file in the folder at this point, so the first entry is the right
    // one.
    const [subtitles = ''] = await readdir(desk.savedDir)
    expect(await readFile(join(desk.savedDir, subtitles), 'utf8')).toContain(opening)
    await page.getByTestId('ave-export').click()
    await page.getByTestId('ave-export-next').click()
    await page.getByTestId('ave-dest-files').check()
    await page.getByTestId('ave-export-generate').click()
    await page.getByTestId('ave-export-confirm').click()
    await page.getByText('Uploaded “Welcome - copy.mp4” to your files').waitFor()

    // ---- The same person finds it from another computer ----
    const { page: other } = await account.device()
    await other.getByRole('tab', { name: 'Cloud files' }).click()
    await other.getByText('Welcome - copy.mp4').click()
    await other.keyboard.press('Space')
    const film = other.locator('video').last()
    const lengthS = () => film.evaluate((element: HTMLVideoElement) => element.duration)
    // The duration is NaN until the metadata has loaded, hence the poll. A precision of 0 allows a
    // difference of less than half a second.
    await expect.poll(lengthS).toBeCloseTo(durationMs / 1000, 0)
  },
  360_000, // it takes two minutes, and longer on a busy machine
)
