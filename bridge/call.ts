/**
 * How the page and the shell talk. Each family file lists its calls as `'tovu:channel': (arguments) => answer`
 * and its pushes as `'tovu:channel': payload`; both ends are typed from these two tables.
 */

type AnyCall = (...args: never[]) => unknown

/** A call as the page sees it: the same arguments, the answer promised. Rejects when the shell's handler fails. */
export type Ask<Call extends AnyCall> = (...args: Parameters<Call>) => Promise<ReturnType<Call>>

/** An `Ask` with a listener that hears this window's pushes until the answer arrives. */
export type AskWithProgress<Call extends AnyCall, Event> = (
  ...args: [...Parameters<Call>, onEvent?: (event: Event) => void]
) => Promise<ReturnType<Call>>

export type Unsubscribe = () => void

/** Registers a listener for a push; what it answers removes exactly that listener. */
export type Subscribe<Payload = void> = (fn: (payload: Payload) => void) => Unsubscribe

/** Rectangle in page pixels. */
export interface PageRect {
  x: number
  y: number
  width: number
  height: number
}
