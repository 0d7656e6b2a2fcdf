/*
 * Walks two people at random through one running application and checks after each move between
 * screens that they see their own projects and titles. SharedComputer keeps its own record of what
 * must exist, one map of project names and title counts per person, and compares the window with
 * it. Each step picks an action that fits the current screen, so the record of the open project,
 * the person and the line must follow the window exactly. At the end each person's projects are
 * opened once more. The seed makes the choices repeatable.
 */
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { seededRandom } from '../editor/model/fx/random'
import { startApp, type RunningApp } from './app'
import { cloudOf, routeNow } from './cloud'
import { newProject, tilesInPlace } from './project'
import { signOut, signUp } from './people'

const seeds = (process.env.TOVU_STEP_SEEDS ?? '1').split(',').map(Number)
const steps = Number(process.env.TOVU_STEPS ?? 16)

/** An edit may be missing after a crash that comes sooner; beyond it, time for a busy machine. */
const safeAfterMs = 400 + 200

const mira = { firstName: 'Mira', lastName: 'Lind', email: 'mira@example.com', password: 'Abcdefg1!' }
/**
 * The exact name matters, because Project 1 would otherwise match Project 10 as well.
 */
const tile = (page: Page, name: string) => page.getByRole('option', { name, exact: true })
const clips = (page: Page) => page.locator('[data-testid^="etl-clip-"]')
const homeShown = (page: Page) => page.getByRole('button', { name: 'New project' }).first().waitFor()

/** One computer that two people use in turn, over a line that comes and goes. */
class SharedComputer {
  private app!: RunningApp
  private isOffline = false
  private person: 'owner' | 'mira' = 'owner'
  private open: string | null = null
  /** How many titles each project has, for each person. */
  private readonly projects = { owner: new Map<string, number>(), mira: new Map<string, number>() }
  /**
   * Counts for both people together, so no name is used twice and a project shown to the wrong
   * person stands out.
   */
  private count = 0

  constructor(private readonly random: () => number) {}

  /**
   * The application starts with the owner signed in. Signing out and making a second account
   * leaves mira at the home screen, and the owner is reached later through the Continue button.
   */
  async begin(): Promise<void> {
    this.app = await startApp()
    const { page } = this.app
    const cloud = cloudOf(this.app)
    await homeShown(page)
    await signOut(page)
    await signUp(page, mira)
    await page.keyboard.type(cloud.codeFor(mira.email))
    await homeShown(page)
    this.person = 'mira'
  }

  /**
   * Read anew at each use, since a crash replaces the application and its page.
   */
  private get page(): Page {
    return this.app.page
  }
  private get own(): Map<string, number> {
    return this.projects[this.person]
  }

  async step(): Promise<string> {
    // An action under two names is twice as likely. With crash there are five entries, so a title
    // is added in two of five steps in the editor.
    const inEditor = { title: this.addTitle, title2: this.addTitle, close: this.close, line: this.switchLine }
    const atHome = { start: this.start, start2: this.start, openOne: this.openOne, change: this.changePerson }
    const choices = Object.entries(
      this.open ? { ...inEditor, crash: this.crash } : { ...atHome, crash: this.crash },
    )
    const [name = '', act] = choices[Math.floor(this.random() * choices.length)] ?? []
    // The action is called without its object. That works because the actions are arrow functions
    // held in fields, which keep their own this.
    await act?.()
    // The person and the line are read after the action, so a change of person is logged under the
    // one who came.
    return `${this.person}: ${name}${this.isOffline ? ' (offline)' : ''}`
  }

  private readonly start = async () => {
    const name = `Project ${++this.count}`
    await this.page.setViewportSize({ width: 1280, height: 800 })
    await newProject(this.page, name)
    this.open = name
    this.own.set(name, 0)
    await this.addTitle()
  }

  private readonly addTitle = async () => {
    const { page, open } = this
    if (!open) return
    const titles = (this.own.get(open) ?? 0) + 1
    await page.getByTestId('elp-tab-text').click()
    await page.getByTestId('elp-text-title').click()
    await expect.poll(() => clips(page).count()).toBe(titles)
    // The record grows only once the title is on the timeline. The wait after it gives the title
    // time to be stored, because the next step may be a crash and the record allows no loss.
    this.own.set(open, titles)
    await page.waitForTimeout(safeAfterMs)
  }

  private readonly close = async () => {
    await this.page.getByTestId('ave-close').click()
    await tile(this.page, this.open ?? '').waitFor()
    this.open = null
    await this.seeOwnAlone()
  }

  private readonly openOne = async () => {
    const names = [...this.own.keys()]
    const name = names[Math.floor(this.random() * names.length)]
    // Without a line this step does nothing, though it still counts as a step.
    if (name && !this.isOffline) await this.lookInto(name)
  }

  private async lookInto(name: string): Promise<void> {
    const { page } = this
    await tilesInPlace(page)
    await tile(page, name).dblclick()
    await page.getByTestId('ave-project-name').waitFor()
    const recovered = page.getByTestId('veh-recovery-accept')
    // Two outcomes are fine: the window offers a recovered copy, or all titles are there already.
    // Waiting for only one of them would hang on the other.
    await expect
      .poll(async () => (await recovered.isVisible()) || (await clips(page).count()) === this.own.get(name))
      .toBe(true)
    if (await recovered.isVisible()) await recovered.click()
    // Checked again after a recovery, which must bring back exactly the recorded number of titles.
    await expect.poll(() => clips(page).count(), { message: name }).toBe(this.own.get(name))
    this.open = name
  }

  private readonly switchLine = async () => {
    this.isOffline = !this.isOffline
    // Only project, file and folder requests are cut. Signing in and out uses other addresses, so
    // people can still change places while offline.
    const work = /\/organizations\/[^/]+\/(video-editor|files|folders)/
    if (this.isOffline) await routeNow(this.page, work, route => route.abort())
    else await this.page.unrouteAll({ behavior: 'ignoreErrors' })
  }

  private readonly crash = async () => {
    await this.app.kill()
    this.app = await startApp({ dataDir: this.app.dataDir })
    await this.page.setViewportSize({ width: 1280, height: 800 })
    // The blocked requests belonged to the page that was killed. The new page has none, so the
    // line counts as restored.
    this.isOffline = false
    this.open = null
    await homeShown(this.page)
    await this.seeOwnAlone()
  }

  private readonly changePerson = async () => {
    const { page } = this
    await signOut(page)
    if (this.person === 'mira') await page.getByRole('button', { name: /^Continue as / }).click()
    else {
      await page.getByLabel('Email').fill(mira.email)
      await page.getByLabel('Password', { exact: true }).fill(mira.password)
      await page.keyboard.press('Enter')
    }
    this.person = this.person === 'mira' ? 'owner' : 'mira'
    await homeShown(page)
    await this.seeOwnAlone()
  }

  /** Every project of this person, each once, and nobody else's. */
  private async seeOwnAlone(): Promise<void> {
    const names = () => this.page.locator('.tv-home .tile b').allInnerTexts()
    // Both sides are sorted lists, not sets, so a project shown twice fails as surely as a missing
    // or foreign one.
    await expect.poll(async () => (await names()).sort()).toEqual([...this.own.keys()].sort())
  }

  async findEverything(): Promise<void> {
    // The line must be back before anything is opened, and an open project closed, because
    // lookInto starts at the home screen.
    if (this.isOffline) await this.switchLine()
    if (this.open) await this.close()
    // Each round ends with a change of person, so two rounds look through both collections.
    for (let round = 0; round < 2; round++) {
      for (const name of this.own.keys()) {
        await this.lookInto(name)
        await this.close()
      }
      await this.changePerson()
    }
  }
}

test.each(seeds)('two people lose and mix nothing on one computer, seed %i', async seed => {
  const computer = new SharedComputer(seededRandom(seed))
  await computer.begin()
  const walked: string[] = []
  try {
    // The log is also the counter. A failing step is not in it, so the last entry printed is the
    // step before the failure.
    while (walked.length < steps) walked.push(await computer.step())
    await computer.findEverything()
  } catch (error) {
    console.log(walked.join('\n'))
    throw error
  }
})
