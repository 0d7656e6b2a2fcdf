/*
 * Builds the plain JSON Schema objects with which tools declare their arguments. The small
 * builders nest: fields go into a record, and a choice can be the item of a list. They only
 * describe; nothing here checks arguments against a schema.
 */
import { ASPECT_PRESETS } from '../model/aspects'

/** The few forms of JSON Schema in which tools describe their arguments. */
export type Schema = Record<string, unknown>

/**
 * An empty description is left out like a missing one, and the given schema is copied, not
 * changed.
 */
const described = (schema: Schema, description?: string): Schema =>
  description ? { ...schema, description } : schema

export const text = (description?: string) => described({ type: 'string' }, description)
export const textOrNull = (description?: string) => described({ type: ['string', 'null'] }, description)
export const number = (description?: string) => described({ type: 'number' }, description)
export const flag = (description?: string) => described({ type: 'boolean' }, description)
export const oneOf = (values: readonly string[], description?: string) =>
  described({ type: 'string', enum: [...values] }, description)
export const listOf = (items: Schema, description?: string) =>
  described({ type: 'array', items }, description)

/** A record with these fields and no others. */
export function record(properties: Record<string, Schema>, required: readonly string[] = []): Schema {
  // `required` appears only when a field is required. Spreading `false` adds nothing, so the key
  // is absent otherwise.
  return {
    type: 'object',
    properties,
    ...(required.length > 0 && { required: [...required] }),
    additionalProperties: false,
  }
}

export const keysOf = (entries: readonly { key: string }[]): string[] => entries.map(({ key }) => key)

/** "key (hint), key (hint)", for descriptions. */
export const withHints = (entries: readonly { key: string; hint: string }[]): string =>
  entries.map(({ key, hint }) => `${key} (${hint.toLowerCase()})`).join(', ')

export const ASPECT_GUIDES_SCHEMA = listOf(
  oneOf(keysOf(ASPECT_PRESETS)),
  'Crops of other shapes to mark. Default: those that the project is also built for.',
)
