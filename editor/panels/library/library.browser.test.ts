/*
 * Runs the library panel in a real browser and checks what it emits for clicks, drags, menus and
 * dropped files. Before each test a desktop shell is installed and the panel is mounted with
 * reactive props, while listeners write each listed event with its value into one shared array.
 * Tests change the props to drive the panel, then compare that array or what is on screen.
 * Afterwards the panel is unmounted and the shell removed, so nothing carries over to the next
 * test.
 */
import 'vuetify/styles'
import { createApp, h, nextTick, reactive } from 'vue'
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import '@mdi/font/css/materialdesignicons.css'
import '../../../page/styles/tokens.css'
import '../../../page/styles/vuetify.css'
import { createInterface } from '../../../page/vuetify'
import { clipOf, compWith } from '../../model/testing/sampleComp'
import { installEditorShell } from '../../services/editorShell'
import EditorLibraryPanel from './EditorLibraryPanel.vue'

/**
 * The duration of 75.4 seconds is what the card later shows as 01:15.
 */
const film = { orgFileId: 'local:film', label: 'Film', mimeType: 'video/mp4', durationMs: 75_400 }
const song = { orgFileId: 'song', label: 'Song', mimeType: 'audio/mpeg', durationMs: 3000 }
const lost = { orgFileId: 'lost', label: 'Lost', mimeType: 'image/png', missing: true }

const events: [string, unknown][] = []
let props: Record<string, unknown>
let close: () => void

beforeEach(async () => {
  await page.viewport(800, 700)
  installEditorShell({
    platform: 'desktop',
    connection: { apiBase: '' },
    capabilities: { pickLocalMedia: true },
    // Stands in for reading a real file: each one gets the same length, no picture and one frame.
    lookIntoMedia: () => Promise.resolve({ durationMs: 2000, picture: null, frames: ['data:,'] }),
    pickLocalMedia: () =>
      Promise.resolve([
        { id: 'g1', name: 'a.mp4', sizeBytes: 5, mimeType: 'video/mp4', url: 'tovu-local://g1' },
      ]),
  })
  // Emptied in place, since the array is a constant that the listeners and tests share.
  events.length = 0
  // Reactive, so that a test can change or add a prop after mounting and the panel renders again.
  props = reactive({ mediaItems: [film, song, lost], usageOf: () => 2 })
  const host = document.createElement('div')
  // A fixed size makes long lists overflow, which the test of scrolling to a new song relies on.
  host.style.cssText = 'width:300px;height:600px'
  document.body.append(host)
  const names =
    'AddMedia AddMusic AddText AddShape ApplyFx PickedFiles OsFiles RemoveMedia DeleteMedia DownloadMedia'
  // Vue takes a prop such as onAddMedia as the listener for the event AddMedia. UploadMedia is
  // left out of the names, so it has no listener unless a test adds one.
  const listeners = names
    .split(' ')
    .map(name => [`on${name}`, (value: unknown) => events.push([name, value])])
  const app = createApp({
    render: () => h(EditorLibraryPanel, { ...props, ...Object.fromEntries(listeners) } as never),
  })
  app.use(createInterface()).mount(host)
  close = () => {
    app.unmount()
    host.remove()
  }
  await nextTick()
})
afterEach(() => {
  close()
  installEditorShell(null)
})

const card = (name: string) => page.getByTestId('elp-media').filter({ hasText: name })

test('a double-click on a song adds it once', async () => {
  const track = { trackId: 'calm', name: 'Calm sea', url: 'https://music.example/calm.mp3' }
  props.musicTracks = [track]
  await page.getByRole('tab', { name: 'Music' }).click()
  await page.getByText('Calm sea').dblClick()
  // The whole list is compared, so a second AddMusic from the double click would fail the test.
  expect(events).toEqual([['AddMusic', track]])
})

test('a song added from its tab can be seen among the media', async () => {
  // Forty cards before the song push it out of sight unless the panel scrolls to it.
  const many = Array.from({ length: 40 }, (_, i) => ({ ...film, orgFileId: `film-${i}`, label: `Film ${i}` }))
  props.mediaItems = many
  await nextTick()
  await page.getByRole('tab', { name: 'Music' }).click()
  // The song arrives while the Music tab is open, so the panel has to bring it into view when
  // Media is opened again.
  props.mediaItems = [...many, song]
  await nextTick()
  await page.getByRole('tab', { name: 'Media' }).click()
  await expect.element(card('Song')).toBeInViewport()
})

describe('media', () => {
  test('goes to the timeline by a click or a drag, unless its file is lost', async () => {
    expect(card('Film').element().textContent).toContain('01:15')
    await card('Film').click()
    await card('Lost').click({ force: true }) // says that it is disabled
    // One entry for two clicks: the lost file emitted nothing.
    expect(events).toEqual([['AddMedia', film]])

    const lane = document.createElement('div')
    // Placed right of the panel, which is 300 pixels wide, and within the viewport of 800.
    lane.style.cssText = 'position:fixed;left:400px;top:0;width:300px;height:300px'
    document.body.append(lane)
    const drops: unknown[] = []
    // A browser fires drop only on a target that cancels dragover.
    lane.ondragover = event => event.preventDefault()
    lane.ondrop = ({ dataTransfer }) => {
      // Read inside the handler, because the drag data can't be read once the drop event is over.
      drops.push(JSON.parse(dataTransfer?.getData('application/x-tovu-editor') ?? ''))
    }
    await userEvent.dragAndDrop(card('Film'), lane)
    expect(drops).toEqual([{ kind: 'file', media: film }])
    lane.remove()
  })

  test('is removed after a question that names what else goes', async () => {
    await card('Song').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Remove from project' }).click()
    // The 2 comes from usageOf, which answers 2 for any file in these tests.
    await expect.element(page.getByText('It is on the timeline 2 times')).toBeVisible()
    await page.getByRole('button', { name: 'Cancel' }).click()
    // Cancelling must emit nothing; the same card is then used for the other menu entry.
    expect(events).toEqual([])
    await card('Song').click({ button: 'right' })
    await page.getByRole('menuitem', { name: 'Delete file…' }).click()
    await page.getByRole('button', { name: 'Delete file' }).click()
    expect(events).toEqual([['DeleteMedia', song]])
  })

  test('offers only what can be done with a file here', async () => {
    const offered = async (name: string) => {
      await card(name).click({ button: 'right', force: true })
      const titles = page
        .getByRole('menuitem')
        .elements()
        .map(entry => entry.textContent?.trim())
      // Closes the menu, so that the next call does not read the entries of this one.
      await userEvent.keyboard('{Escape}')
      return titles
    }
    expect(await offered('Film')).toEqual(['Download', 'Remove from project'])
    // Having a listener for UploadMedia is what makes the panel offer the upload, so the same film
    // gains an entry.
    props.onUploadMedia = (item: unknown) => events.push(['UploadMedia', item])
    await nextTick()
    expect((await offered('Film'))[0]).toMatch(/^Upload to cloud/)
    expect(await offered('Lost')).toEqual([
      ...['Download', 'Open in cloud files', 'Remove from project', 'Delete file…'],
    ])
    expect(page.getByTestId('elp-record').elements()).toEqual([])
  })

  test('comes from this device and by dropping files', async () => {
    await page.getByTestId('elp-this-device').click()
    // The picked file's id gains the prefix local: and its url is passed on as streamUrl.
    const picked = { id: 'local:g1', name: 'a.mp4', sizeBytes: 5, mimeType: 'video/mp4' }
    expect(events).toEqual([['PickedFiles', [{ ...picked, streamUrl: 'tovu-local://g1' }]]])

    const pane = page.getByTestId('elp-media-pane').element()
    const dataTransfer = new DataTransfer()
    const file = new File(['x'], 'b.mp4')
    dataTransfer.items.add(file)
    // Built by hand, since a script can't start a drag of files from the system. It bubbles and
    // can be cancelled, as a real one does.
    const send = (type: string) =>
      pane.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true }))
    await page.getByRole('tab', { name: 'Music' }).click()
    // The files enter the library while Music is open, and the hint to drop them must still
    // appear.
    page.getByTestId('editor-library').element().dispatchEvent(new DragEvent('dragenter', { dataTransfer }))
    send('dragenter')
    await expect.element(page.getByText('Drop to add to your media')).toBeVisible()
    send('drop')
    // The last event is taken because PickedFiles from the first half is still in the list.
    expect(events.at(-1)).toEqual(['OsFiles', [file]])
    await expect.poll(() => page.getByText('Drop to add to your media').elements()).toEqual([])
  })

  test('names the files that this browser can’t show', async () => {
    const url = (bytes: string) => URL.createObjectURL(new Blob([bytes]))
    // Four bytes are no playable film, so loading this one fails in the browser.
    const old = { orgFileId: 'old', label: 'old.avi', mimeType: 'video/x-msvideo', srcUrl: url('RIFF') }
    // The film has no source to try, and the lost file has an empty one; the message must begin
    // with old.avi, not with either of them.
    props.mediaItems = [film, old, { ...lost, srcUrl: url('') }]
    await expect
      .element(page.getByTestId('elp-unplayable'))
      .toHaveTextContent(/^old\.avi can’t be played here/)
  })

  test('calls no film unplayable because it is slow', async () => {
    // Replaces setTimeout alone; Vue's nextTick runs on promises and goes on working.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    // With the setter doing nothing, the video neither loads nor reports an error, like a very
    // slow source.
    const neverLoads = vi.spyOn(HTMLMediaElement.prototype, 'src', 'set').mockImplementation(() => {})
    // Registered before the checks, so the setter and the timers are restored even when one of
    // them fails.
    onTestFinished(() => {
      neverLoads.mockRestore()
      vi.useRealTimers()
    })
    props.mediaItems = [{ ...film, srcUrl: 'tovu-local://slow' }]
    await nextTick()
    // Twenty seconds pass at once, enough to set off any shorter time limit on loading.
    await vi.advanceTimersByTimeAsync(20_000)
    expect(card('Film').element().querySelector('video')).not.toBeNull() // which tries for as long as it takes
    expect(page.getByTestId('elp-unplayable').elements()).toEqual([])
  })

  test('counts what is being added', async () => {
    const adding = async (...keys: string[]) => {
      props.pendingMedia = keys.map(key => ({ key, name: key }))
      // The status line is read after the panel has rendered the new list.
      await nextTick()
      return page.getByRole('status').elements()[0]?.textContent?.trim()
    }
    expect(await adding('a', 'b', 'c')).toBe('Adding 0 of 3…')
    // A key that disappears counts as done while the total stays: a is gone, so 1 of 3.
    expect(await adding('b', 'c')).toBe('Adding 1 of 3…')
    // New keys start the count again from what is pending: b, c, d and e make 0 of 4.
    expect(await adding('b', 'c', 'd', 'e')).toBe('Adding 0 of 4…')
    expect(await adding()).toBeUndefined()
    // An empty list removes the status line, and the next file begins a count of its own.
    expect(await adding('f')).toBe('Adding 0 of 1…')
  })
})

test('titles, shapes and effects are added from their tabs', async () => {
  const comp = compWith([{ id: 'M1', startMs: 0, durationMs: 2000 }])
  await page.getByTestId('elp-tab-text').click()
  await page.getByTestId('elp-text-caption').click()
  await page.getByTestId('elp-tab-shapes').click()
  await page.getByTestId('elp-shape-glass').click()
  await page.getByTestId('elp-tab-effects').click()
  // The click is forced past the disabled card, and the list below shows that no ApplyFx came of
  // it.
  await page.getByTestId('elp-fx-fade').click({ force: true }) // no clip is selected
  expect(events).toEqual([
    ['AddText', 'caption'],
    ['AddShape', 'glass'],
  ])

  // Selecting a clip on the main layer makes the same effect usable.
  Object.assign(props, { fxKind: 'main', fxClip: clipOf(comp, 'M1') })
  await page.getByTestId('elp-fx-search').fill('fade')
  await page.getByRole('radio', { name: 'Out' }).click()
  await page.getByTestId('elp-fx-fade').click()
  // The choice of Out travels with the request as the direction parameter.
  expect(events.at(-1)).toEqual(['ApplyFx', { key: 'fade', params: { direction: 'out' } }])
  await page.getByTestId('elp-fx-search').fill('xyzzy')
  await expect.element(page.getByText('Nothing matched')).toBeVisible()
})
