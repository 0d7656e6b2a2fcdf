/*
 * Measures the editor's services for opening, copying and saving a project of 500 clips, against a
 * local HTTP server and a vault that only acknowledges. run installs the shell with both before it
 * asks for the session, opens two projects in turn and loads the last one into a store. The later
 * measurements edit and save this store through the session. fetch is replaced before the saves
 * and put back at the end.
 */
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { nextTick } from 'vue'
import { CompositionChanges } from '../editor/model/compositionChanges'
import { createCompositionStore, type CompositionStore } from '../editor/model/store'
import { installEditorShell, type ProjectVault } from '../editor/services/editorShell'
import { useEditorSession } from '../editor/services/project/useEditorSession'
import { percentiles, timeMs, type Bench, type Figure } from './bench'

const clipCount = 500
const mediaCount = 40

/** Films with keyframes, a grade and an effect each. */
function longProject() {
  // The clips follow each other on a single track for 500 seconds. The 40 media are used in
  // rotation, so c41 shows f1.
  const clips = Array.from({ length: clipCount }, (_, index) => ({
    id: `c${index}`,
    trackId: 'main',
    sourceType: 'file',
    label: `Clip ${index}`,
    mimeType: 'video/mp4',
    orgFileId: `f${index % mediaCount}`,
    startMs: index * 1000,
    durationMs: 1000,
    inMs: 0,
    volume: 1,
    keyframes: [0, 400, 900].map(atMs => ({ atMs, xPct: 50 + atMs / 100, scale: 1, easing: 'ease-in-out' })),
    color: {
      exposure: 0.2,
      contrast: 0.1,
      saturation: 0,
      temperature: 0,
      tint: 0,
      highlights: 0,
      shadows: 0,
    },
    fx: [{ id: `fx${index}`, type: 'fade', startMs: 0, durationMs: 300, easing: 'linear', params: {} }],
  }))
  return { width: 1920, height: 1080, fps: 30, tracks: [{ id: 'main', kind: 'video', isMain: true }], clips }
}

/** A cloud that answers at once, so that only the editor's own work is measured. */
async function startCloudStub() {
  const media = Array.from({ length: mediaCount }, (_, index) => ({
    orgFileId: `f${index}`,
    streamPath: `/media/${index}`,
    mimeType: 'video/mp4',
  }))
  const project = { projectName: 'Long', composition: longProject(), media }
  // The projects are made into text once, so that a request costs little more than the lookup.
  const answers = new Map(['p0', 'p1'].map(fileId => [fileId, JSON.stringify({ fileId, ...project })]))
  const server = createServer((request, answer) => {
    // The end event comes only when the body has been read, so it is drained even though its
    // content is not used.
    request.resume()
    request.on('end', () => {
      // A path with open-project/p1 gets the text of p1; apart from media, other paths get the
      // short JSON answer.
      if (request.url?.startsWith('/media/')) answer.end('film')
      else
        answer.end(
          answers.get(/open-project\/(\w+)/.exec(request.url ?? '')?.[1] ?? '') ?? '{"contentHash":"next"}',
        )
    })
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const apiBase = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Connections that are kept alive would otherwise hold the server open.
  return { apiBase, close: () => (server.closeAllConnections(), server.close()) }
}

const vault: ProjectVault = {
  write: () => new Promise(resolve => setImmediate(resolve, true)), // the shell answers in a later task
  add: () => new Promise(resolve => setImmediate(resolve, true)),
  read: async () => null,
  revisions: async () => [],
  marker: async () => undefined,
  unclean: async () => [],
  kept: async () => [],
  forget: async () => undefined,
}

async function run(): Promise<Figure[]> {
  const cloud = await startCloudStub()
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase: cloud.apiBase },
    projectVault: vault,
  })
  const session = useEditorSession()
  const realFetch = globalThis.fetch
  try {
    let turn = 0
    const open = await timeMs(20, async () => {
      const fileId = `p${turn++ % 2}` // the one that is open already would only be shown again
      const error = await session.openProject('org', fileId, 'Long')
      if (error || session.projectFileId.value !== fileId)
        throw new Error(error ?? 'The project did not open')
    })
    const comp = createCompositionStore()
    comp.loadComposition(session.restoredComposition.value, session.restoredMediaUrls.value)
    const copies: number[] = []
    for (let copy = 0; copy < 50; copy++) copies.push(await blockedByVaultCopy(comp))
    // From here on the cloud must not work in this thread: it would count as the page being held up.
    globalThis.fetch = () =>
      new Promise(resolve => setImmediate(() => resolve(new Response('{"contentHash":"next"}'))))
    const blocks: number[] = []
    for (let save = 0; save < 30; save++) {
      // Another opacity each time, so that there is a change to save.
      comp.updateClip('c1', { opacity: save / 30 })
      blocks.push(await longestBlockMs(() => saveOnce(comp)))
    }
    const steadyMs = await steadyEditing(comp)
    return [
      { name: 'open a project of 500 clips, services', value: open.median, unit: 'ms', budget: 300 },
      {
        name: 'copy 500 clips to this device, page blocked',
        value: percentiles(copies).median,
        unit: 'ms',
        budget: 10,
      },
      {
        name: 'steady editing of 500 clips, saving per second',
        value: steadyMs,
        unit: 'ms',
        budget: 1,
      },
      {
        name: 'autosave 500 clips, longest block',
        value: percentiles(blocks).median,
        unit: 'ms',
        budget: 10,
      },
    ]
  } finally {
    globalThis.fetch = realFetch
    cloud.close()
  }
}

/** Only the part that runs at once holds the page up. */
async function blockedByVaultCopy(comp: CompositionStore): Promise<number> {
  const session = useEditorSession()
  session.queueSave('org', () => comp.snapshotForSave())
  // The call returns at its first wait, so the time between the two clock readings is the part
  // that blocks. The rest is awaited afterwards, so that it can't reach into the next copy.
  const startMs = performance.now()
  const written = session.vaultNow()
  const blockedMs = performance.now() - startMs
  await written
  return blockedMs
}

async function saveOnce(comp: CompositionStore): Promise<void> {
  const session = useEditorSession()
  session.queueSave('org', () => comp.snapshotForSave())
  await session.flushSave('org')
}

/** What edits without a pause cost the page in copies and saves, for each second: five steps, and a twentieth save. */
async function steadyEditing(comp: CompositionStore): Promise<number> {
  const session = useEditorSession()
  const changes = new CompositionChanges(comp.composition, () => {})
  const steps: number[] = []
  const saves: number[] = []
  // 900 steps go once through the 500 clips and then on to c399. Steps 99, 199 and so on to 899
  // also save, which gives nine samples.
  for (let step = 0; step < 900; step++) {
    comp.updateClip(`c${step % clipCount}`, { opacity: Math.random() })
    // Lets Vue's queued watchers run before the changes are taken. This wait is not part of the
    // step, whose clock starts below.
    await nextTick()
    const startMs = performance.now()
    session.queueSave('org', () => comp.snapshotForSave(), changes.take())
    steps.push(performance.now() - startMs)
    if (step % 100 === 99) saves.push(await busyDuring(() => session.flushSave('org')))
  }
  changes.stop()
  // Steps of 0.1 ms and saves of 6 ms give 5 × 0.1 + 6 / 20 = 0.8 ms for each second.
  return 5 * percentiles(steps).median + percentiles(saves).median / 20
}

/** Processor time of this thread; the stubs' own share is small. */
async function busyDuring(work: () => Promise<void>): Promise<number> {
  // The second reading gives the difference to this one, in microseconds. Idle waiting does not
  // count, as it would by the clock: 4,000 of user and 1,000 of system time make 5 ms.
  const before = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1000
}

/** The longest time during the work in which nothing else could run. */
async function longestBlockMs(work: () => Promise<void>): Promise<number> {
  let longest = 0
  let last = performance.now()
  let isDone = false
  // Each look asks for another in a later turn of the event loop. None can run while the work
  // holds the thread, so a long gap between two looks is a block: looks at 10, 11 and 19 ms give
  // 8.
  const look = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    if (!isDone) setImmediate(look)
  }
  setImmediate(look)
  await work()
  // Ends the chain of looks, which would otherwise go on and keep the process alive.
  isDone = true
  return longest
}

export const benches: Bench[] = [{ name: 'services', run }]
