/*
 * Measures the file manager with 20,000 files and with one very large upload. Sorting and
 * searching run straight on the state in this process, without a browser. Opening and scrolling
 * run in the real application, where the listing request is answered with generated files. The
 * upload sends a 2 GB file through the page and samples the memory of its process until the file
 * is listed.
 */
import { execFileSync } from 'node:child_process'
import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { effectScope, ref, shallowRef } from 'vue'
import { useFileManagerState } from '../editor/files/browsing/useFileManagerState'
import type { SortField } from '../editor/files/browsing/useFileSort'
import { folderPaths, fileRows } from '../editor/files/listing/orgFileRows'
import { withApplication } from './application'
import { percentiles, type Bench, type Figure } from './bench'

const FILES = 20_000

/** As the cloud lists them. */
function manyFiles(count = FILES) {
  const kinds = ['mp4', 'jpg', 'wav', 'md', 'pdf']
  // Multiplying by a prime shuffles the takes without repeating one, because 7919 shares no factor
  // with 20,000. Index 3 gives 23,757 % 20,000, so its name is "Take 3757, scene 3.md". A listing
  // already in order would make the sorts look too cheap.
  return Array.from({ length: count }, (_, index) => {
    const kind = kinds[index % kinds.length]
    return {
      id: `file-${index}`,
      displayName: `Take ${(index * 7919) % count}, scene ${index % 40}.${kind}`,
      mimeType: 'application/octet-stream',
      fileSize: (index * 104_729) % 1_000_000_000,
      streamPath: `/files/${index}`,
      folderId: null,
      createdAt: new Date(1_700_000_000_000 + index * 1000).toISOString(),
    }
  })
}

/** How long a choice takes until the new order is there, in a listing that has just arrived. */
async function sortAndSearch(): Promise<Figure[]> {
  const sorted: number[] = []
  const searched: number[] = []
  const fields: SortField[] = ['size', 'name', 'type', 'date']
  // Every round builds its listing and state anew, so no earlier result can be reused. Twelve
  // rounds give 48 sorts and 36 searches.
  for (let round = 0; round < 12; round++) {
    const scope = effectScope()
    scope.run(() => {
      const files = shallowRef(fileRows(manyFiles(), folderPaths([])))
      const state = useFileManagerState({
        files,
        folders: ref([]),
        realFolderPaths: ref([]),
        folderMeta: ref({}),
      })
      // Vue works out computed values only when they are read, so the list is read before the
      // clock stops. The check also catches a search that matches nothing, which would be quick
      // for the wrong reason.
      const timed = (act: () => void) => {
        const startMs = performance.now()
        act()
        if (state.currentFiles.value.length === 0) throw new Error('No file is left')
        return performance.now() - startMs
      }
      // Builds the first list outside the figures, so that the first sort doesn't pay for it.
      timed(() => undefined)
      for (const field of fields) sorted.push(timed(() => state.setSort(field)))
      for (const text of ['t', 'take 1', 'scene 39'])
        searched.push(timed(() => (state.searchQuery.value = text)))
    })
    // Ends the effects of this round, so that they don't pile up in the next.
    scope.stop()
  }
  return [
    { name: `Files, ${FILES}: sort`, value: percentiles(sorted).median, unit: 'ms', budget: 50 },
    { name: `Files, ${FILES}: search`, value: percentiles(searched).median, unit: 'ms', budget: 50 },
  ]
}

/** From a click until the frame after what it brings is painted. */
async function openAgain(page: Page): Promise<number> {
  // Leaves for another tab first, so that the click below has to bring the files back.
  await page.getByRole('tab', { name: 'Projects' }).click()
  return page.evaluate(async () => {
    // The clock and the click both run inside the page, which keeps the round trip to the test
    // driver out of the time.
    const startMs = performance.now()
    ;[...document.querySelectorAll<HTMLElement>('[role=tab]')].at(-1)?.click()
    while (!document.querySelector('[data-file-id]')) await new Promise(requestAnimationFrame)
    // Callbacks of requestAnimationFrame run before the painting, so stopping the clock there
    // would leave the painting out.
    const { port1, port2 } = new MessageChannel()
    await new Promise(painted => {
      port1.onmessage = painted
      requestAnimationFrame(() => port2.postMessage(null)) // answered right after the frame
    })
    return performance.now() - startMs
  })
}

/** The time between frames while the folder runs past. */
function scrollThrough(page: Page): Promise<number[]> {
  return page.evaluate(async () => {
    const area = document.querySelector('.file-manager-content')
    const frames: number[] = []
    // The first timestamp is only a starting point, so that the first difference spans one real
    // frame.
    let last = await new Promise<number>(requestAnimationFrame)
    for (let step = 0; step < 180; step++) {
      // The first 120 steps move 90 pixels each and the last 60 move 900, so both reading pace and
      // a fast fling are covered.
      area?.scrollBy(0, step < 120 ? 90 : 900)
      const now = await new Promise<number>(requestAnimationFrame)
      frames.push(now - last)
      last = now
    }
    return frames
  })
}

async function browse(page: Page): Promise<Figure[]> {
  await page.getByText('Let’s make something').waitFor()
  // Has to be in place before the tab is opened, or the first listing would come from the cloud.
  await page.route('**/files?*', route => route.fulfill({ json: { files: manyFiles() } }))
  await page.getByRole('tab', { name: 'Cloud files' }).click()
  await page.locator('[data-file-id]').first().waitFor()
  const openings: number[] = []
  for (let time = 0; time < 7; time++) openings.push(await openAgain(page))
  await page.waitForTimeout(500)
  // Of 180 frames the 95th percentile is the 172nd in order, so the eight slowest may be worse
  // than the figure says.
  const frames = percentiles(await scrollThrough(page))
  return [
    {
      name: `Files, ${FILES}: open from the last listing`,
      value: percentiles(openings).median,
      unit: 'ms',
      budget: 300,
    },
    { name: `Files, ${FILES}: frame while scrolling`, value: frames.median, unit: 'ms', budget: 17 },
    { name: `Files, ${FILES}: slow frame while scrolling`, value: frames.p95, unit: 'ms', budget: 34 },
  ]
}

const LARGE_BYTES = 2 * 1024 ** 3

/** Memory of the page's process, the largest of the browser that runs on this data. */
function pageMegabytes(dataDir: string): number {
  // The data folder in the command line tells this browser from others on the machine. ps gives
  // the size in KB at the start of the line, so 204,800 becomes 200 MB.
  const lines = execFileSync('ps', ['-eo', 'rss=,args='], { encoding: 'utf8', maxBuffer: 1e8 }).split('\n')
  const pages = lines.filter(line => line.includes(dataDir) && line.includes('--type=renderer'))
  return Math.max(...pages.map(line => parseInt(line, 10) / 1024))
}

async function uploadLarge(page: Page, dataDir: string): Promise<Figure[]> {
  const path = join(dataDir, 'long take.mov')
  writeFileSync(path, '')
  // Stretches the empty file to its full size without writing any data, so the preparation takes
  // no time.
  truncateSync(path, LARGE_BYTES)
  await page.getByRole('tab', { name: 'Cloud files' }).click()
  // The listing is waited for, so that the memory it needs is already part of the starting value.
  await page.locator('.file-manager-content [data-item]').first().waitFor()
  const before = pageMegabytes(dataDir)
  let most = before
  const startMs = performance.now()
  await page.locator('.file-manager input[type=file]').setInputFiles(path)
  const listed = page.locator('[data-file-id]').waitFor({ timeout: 300_000 })
  // The wait runs beside the loop, which samples about every 100 ms. Measuring only after the
  // upload would miss a peak in the middle.
  let isDone = false
  void listed.finally(() => (isDone = true))
  while (!isDone) {
    most = Math.max(most, pageMegabytes(dataDir))
    await page.waitForTimeout(100)
  }
  await listed
  return [
    { name: 'Upload of 2 GB: more memory in the page', value: most - before, unit: 'MB', budget: 200 },
    { name: 'Upload of 2 GB', value: (performance.now() - startMs) / 1000, unit: 's' },
  ]
}

export const benches: Bench[] = [
  { name: 'files-order', run: sortAndSearch },
  { name: 'files-browse', run: () => withApplication(browse) },
  { name: 'files-upload', run: () => withApplication(uploadLarge) },
]
