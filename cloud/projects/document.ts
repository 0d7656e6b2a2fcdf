/*
 * Turns a stored project file into a checked document and finds what a composition refers to.
 * readDocument loads the text and parseDocument validates it and fills gaps, so callers get one
 * shape. The functions at the end work on a bare composition without touching storage.
 */
import { readFile } from 'node:fs/promises'
import type { Cloud } from '../cloud'
import { type FileRow, findFile } from '../files/records'
import { Refusal } from '../refusal'
import { digestOf } from '../secrets'
import { fields, listOf, type Passed, text, wholeNumber } from '../shapes'

export const mediaRefs = listOf(
  fields({ orgFileId: text() }, { displayName: text(), mimeType: text(), sizeBytes: wholeNumber() }),
)
export type MediaRef = Passed<typeof mediaRefs>[number]

type JsonRecord = Record<string, unknown>

/** What a project file holds. The composition is kept exactly as the editor sent it. */
export interface ProjectDocument {
  format: 'tovu-mallo-project'
  version: 1
  projectName: string
  exportSettings: JsonRecord
  mediaRefs: MediaRef[]
  composition: JsonRecord
}

export const newDocument = (content: Omit<ProjectDocument, 'format' | 'version'>): ProjectDocument => ({
  format: 'tovu-mallo-project',
  version: 1,
  ...content,
})

/**
 * When reading or parsing fails, the row is looked up again. A different blob means the caller's
 * row was out of date, so reading starts over with the new one. With the same blob or no row the
 * failure is final, and a blob that is gone counts as a damaged project.
 */
export async function readDocument(cloud: Cloud, file: FileRow): Promise<ProjectDocument> {
  try {
    return parseDocument(await readFile(cloud.blobs.pathOf(file.blob), 'utf8'))
  } catch (error) {
    const latest = findFile(cloud, file.workspaceId, file.id)
    if (!latest || latest.blob === file.blob) throw isMissing(error) ? damaged() : error
    return readDocument(cloud, latest) // a save replaced the file just now
  }
}

/**
 * A wrong format or composition refuses the file, and so does a version other than 1. A name,
 * settings or refs of the wrong type get defaults instead, and other top-level keys are dropped.
 */
export function parseDocument(content: string): ProjectDocument {
  const document = parsed(content)
  if (!isRecord(document) || document.format !== 'tovu-mallo-project' || !isRecord(document.composition))
    throw damaged()
  if (document.version !== 1)
    throw new Refusal(422, 'That project was saved by a newer version of Tovu-Mallo.')
  return newDocument({
    projectName: typeof document.projectName === 'string' ? document.projectName : 'Untitled video',
    exportSettings: isRecord(document.exportSettings) ? document.exportSettings : {},
    mediaRefs: Array.isArray(document.mediaRefs) ? document.mediaRefs.filter(isMediaRef) : [],
    composition: document.composition,
  })
}

const damaged = () => new Refusal(422, 'That file is not a Tovu-Mallo project, or it is damaged.')

const isMissing = (error: unknown) => error instanceof Error && 'code' in error && error.code === 'ENOENT'

function parsed(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    // Null fails isRecord, so broken JSON ends in the same refusal as a wrong format.
    return null
  }
}

const isRecord = (value: unknown): value is JsonRecord =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

const isMediaRef = (value: unknown): value is MediaRef =>
  isRecord(value) && typeof value.orgFileId === 'string'

/** The same for equal compositions, whatever the order of their keys. */
export function contentHashOf(composition: JsonRecord): string {
  // The replacer sorts nested records too, while lists keep their order. {b: 1, a: 2} and {a: 2,
  // b: 1} both hash as {"a":2,"b":1}.
  return digestOf(
    JSON.stringify(composition, (_key, value: unknown) => (isRecord(value) ? sorted(value) : value)),
  )
}

const sorted = (record: JsonRecord): JsonRecord =>
  Object.fromEntries(Object.entries(record).sort(([a], [b]) => (a < b ? -1 : 1)))

/** Every workspace file that a composition speaks of, music tracks and the originals of cleaned voices too. */
export function filesNamedIn(composition: JsonRecord): Set<string> {
  const found = new Set<string>()
  // JSON.stringify serves as a tree walk here and its text is thrown away. Returning the value
  // unchanged makes it descend further. A value of music:abc is collected as abc.
  JSON.stringify(composition, (key, value: unknown) => {
    if (/orgFileId$/i.test(key) && typeof value === 'string') found.add(value.replace(/^music:/, ''))
    return value
  })
  return found
}

/** The media a composition's clips and shelf use, for a copy that comes without a list of its own. */
export function mediaRefsOf({ clips, shelf }: JsonRecord): MediaRef[] {
  const holders = [clips, shelf].flatMap(list => (Array.isArray(list) ? list.filter(isMediaRef) : []))
  const refs = new Map<string, MediaRef>()
  for (const { orgFileId, ...holder } of holders as (MediaRef & { label?: string })[]) {
    // The first holder of an id wins, so a clip's label goes before that of the shelf.
    if (!orgFileId || /^(music|local):/.test(orgFileId) || refs.has(orgFileId)) continue
    refs.set(orgFileId, {
      orgFileId,
      displayName: holder.label ?? 'clip',
      mimeType: holder.mimeType ?? 'video/mp4',
    })
  }
  return [...refs.values()]
}
