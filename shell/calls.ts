import type { ShellPushes } from '../bridge/shellCalls'
import type { AppWindow } from '../platform/types'

type AnyCall = (...args: never[]) => unknown

/** The answers to a family of calls. Arguments come from a page: each answer checks its own. */
export type Answers<Calls> = {
  [Channel in keyof Calls]: Calls[Channel] extends AnyCall
    ? (
        from: AppWindow,
        ...args: unknown[]
      ) => ReturnType<Calls[Channel]> | Promise<ReturnType<Calls[Channel]>>
    : never
}

export type PushPayload<Channel extends keyof ShellPushes> = ShellPushes[Channel] extends undefined
  ? []
  : [payload: ShellPushes[Channel]]

/** Tells a window something; a window that is gone hears nothing. */
export type Push = <Channel extends keyof ShellPushes>(
  window: AppWindow,
  channel: Channel,
  ...payload: PushPayload<Channel>
) => void

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

/** The fields of what may not be a record at all. */
export const fieldsOf = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {})

export const textOr = <Fallback>(value: unknown, fallback: Fallback): string | Fallback =>
  typeof value === 'string' ? value : fallback

export const messageOf = (error: unknown): string =>
  (error instanceof Error && error.message) || String(error)
