/**
 * What the window runtime puts into every application window before the page's own scripts, as
 * `window.__tovuHost`. The typed calls of the bridge are built from it.
 *
 * Arguments and answers are JSON data; byte arrays may stand anywhere in them. A `Blob` or `File` in an
 * argument arrives as its bytes, without passing through the page's memory.
 */
export interface PageHost {
  /** Asks the shell. A value that cannot be sent throws at once; a failed handler rejects with its message. */
  call(method: string, args: readonly unknown[]): Promise<unknown>
  /** Listens to what the shell pushes to this window. Returns the function that stops exactly this listener. */
  on(channel: string, listen: (value: unknown) => void): () => void
  /** Keeps dropped or picked files until the shell reads their paths; send the key it answers as an argument. */
  park(files: readonly Blob[]): string
  /** Values the shell had ready when this page loaded. */
  readonly startValues: Readonly<Record<string, unknown>>
}

/** The `pagehide` before the shell closes a window: the page stays until the work it names is done. */
export interface LeaveEvent extends Event {
  /** Missing when the browser itself ends the page. */
  waitUntil?(work: Promise<unknown>): void
}

/** The name of the global that holds it. Only application windows have it: no panel, frame or foreign page does. */
export const pageHostName = '__tovuHost'
