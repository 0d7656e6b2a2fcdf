/*
 * Lets two devices of one account work on the same project in random steps, then checks that both
 * and the cloud end with the same clips. A device first waits until its window rests, reads which
 * view it shows, and picks one of the actions that view allows. Three sets of clip ids carry the
 * proof: what each device has, what was ever seen on one, and what somebody gave up by choosing
 * the other copy. When the steps are over, both devices settle in turn, and each clip seen must be
 * in the project or among those given up.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { seededRandom } from '../editor/model/fx/random'
import type { RunningApp } from './app'
import { connectOverHttp, type Assistant } from './assistantClient'
import { routeNow } from './cloud'
import { sharedAccount } from './devices'
import { keptProjects } from './kept'

const seeds = (process.env.TOVU_STEP_SEEDS ?? '2').split(',').map(Number)
const steps = Number(process.env.TOVU_STEPS ?? 100)

/** What people do more often than once in a while. */
const weights: Record<string, number> = { edit: 6, open: 5, takeOver: 3, save: 2, connection: 2 }

type Ids = Set<string>
/**
 * The ids of the first set that the second lacks; the order matters. From a, b and c without b and
 * d, a and c remain.
 */
const without = (ids: Ids, others: Ids) => [...ids].filter(id => !others.has(id))

/** What a window asks, or where it stands when it asks nothing. */
type View = 'recovery' | 'takenover' | 'held' | 'editor' | 'home'

/**
 * Reads the whole view in one call inside the page, so the parts of the answer belong to the same
 * moment.
 */
async function viewOf(page: Page): Promise<View | 'busy'> {
  return page.evaluate(() => {
    const isShown = (id: string) => {
      const element = document.querySelector(`[data-testid="${id}"]`)
      // A dialog can stay in the document after it has closed, so it counts only inside an active
      // overlay.
      return element !== null && element.closest('.v-overlay--active') !== null
    }
    if (isShown('epo-dialog') || document.querySelector('.tv-home__body[aria-busy="true"]')) return 'busy'
    // Questions come before the editor, because they lie over it and the editor's element is still
    // there underneath.
    for (const question of ['recovery', 'takenover', 'held'] as const)
      if (isShown(`veh-${question}`)) return question
    if (document.querySelector('[data-testid="ave"]')) return 'editor'
    return document.querySelector('.tv-home') ? 'home' : 'busy'
  })
}

/** One device and the person at it, who answers every question as chance has it. */
class Device {
  app!: RunningApp
  private assistant!: Assistant
  private isOffline = false
  /** The clips of the newest copy that this device has. */
  has: Ids = new Set()

  constructor(
    private readonly start: (dataDir?: string) => Promise<RunningApp>,
    private readonly cloudHas: () => Promise<Ids>,
    private readonly givenUp: Ids,
    private readonly random: () => number,
  ) {}

  async turnOn(): Promise<void> {
    // The first start has no application yet and passes undefined. Later ones pass the directory
    // of the one before, so the device keeps what it had stored.
    this.app = await this.start(this.app?.dataDir)
    this.assistant = await connectOverHttp(this.app.dataDir)
    this.isOffline = false
  }

  /** The same view twice in a row, so that nothing is on its way. */
  async view(): Promise<View> {
    let last: string | null = null
    // Up to 300 looks with 250 ms between them, so about 75 seconds before giving up.
    for (let look = 0; look < 300; look++) {
      const view = await viewOf(this.app.page)
      if (view !== 'busy' && view === last) {
        const isAboutOpenProject = view === 'recovery' || view === 'takenover'
        if (isAboutOpenProject)
          expect(await this.app.page.getByTestId('ave').count(), `${view} over the home screen`).toBe(1)
        return view
      }
      // A busy look is remembered too, so a view seen before and after it does not count as twice
      // in a row.
      last = view
      await this.app.page.waitForTimeout(250)
    }
    throw new Error('The window never comes to rest')
  }

  async step(): Promise<string> {
    const view = await this.view()
    const choices = this.choices(view)
    // Each name is repeated by its weight, and those without one count once. At home that makes
    // open five times, connection twice and kill once, so opening has five chances in eight.
    const names = Object.keys(choices).flatMap(one => Array<string>(weights[one] ?? 1).fill(one))
    const name = names[Math.floor(this.random() * names.length)] ?? ''
    await choices[name]?.()
    // Read only in the editor. While a question is open the old set stays, and that is what
    // keepMine and keepCloud need to tell what this device would lose.
    if ((await this.view()) === 'editor') this.has = await this.shownClips()
    return `${view}: ${name}${this.isOffline ? ' (offline)' : ''}`
  }

  private choices(view: View): Record<string, () => Promise<unknown>> {
    const { page } = this.app
    const press = (id: string) => () => page.getByTestId(id).click()
    if (view === 'held') return { leave: press('veh-held-cancel'), takeOver: press('veh-held-takeover') }
    if (view === 'takenover') {
      return { close: press('veh-takenover-close'), reclaim: press('veh-takenover-reclaim') }
    }
    if (view === 'recovery') {
      return { keepMine: this.keepMine, keepCloud: this.keepCloud, compare: this.compare }
    }
    const anywhere = { connection: this.switchConnection, kill: this.crash }
    if (view === 'home') return { open: this.open, ...anywhere }
    return { edit: this.edit, save: this.save, close: this.close, ...anywhere }
  }

  readonly open = () => this.app.page.getByRole('option', { name: 'Trip', exact: true }).dblclick()
  readonly close = () => this.app.page.getByTestId('ave-close').click()
  readonly save = () => this.app.page.keyboard.press('Control+s')

  readonly edit = async () => {
    const { length } = await this.clips()
    // With three clips the new one starts at 3000 ms, so one-second titles laid one after another
    // do not overlap.
    const title = { content: 'Words', at_ms: length * 1000, duration_ms: 1000 }
    const { clip } = await this.assistant.call<{ clip: { id: string } }>('add_text', title)
    // A crash that comes sooner may take it, and a question that comes up holds it back.
    await expect
      .poll(
        async () =>
          (await keptProjects(this.app)).includes(clip.id) || (await viewOf(this.app.page)) !== 'editor',
      )
      .toBe(true)
  }

  readonly switchConnection = async () => {
    const { page } = this.app
    this.isOffline = !this.isOffline
    // The routes cut off the window's requests to the cloud and leave the application running.
    if (this.isOffline) await routeNow(page, /\/api\/v1\/|__transmit/, route => route.abort())
    else await page.unrouteAll({ behavior: 'ignoreErrors' })
  }

  readonly crash = async () => {
    await this.app.kill()
    await this.turnOn()
  }

  readonly keepMine = async () => {
    // Noted before the click, because afterwards the cloud may already hold this device's copy and
    // the difference would be gone.
    for (const id of without(await this.cloudHas(), this.has)) this.givenUp.add(id)
    await this.app.page.getByTestId('veh-recovery-accept').click()
  }

  readonly keepCloud = async () => {
    // The other way round: clips that only this device has are given up when the cloud's copy is
    // kept.
    for (const id of without(this.has, await this.cloudHas())) this.givenUp.add(id)
    await this.app.page.getByTestId('veh-recovery-keep').click()
  }

  /** Both copies in a window each; one becomes the project, or neither. */
  readonly compare = async () => {
    const { page, context } = this.app
    const opened: Page[] = []
    // Listening starts before the click, so neither of the two windows can open unnoticed.
    context.on('page', window => opened.push(window))
    await page.getByTestId('veh-recovery-compare').click()
    await expect.poll(() => opened.length).toBe(2)
    // There are two windows but three outcomes: 0 and 1 choose one, and 2 finds nothing, so
    // neither copy is taken.
    const chosen = opened[Math.floor(this.random() * 3)]
    if (chosen && !this.isOffline) {
      await chosen.getByTestId('veh-compare-bar').waitFor()
      const isMine = await chosen.getByText('The copy on this device').isVisible()
      const cloud = await this.cloudHas()
      // Worked out before the copy is adopted, while the cloud still has its old clips. Choosing
      // this device's copy gives up what only the cloud has, and the other way round.
      const lost = isMine ? without(cloud, this.has) : without(this.has, cloud)
      await chosen.getByTestId('veh-compare-use').click()
      await chosen.getByTestId('veh-adopt-go').click()
      const done = chosen.getByText('This version is now the project')
      await done.or(chosen.getByText('while you compared')).first().waitFor()
      // If the project changed during the comparison, the copy is not adopted and nothing has been
      // given up, so the clips must still be found at the end.
      if (await done.isVisible()) for (const id of lost) this.givenUp.add(id)
    }
    // An adopted copy's window may have closed itself, so each is asked first. The others run
    // their own leave handlers, and the wait below makes sure they are gone before the next step.
    for (const window of opened) if (!window.isClosed()) await window.close({ runBeforeUnload: true })
    await expect.poll(() => opened.every(window => window.isClosed())).toBe(true)
  }

  /** Opens the project, answers what it asks, and leaves everything saved and closed. */
  async settle(): Promise<Ids> {
    // Settling compares with the cloud, so a device that is still offline is connected first.
    if (this.isOffline) await this.switchConnection()
    // Each turn answers one view and looks again, because an answer can lead to another question.
    // Twelve turns without a saved editor count as a failure.
    for (let turn = 0; turn < 12; turn++) {
      const view = await this.view()
      const { page } = this.app
      if (view === 'home') await this.open()
      else if (view === 'held') await page.getByTestId('veh-held-takeover').click()
      else if (view === 'takenover') await page.getByTestId('veh-takenover-reclaim').click()
      else if (view === 'recovery') await this.keepMine()
      else {
        await this.save()
        const saved = page.getByText(/^Saved/).first()
        await expect
          .poll(async () => (await saved.isVisible()) || (await viewOf(page)) !== 'editor')
          .toBe(true)
        // A question may have come up while saving. The project is then not settled, and the next
        // turn answers it.
        if ((await this.view()) !== 'editor') continue
        // Read before closing, since the clips come from the open project.
        const shown = await this.shownClips()
        await this.close()
        await expect.poll(() => this.view()).toBe('home')
        return shown
      }
      await page.waitForTimeout(500)
    }
    throw new Error('The project never comes to rest')
  }

  private async clips(): Promise<{ id: string }[]> {
    return (await this.assistant.call<{ clips: { id: string }[] }>('describe_project')).clips
  }

  private async shownClips(): Promise<Ids> {
    return new Set((await this.clips()).map(({ id }) => id))
  }
}

test.each(seeds)(
  'two devices agree after any steps, and nothing is lost that nobody gave up, seed %i',
  async seed => {
    const account = await sharedAccount()
    const random = seededRandom(seed)
    const givenUp: Ids = new Set()
    const made: Ids = new Set()
    let projectId = ''
    // Asks the cloud itself and not a window, so it can check what the devices claim. It reads
    // projectId when called, which is why it can be defined before the project exists.
    async function cloudHas(): Promise<Ids> {
      const { body } = await account.ask('POST', `~/video-editor/open-project/${projectId}`, {})
      return new Set((body.data.composition.clips as { id: string }[]).map(({ id }) => id))
    }
    const start = (dataDir?: string) => account.device({ dataDir })
    // Both devices share the set of given-up clips and the random numbers, but each keeps its own
    // data directory.
    const newDevice = () => new Device(start, cloudHas, givenUp, random)
    const devices = [newDevice(), newDevice()] as const
    const composition = { width: 1920, height: 1080, fps: 30, tracks: [], clips: [] }
    const created = await account.ask('POST', '~/video-editor/video-projects', {
      projectName: 'Trip',
      composition,
    })
    projectId = created.body.data.fileId

    await Promise.all(devices.map(device => device.turnOn()))
    const log: string[] = []
    try {
      for (let step = 0; step < steps; step++) {
        const device = devices[random() < 0.5 ? 0 : 1]
        log.push(`${step} ${device === devices[0] ? 'desk' : 'laptop'} ${await device.step()}`)
        // Collected after each step, so a clip seen just once must be accounted for at the end,
        // even if its device lost it later.
        for (const id of device.has) made.add(id)
      }
      log.push('settling')
      const [desk, laptop] = devices
      await desk.settle()
      const onLaptop = await laptop.settle()
      // The desk settles a second time because the laptop may have saved something after the
      // desk's first turn. Only then must both show the same clips.
      expect(await desk.settle()).toEqual(onLaptop)
      expect(await cloudHas()).toEqual(onLaptop)
      // If a, b and c were seen, the laptop ends with a and c, and b was given up, nothing remains
      // and the test passes. A clip in neither set is listed by its id.
      expect(without(made, new Set([...onLaptop, ...givenUp]))).toEqual([])
    } catch (error) {
      console.log(log.join('\n'))
      throw error
    }
  },
)
