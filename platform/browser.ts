import { spawn, type ChildProcess } from 'node:child_process'
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, sep } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { findBrowser } from './findBrowser'
import { connect, type Connection } from './protocol'
import { overPipes, snapFolder } from './snap'

export interface LaunchOptions {
  profile: string
  headless?: boolean
  debugPort?: boolean
  /** The loopback server, and the names under which this browser may reach it. */
  port: number
  hosts: readonly string[]
  /**
   * What listens there, for the browser to hold on to: it outlives a crash of ours by a moment, and if the port were free
   * then, another user of this computer could answer its windows.
   */
  listener?: number | null
  flags?: readonly string[]
}

export interface Browser extends Connection {
  /** Settles when the browser answers. Fails with its reason when it ended instead. */
  readonly started: Promise<void>
  /** Settles when the process has ended: true when of its own accord. */
  readonly exited: Promise<boolean>
  /** Asks the running browser for one more window without tabs. */
  spawnWindow(url: string): void
  /** Closes it, by force when it does not answer. */
  quit(): Promise<void>
}

const quietStart = [
  '--test-type', // hides the warning bar that --host-resolver-rules brings up
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-features=BackgroundResourceFetch', // with it, scripts are parsed anew at every start
  '--enable-features=PulseaudioLoopbackForScreenShare', // a shared screen can bring its sound on Linux too
]
/** Pages work at full rate while covered, and play without a click: an assistant may drive them there. */
const alwaysAwake = [
  '--disable-popup-blocking',
  '--autoplay-policy=no-user-gesture-required',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
]
/** Else the sign-in form raises a "Save password?" bubble, and the browser keeps what people type into forms. */
const preferences = {
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
}
/** Never connect ahead: no request says for whom, so pages of others could knock at this computer's doors. */
const connectAhead = { network_prediction_options: 2 }

/**
 * Starts the browser of this machine on a profile of its own, connected by pipes. It ends by itself when
 * this process dies, since the pipes close then.
 */
export function launch(options: LaunchOptions): Browser {
  const program = findBrowser()
  if (!program) {
    throw new Error('Chromium, Chrome or Edge was not found. Install one, or set TOVU_BROWSER to its path.')
  }
  const snap = snapFolder(program)
  const isShared = !snap || options.profile.startsWith(snap + sep)
  const profile = isShared ? options.profile : join(snap, options.profile)
  prepareProfile(profile)
  const common = [`--user-data-dir=${profile}`, ...quietStart]
  if (process.getuid?.() === 0) common.push('--no-sandbox') // the sandbox refuses to run as root

  const rules = options.hosts.map(host => `MAP ${host}:80 127.0.0.1:${options.port}`).join(', ')
  const [command, ...before] = snap ? ['bash', '-c', overPipes, program] : [program]
  const child = spawn(
    command,
    [
      ...before,
      ...common,
      ...alwaysAwake,
      '--remote-debugging-pipe',
      `--host-resolver-rules=${rules}`,
      ...(options.headless ? ['--headless=new'] : []),
      ...(options.debugPort ? ['--remote-debugging-port=0'] : []),
      ...(options.flags ?? []),
    ],
    { stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe', ...(options.listener ? [options.listener] : [])] },
  )
  const exited = exitOf(child)
  const commands = child.stdio[3] as Writable
  void exited.then(() => commands.destroy())
  const connection = connect(child.stdio[4] as Readable, commands)
  const lastWords = lastWordsOf(child.stderr as Readable)
  const started = connection.send('Browser.getVersion').then(
    () => {},
    async () => {
      const reason = (await exited) ? '' : await lastWords()
      throw new Error(
        `The browser ended at once. ${reason || 'Its profile may be in use, or there is no display.'}`,
      )
    },
  )
  started.catch(() => {}) // for whoever waits for it

  return {
    ...connection,
    started,
    exited,
    spawnWindow(url) {
      spawn(program, [...common, `--app=${url}`], { stdio: 'ignore' }).on('error', () => {})
    },
    async quit() {
      connection.send('Browser.close').catch(() => {})
      const force = setTimeout(() => child.kill('SIGKILL'), 5000)
      await exited
      clearTimeout(force)
    },
  }
}

function exitOf(child: ChildProcess): Promise<boolean> {
  return new Promise(resolve => {
    child.on('exit', code => resolve(code === 0))
    child.on('error', () => resolve(false))
  })
}

/** The end of what a program writes about its troubles, without the places in its code. */
function lastWordsOf(errors: Readable): () => Promise<string> {
  let text = ''
  errors.setEncoding('utf8').on('data', (more: string) => (text = (text + more).slice(-4000)))
  return async () => {
    await Promise.race([finished(errors).catch(() => {}), wait(1000)]) // its helpers may hold on to it
    const lines = text.split('\n').filter(line => line.trim() && !line.includes('/zygote/')) // it outlives the browser
    return lines
      .slice(-2)
      .map(line => line.replace(/^\[[^\]]*\] /, ''))
      .join('\n')
  }
}

function prepareProfile(profile: string): void {
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  rmSync(join(profile, 'DevToolsActivePort'), { force: true }) // whoever waits for it wants the new one
  const file = join(profile, 'Default', 'Preferences')
  const kept = keptPreferences(file)
  if (kept?.net?.network_prediction_options === connectAhead.network_prediction_options) return
  const all = { ...(kept ?? preferences), net: { ...kept?.net, ...connectAhead } }
  writeFileSync(file, JSON.stringify(all), { mode: 0o600 })
}

/** Null for a new profile, and for one whose settings the browser would give up as well. */
function keptPreferences(file: string): { net?: Partial<typeof connectAhead> } | null {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as ReturnType<typeof keptPreferences>
  } catch {
    return null
  }
}
