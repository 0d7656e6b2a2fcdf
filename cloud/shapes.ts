import type {
  FastifyBaseLogger,
  FastifyInstance,
  FastifyRequest,
  FastifyTypeProvider,
  RawServerDefault,
} from 'fastify'
import type { IncomingMessage, ServerResponse } from 'node:http'

declare const passes: unique symbol

/** A JSON schema that remembers the type of the values that pass it, so a route states its input once. */
export interface Shape<T> {
  readonly [passes]?: T
  readonly [keyword: string]: unknown
}

export type Passed<S> = S extends Shape<infer T> ? T : never

interface ShapeProvider extends FastifyTypeProvider {
  validator: this['schema'] extends Shape<infer T> ? T : unknown
}

/** The server as the families of endpoints see it: what a handler reads has the type of its shapes. */
export type App = FastifyInstance<
  RawServerDefault,
  IncomingMessage,
  ServerResponse,
  FastifyBaseLogger,
  ShapeProvider
>

export type AnyRequest = Pick<FastifyRequest, 'headers' | 'ip' | 'caller'>

export const text = (limits: { min?: number; max?: number; pattern?: string } = {}): Shape<string> => ({
  type: 'string',
  minLength: limits.min ?? 0,
  maxLength: limits.max ?? 10_000,
  ...(limits.pattern && { pattern: limits.pattern }),
})

/** A whole number as a query string carries it. */
export const digits = text({ min: 1, max: 15, pattern: '^[0-9]+$' })

export const wholeNumber = (limits: { min?: number; max?: number } = {}): Shape<number> => ({
  type: 'integer',
  minimum: limits.min ?? 0,
  maximum: limits.max ?? Number.MAX_SAFE_INTEGER,
})

export const flag: Shape<boolean> = { type: 'boolean' }

/** Any JSON object; what it holds is kept as it came. */
export const anyRecord: Shape<Record<string, unknown>> = { type: 'object' }

export const oneOf = <const T extends string>(...values: T[]): Shape<T> => ({ enum: values })

export const listOf = <T>(items: Shape<T>, max = 10_000): Shape<T[]> => ({
  type: 'array',
  items,
  maxItems: max,
})

const orNull = <T>(shape: Shape<T>): Shape<T | null> => ({ anyOf: [shape, { type: 'null' }] })

type Shapes = Record<string, Shape<unknown>>
type Needed<R extends Shapes> = { [K in keyof R]: Passed<R[K]> }
type MayLack<O extends Shapes> = { [K in keyof O]?: Passed<O[K]> | null }

/** An object with fields that it must have and fields that may be absent or null; others are let through unread. */
export function fields<R extends Shapes, O extends Shapes = Record<never, never>>(
  needed: R,
  optional?: O,
): Shape<Needed<R> & MayLack<O>> {
  const mayLack = Object.entries(optional ?? {}).map(([name, shape]) => [name, orNull(shape)])
  return {
    type: 'object',
    required: Object.keys(needed),
    properties: { ...needed, ...Object.fromEntries(mayLack) },
  }
}
