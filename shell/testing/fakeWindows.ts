/*
 * Doubles for the window runtime that live in memory, so tests of window code need no browser.
 * `openWindow` adds each window to `windows`; pushes and focus calls end up in that window's
 * `heard`, and closing one emits 'closed' on the runtime it came from.
 */
import { EventEmitter } from 'node:events'
import type {
  AppWindow,
  Area,
  Display,
  Runtime,
  RuntimeEvents,
  WindowOptions,
  WindowState,
} from '../../platform/types'

/** A window without a browser; `heard` lists what it was told. */
export class FakeWindow implements AppWindow {
  readonly heard: unknown[][] = []
  closed = false
  bounds: Area
  current: WindowState

  constructor(
    readonly id: string,
    private readonly runtime: FakeRuntime,
    options: WindowOptions = {},
  ) {
    this.bounds = options.bounds ?? { x: 0, y: 0, width: 1200, height: 800 }
    this.current = options.state ?? 'normal'
  }

  normalBounds = async () => this.bounds
  setBounds = async (bounds: Area) => void (this.bounds = bounds)
  state = async () => this.current
  setState = async (state: WindowState) => void (this.current = state)
  focus = async () => void this.heard.push(['focus'])
  capturePage = async () => null
  close = async () => {
    this.closed = true
    // Taken off the list before the event, so listeners find only the windows that remain.
    this.runtime.windows.splice(this.runtime.windows.indexOf(this), 1)
    this.runtime.emit('closed', this)
  }
}

/** The part of the window runtime that editor windows use. */
export class FakeRuntime extends EventEmitter<RuntimeEvents> {
  readonly windows: FakeWindow[] = []
  screens = [display({ x: 0, y: 0, width: 1920, height: 1080 })]

  async openWindow(options?: WindowOptions): Promise<FakeWindow> {
    const window = new FakeWindow(`w${this.windows.length + 1}`, this, options)
    this.windows.push(window)
    return window
  }

  displays = async () => this.screens
  /**
   * Without a value the entry is `[channel]` alone; null counts as a value and is kept.
   */
  push = (window: FakeWindow, channel: string, value?: unknown) =>
    void window.heard.push(value === undefined ? [channel] : [channel, value])

  /**
   * The cast hides that members of `Runtime` not defined here are undefined when called.
   */
  asRuntime = () => this as unknown as Runtime
}

/**
 * The left edge gives both the id and `primary`, so displays in one test need different `x`. A
 * height of 1080 leaves a work area of 1040.
 */
export const display = (bounds: Area, scaleFactor = 1): Display => ({
  id: `${bounds.x}`,
  label: '',
  bounds,
  workArea: { ...bounds, height: bounds.height - 40 },
  scaleFactor,
  primary: bounds.x === 0,
})
