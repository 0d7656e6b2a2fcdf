// @vitest-environment node
import { expect, test, vi } from 'vitest'
import { effectScope, shallowRef, type EffectScope } from 'vue'
import { seededRandom } from '../../model/fx/random'
import type { EditorComposition, SaveSnapshot } from '../../model/types'
import type { LibraryEntry } from '../../services/project/library/libraryEntry'
import { newDevice, openPage, type Page } from '../../services/project/testing/device'
import { startRealCloud, type RealCloud } from '../../services/project/testing/realCloud'
import type { ProjectSaving } from './useProjectSaving'
import type { ProjectSync } from './useProjectSync'

/**
 * A list such as 1,2,3 runs the walk once for each seed.
 */
const seeds = (process.env.TOVU_STEP_SEEDS ?? '39').split(',').map(Number)
const steps = Number(process.env.TOVU_STEPS ?? 80)

/**
 * What happens to a device's requests: cut ones never reach the cloud, refused ones get a 503, and
 * with lost answers the cloud does the work but the device hears of it only about half the time.
 */
type Line = 'good' | 'cut' | 'loses answers' | 'refuses'

/** A project as a list of words, each of which is one edit. */
function projectOf(trackId: string, words: readonly string[]): SaveSnapshot {
  // The word is both id and label, so ['w2', 'w3'] becomes two clips of 1 ms, at 0 and 1, and
  // wordsIn() gets the same words back.
  const clips = words.map((label, index) => ({ id: label, trackId, label, startMs: index, durationMs: 1 }))
  const composition = { width: 1920, height: 1080, fps: 30, tracks: [{ id: trackId, isMain: true }], clips }
  return { composition: composition as unknown as EditorComposition, mediaRefs: [] }
}
const wordsIn = (composition: EditorComposition | null | undefined) =>
  (composition?.clips ?? []).map(({ label }) => label ?? '')

/** One of a person's devices, with the application on it as its host wires it up. */
class Desk {
  line: Line = 'good'
  /** How far its clock is ahead of the cloud's. */
  aheadMs = 0
  /**
   * Outlives the page: a crash replaces the page, while the next one opens on the same device.
   */
  private readonly device = newDevice()
  private page!: Page
  private scope!: EffectScope
  private sync!: ProjectSync
  private drafts!: typeof import('../../services/project/drafts')
  private firstSaves!: typeof import('../../services/project/firstSaves')
  /** What the open editor shows. */
  private editor = { trackId: '', words: [] as string[], number: -1 }

  constructor(
    readonly name: string,
    private readonly cloud: RealCloud,
    private readonly person: Person,
  ) {}

  async start(): Promise<void> {
    // Makes the next shown() read from the session, even if the new page should arrive at the
    // number the old one had.
    this.editor.number = -1
    const { connection } = this.cloud
    // Names the device on each request, so that the stubbed fetch can tell whose line applies.
    const headers = () => ({ ...connection.getAuthHeaders(), 'X-Desk': this.name })
    this.page = await openPage(this.device, { ...connection, getAuthHeaders: headers })
    // Imported here after openPage, because a binding at the top of the file would stay the same
    // through every restart.
    const { useProjectSync } = await import('./useProjectSync')
    this.drafts = await import('../../services/project/drafts')
    this.firstSaves = await import('../../services/project/firstSaves')
    const saving = {
      workspace: shallowRef(this.cloud.orgId),
      // The first call settles which editor is meant, the second builds its snapshot.
      currentSavePayload: () => this.shown()(),
      saveNow: () => this.save(),
      rename: name => this.session.rename(name),
    } as Partial<ProjectSaving> as ProjectSaving
    // Detached, so it lives until crash() stops it.
    this.scope = effectScope(true)
    this.scope.run(() => (this.sync = useProjectSync(saving, () => {})))
  }

  /**
   * Nothing is saved or given back first: what survives is what the device or the cloud already
   * holds.
   */
  crash(): void {
    this.page.kill()
    this.scope.stop()
  }

  get session() {
    return this.page.session
  }
  get isEditing(): boolean {
    return this.session.open.value
  }

  /**
   * Answers a function that yields the project as it is when called. When the session has opened
   * another editor, the words are first read anew from the composition it restored.
   */
  private shown() {
    const { editorNumber, restoredComposition, project } = this.session
    if (this.editor.number !== editorNumber.value) {
      const composition = restoredComposition.value
      const trackId = composition?.tracks[0]?.id ?? `track-${project.value.name.value}`
      this.editor = { trackId, words: wordsIn(composition), number: editorNumber.value }
    }
    // Holds this editor's own object. Later edits change that object and so reach a save already
    // queued, while opening another project makes a new one, so the queued save can't pick up
    // foreign words.
    const { editor } = this
    return () => projectOf(editor.trackId, editor.words)
  }

  async save(): Promise<void> {
    this.session.queueSave(this.cloud.orgId, this.shown())
    await this.session.flushSave(this.cloud.orgId)
  }

  begin(projectName: string): void {
    this.session.openBlank({ projectName, width: 1920, height: 1080, fps: 30 })
  }

  async edit(word: string): Promise<void> {
    // Brings the words up to date with the open editor first; otherwise the new word would join
    // those of the project before.
    this.shown()
    this.editor.words = [...this.editor.words, word]
    this.session.queueSave(this.cloud.orgId, this.shown())
    await this.session.vaultNow()
  }

  async entries(): Promise<readonly LibraryEntry[]> {
    const library = this.page.useProjectLibrary()
    await library.refresh()
    return library.entries.value.filter(({ kind }) => kind === 'project')
  }

  /** What the application does by itself at home. */
  async sendDrafts(): Promise<void> {
    const { orgId } = this.cloud
    if (!this.isEditing) await this.session.flushSave(orgId)
    await this.firstSaves.deleteLandedDrafts(orgId)
    await this.drafts.sendDrafts(orgId, () => this.page.useProjectLibrary().ensureRoot())
  }

  /** Answers whether it is open. */
  async open({ id, name }: LibraryEntry): Promise<boolean> {
    const { projectOf: fileOf } = await import('../../services/project/keptKeys')
    await this.session.openProject(this.cloud.orgId, fileOf(id), name)
    // Another device holds the project, so it is opened a second time, now taking it over.
    const held = this.session.heldElsewhere.value
    if (held) {
      this.session.heldElsewhere.value = null
      await this.session.openProject(this.cloud.orgId, held.fileId, name, { takeover: true })
    }
    if (!this.isEditing) return false
    await this.sync.checkVault()
    return true
  }

  /** Of both copies while a person is asked which to keep. */
  wordsSeen(): string[] {
    const choice = this.sync.choice.value
    return [
      ...wordsIn(this.shown()().composition),
      ...wordsIn(choice?.held),
      ...wordsIn(choice?.cloud.composition),
    ]
  }

  /** Settles what a person is asked, and tells them which edits that gives up. */
  async answerQuestions(random: () => number): Promise<string> {
    await new Promise(resolve => setTimeout(resolve, 20)) // the comparison with the cloud runs by itself
    const choice = this.sync.choice.value
    const { saveRight } = this.session
    if (choice) {
      const mine = wordsIn(this.sync.heldOf(choice))
      const theirs = wordsIn(choice.cloud.composition)
      const keepsMine = random() < 0.5
      const [kept, given] = keepsMine ? [mine, theirs] : [theirs, mine]
      // Only what the kept copy lacks is given up: with w1 and w2 kept against w1 and w3, that is
      // w3.
      this.person.giveUp(given.filter(word => !kept.includes(word)))
      await (keepsMine ? this.sync.keepThisDevicesCopy() : this.sync.keepCloudVersion())
      return `keeps ${keepsMine ? 'this device’s' : 'the cloud’s'} copy`
    }
    if (saveRight.value.is === 'lost') {
      if (random() < 0.5) await this.close()
      else await this.session.reclaim(this.cloud.orgId)
      return 'reclaims or closes'
    }
    if (saveRight.value.is === 'gone') {
      if (random() < 0.5) await this.close()
      else {
        // The copy takes the same name, so one more project of that name is allowed from here on.
        this.person.goesOnAnew(this.session.projectName.value)
        await this.session.keepAsNew()
      }
      return 'keeps as new or closes'
    }
    // Empty means that nothing was asked, and the turn goes on to an act of its own.
    return ''
  }

  async close(): Promise<void> {
    await this.session.leave()
    // Over a bad line the project is not given back, so the other device can meet one that is
    // still held.
    if (this.line !== 'good') return
    await this.session.giveBack(() => false)
  }

  async delete(entry: LibraryEntry): Promise<string | null> {
    return this.page.useProjectLibrary().remove([entry])
  }
}

/**
 * Taken before the spy is set, or the mocked clock would call itself.
 */
const realNow = Date.now

/** Uses two devices in turn, and remembers every edit. */
class Person {
  /** Every edit, with the name of its project. */
  private readonly words = new Map<string, string>()
  /** How many projects of a name there may be. */
  private readonly names = new Map<string, number>()
  private readonly desks: Desk[]
  /**
   * Both devices run in one process and share Date.now, so this takes the offset of whichever one
   * has the turn.
   */
  private aheadMs = 0
  /**
   * Numbers edits and projects alike, so no two share a name: P1, then w2.
   */
  private count = 0

  constructor(
    private readonly cloud: RealCloud,
    private readonly random: () => number,
  ) {
    this.desks = ['desk', 'laptop'].map(name => new Desk(name, cloud, this))
  }

  async begin(): Promise<void> {
    const beyond = globalThis.fetch
    vi.stubGlobal('fetch', async (...[input, init]: Parameters<typeof fetch>) => {
      const name = new Headers(init?.headers).get('X-Desk')
      // A request that names neither device has a good line, whatever state the devices are in.
      const line = this.desks.find(desk => desk.name === name)?.line ?? 'good'
      if (line === 'cut') throw new TypeError('No connection')
      if (line === 'refuses') return Response.json({ error: 'Not now' }, { status: 503 })
      const answer = await beyond(input, init)
      // Thrown after the cloud has answered, so the change may be made there although the device
      // believes it failed.
      if (line === 'loses answers' && this.random() < 0.5) throw new TypeError('The connection was cut')
      return answer
    })
    vi.spyOn(Date, 'now').mockImplementation(() => realNow() + this.aheadMs)
    for (const desk of this.desks) await desk.start()
  }

  /**
   * These edits are no longer looked for at the end.
   */
  giveUp(words: readonly string[]): void {
    for (const word of words) this.words.delete(word)
  }
  goesOnAnew(name: string): void {
    this.names.set(name, (this.names.get(name) ?? 0) + 1)
  }
  /**
   * Undefined for an empty list in spite of the type, which callers check for. With four entries,
   * 0.5 picks the third.
   */
  private pick<T>(list: readonly T[]): T {
    return list[Math.floor(this.random() * list.length)] as T
  }

  async step(): Promise<string> {
    const desk = this.pick(this.desks)
    this.aheadMs = desk.aheadMs
    const told = desk.isEditing ? await this.inEditor(desk) : await this.atHome(desk)
    return `${desk.name} (${desk.line}): ${told}`
  }

  private async edit(desk: Desk): Promise<string> {
    const word = `w${++this.count}`
    await desk.edit(word)
    // Noted only once the device has put the edit away, since from then on it must not be lost.
    this.words.set(word, desk.session.projectName.value)
    return word
  }

  private async inEditor(desk: Desk): Promise<string> {
    // Questions come first, and settling one uses up the turn.
    const asked = await desk.answerQuestions(this.random)
    if (asked) return asked
    // Repeats are weights: three turns in eight are edits.
    const act = this.pick(['edit', 'edit', 'edit', 'save', 'save', 'close', 'crash', 'line'])
    if (act === 'edit') return `edits ${desk.session.projectName.value}: ${await this.edit(desk)}`
    if (act === 'save') await desk.save()
    if (act === 'close') await desk.close()
    // Saving and closing are done by now; this returns their name for the log, and crashes or
    // changes the line for the other two.
    return this.anywhere(desk, act)
  }

  private async anywhere(desk: Desk, act: string): Promise<string> {
    if (act === 'crash') {
      desk.crash()
      await desk.start()
    }
    if (act !== 'line') return act
    desk.line = this.pick<Line>(['good', 'good', 'cut', 'loses answers', 'refuses'])
    // On time for half of the draws, otherwise an hour ahead or behind.
    desk.aheadMs = this.pick([0, 0, 3_600_000, -3_600_000])
    return `from now on ${desk.line}, clock ${desk.aheadMs / 1000}`
  }

  private async atHome(desk: Desk): Promise<string> {
    const act = this.pick(['begin', 'open', 'open', 'open', 'send', 'delete', 'restore', 'line', 'crash'])
    if (act === 'begin') {
      const name = `P${++this.count}`
      this.names.set(name, 1)
      desk.begin(name)
      return `begins ${name}: ${await this.edit(desk)}`
    }
    if (act === 'send') await desk.sendDrafts()
    // The bin is reached through the cloud itself, so the line of the device plays no part.
    if (act === 'restore') return `restores ${await this.restore(this.pick(await this.binned()))}`
    if (act !== 'open' && act !== 'delete') return this.anywhere(desk, act)
    const entries = await desk.entries()
    // Doubles are counted only over a good line.
    if (desk.line === 'good') this.expectNoDoubles(entries)
    const entry = this.pick(entries)
    if (!entry) return 'sees nothing'
    if (act === 'open') return `opens ${entry.name}: ${await desk.open(entry)}`
    const failure = await desk.delete(entry)
    this.goesOnAnew(entry.name) // on the device that had yet to save it, beside what comes back from the bin
    // A draft never reached the bin, so its edits are gone by choice. All words noted under its
    // name are given up.
    if (!failure && entry.isDraft)
      this.giveUp([...this.words].flatMap(([word, name]) => (name === entry.name ? word : [])))
    return `deletes ${entry.name}${entry.isDraft ? ', only here' : ''}: ${failure}`
  }

  /**
   * A project begun once may be listed once; each deletion or copy under its name allows one more.
   */
  private expectNoDoubles(entries: readonly Pick<LibraryEntry, 'name'>[]): void {
    for (const [name, most] of this.names)
      expect(entries.filter(entry => entry.name === name).length, name).toBeLessThanOrEqual(most)
  }

  private async binned(): Promise<{ id: string; displayName: string }[]> {
    const bin = await this.cloud.ask<{ files: { id: string; displayName: string }[] }>(
      'GET',
      '/files/recycle-bin',
    )
    return bin.files.filter(({ displayName }) => displayName.endsWith('.tmvx'))
  }
  private async restore(file: { id: string; displayName: string } | undefined): Promise<string> {
    if (file) await this.cloud.ask('POST', `/files/${file.id}/restore`, {})
    return file?.displayName ?? 'nothing'
  }

  /** With good lines, and everything back from the bin, every edit is somewhere to be seen. */
  async findEverything(): Promise<void> {
    this.aheadMs = 0
    for (const desk of this.desks) {
      desk.line = 'good'
      if (desk.isEditing) await desk.close()
    }
    // Deleted projects count as well, since their edits were never given up.
    for (const file of await this.binned()) await this.restore(file)
    const seen = new Set<string>()
    for (const desk of this.desks) {
      // A restart empties the memory, so what is seen next must come from the device or the cloud.
      // Drafts are sent before the projects are listed.
      desk.crash()
      await desk.start()
      await desk.sendDrafts()
      for (const entry of await desk.entries()) {
        expect(await desk.open(entry), `${desk.name} opens ${entry.name}`).toBe(true)
        for (const word of desk.wordsSeen()) seen.add(word)
        desk.crash() // the questions stay for the other one
        await desk.start()
      }
    }
    // On failure this shows each lost word with the name of its project.
    expect([...this.words].filter(([word]) => !seen.has(word))).toEqual([])
    const { files } = await this.cloud.ask<{ files: { displayName: string }[] }>(
      'GET',
      '/files?recursive=true',
    )
    this.expectNoDoubles(files.map(({ displayName }) => ({ name: displayName.replace('.tmvx', '') })))
  }
}

// The seed decides the choices of the walk and which answers are lost, so a failing one can be run
// again by its number.
test.each(seeds)('whatever fails, no edit is lost between two devices, seed %i', async seed => {
  const person = new Person(await startRealCloud(), seededRandom(seed))
  await person.begin()
  const walked: string[] = []
  try {
    // A turn is noted after it has finished, so if one throws, the last line of the log is the
    // turn before it.
    while (walked.length < steps) walked.push(await person.step())
    await person.findEverything()
  } catch (error) {
    console.log(walked.join('\n'))
    throw error
  } finally {
    // Puts the real clock back for the next seed.
    vi.restoreAllMocks()
  }
})
