import { existsSync } from 'node:fs'
import { release } from 'node:os'
import { join } from 'node:path'
import type {
  CaptureCalls,
  CaptureChoice,
  CaptureKind,
  CaptureSource,
  SystemAudioSupport,
} from '../bridge/capture'
import type { AppWindow } from '../platform/types'
import { fieldsOf, type Answers } from './calls'

/** What a platform lets the shell do about screen recording. */
export interface CapturePlatform {
  /** Null when screens may be recorded, else what the person can do about it. */
  refusal(): string | null
  systemAudio(): SystemAudioSupport
  sources(kinds: readonly CaptureKind[]): Promise<Omit<CaptureSource, 'kind'>[]>
}

/** The browser lists screens and windows in a picker of its own and tells nobody else about them. */
export const browserCapture: CapturePlatform = {
  refusal: () => null,
  systemAudio: () => systemAudioSupport(process.platform, release(), existsSync(soundServerSocket())),
  sources: async () => [],
}

/** Where PulseAudio listens, and PipeWire in its place. */
function soundServerSocket({ PULSE_SERVER, XDG_RUNTIME_DIR }: NodeJS.ProcessEnv = process.env): string {
  const named = PULSE_SERVER?.replace(/^unix:/, '')
  return named || join(XDG_RUNTIME_DIR ?? `/run/user/${process.getuid?.()}`, 'pulse/native')
}

/**
 * @param kernel the system's kernel version; that of macOS 13 is 22
 * @param hasSoundServer on Linux, whether there is one that lets the browser listen to what is played
 */
export function systemAudioSupport(
  platform: string,
  kernel: string,
  hasSoundServer = false,
): SystemAudioSupport {
  if (platform === 'win32') return { ok: true }
  if (platform === 'linux') {
    const reason = 'Recording device audio needs PulseAudio or PipeWire.'
    return hasSoundServer ? { ok: true } : { ok: false, reason }
  }
  if (platform !== 'darwin') {
    return { ok: false, reason: 'Recording device audio is not supported on this platform.' }
  }
  const isRecent = Number.parseInt(kernel, 10) >= 22
  return isRecent ? { ok: true } : { ok: false, reason: 'Recording device audio needs macOS 13 or later.' }
}

/** Lists what can be recorded, and remembers per window what its next recording should take. */
export class CaptureSources {
  readonly #platform: CapturePlatform
  readonly #armed = new WeakMap<AppWindow, CaptureChoice>()

  constructor(platform: CapturePlatform) {
    this.#platform = platform
  }

  readonly answers: Answers<CaptureCalls> = {
    'tovu:capture-sources': async (_from, types) => {
      if (this.#platform.refusal()) return []
      const sources = await this.#platform.sources(wantedKinds(types))
      return sources
        .filter(source => source.name.trim() !== '')
        .map(source => ({ ...source, kind: isScreen(source) ? 'screen' : 'window' }))
    },
    'tovu:prepare-capture': (from, choice) => {
      const refusal = this.#platform.refusal()
      if (refusal) return { ok: false, systemAudio: false, reason: refusal }
      const { sourceId, systemAudio: wanted } = fieldsOf(choice)
      const support = wanted ? this.#platform.systemAudio() : { ok: false }
      this.#armed.set(from, {
        sourceId: typeof sourceId === 'string' ? sourceId : null,
        systemAudio: support.ok,
      })
      return { ok: true, systemAudio: support.ok, ...(support.reason && { reason: support.reason }) }
    },
    'tovu:system-audio-support': () => this.#platform.systemAudio(),
  }

  /** What the window's recording takes: its choice serves once, then the first screen does. Null refuses. */
  async take(
    window: AppWindow,
    wantsAudio: boolean,
  ): Promise<{ sourceId: string; systemAudio: boolean } | null> {
    const armed = this.#armed.get(window)
    this.#armed.delete(window)
    const sources = await this.#platform.sources(['screen', 'window']).catch(() => [])
    const source = sources.find(({ id }) => id === armed?.sourceId) ?? sources.find(isScreen) ?? sources[0]
    return source ? { sourceId: source.id, systemAudio: wantsAudio && armed?.systemAudio === true } : null
  }
}

const isScreen = ({ id }: { id: string }) => id.startsWith('screen:')

function wantedKinds(types: unknown): readonly CaptureKind[] {
  const kinds = ['screen', 'window'] as const
  const wanted = Array.isArray(types) ? kinds.filter(kind => types.includes(kind)) : []
  return wanted.length > 0 ? wanted : kinds
}
