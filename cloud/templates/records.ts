/*
 * Keeps the templates of a workspace as database rows, with copies of the files they use in the
 * blob store, and offers the built-in starters beside them. A new template goes from the saved
 * project through `withHoles` to a poster, then to copied files, and last to its rows. Starters
 * have no rows: they are prepared once when the module loads. Both kinds pass through
 * `templateRecord`, which reads size, length and slots from the composition.
 */
import type { Cloud } from '../cloud'
import { findFile, type FileRow } from '../files/records'
import { filesNamedIn, readDocument } from '../projects/document'
import { Refusal } from '../refusal'
import { factsOfTemplate, withHoles, type WantedSlot } from './holes'
import { drawPoster, posterOf } from './poster'
import { STARTERS } from './starters'

export interface TemplateRow {
  id: string
  workspaceId: string
  /** Null when that account is gone. */
  authorId: string | null
  slug: string
  name: string
  category: string
  status: 'draft' | 'published'
  /**
   * JSON text, with the wanted clips already turned into slots.
   */
  composition: string
  poster: string
  createdAt: number
}

/** A file that a template brings along: bytes of its own, which stay when the original is deleted. */
interface TemplateMediaRow {
  templateId: string
  /** The original, by which the composition names it. */
  fileId: string
  /**
   * Names the copy in the blob store, not the bytes of the original.
   */
  blob: string
  displayName: string
  mimeType: string
  size: number
}

interface NewTemplate {
  workspaceId: string
  authorId: string
  name: string
  category: string
  slots: WantedSlot[]
}

/** Drafts are their author's until they are published to the workspace. */
export function templatesFor(cloud: Cloud, workspaceId: string, accountId: string): TemplateRow[] {
  // The check for null is needed because SQL finds nothing equal to null: without it, a draft
  // whose author is gone would be shown to nobody.
  return cloud.db.all(
    `SELECT * FROM templates WHERE workspaceId = ?
     AND (status <> 'draft' OR authorId IS NULL OR authorId = ?) ORDER BY createdAt DESC`,
    workspaceId,
    accountId,
  )
}

/** Those that come with the application, the same for every workspace. */
const starters = STARTERS.map(({ slug, name, category, composition, tint }) => ({
  id: `starter-${slug}`,
  slug,
  name,
  category,
  status: 'published' as const,
  composition: JSON.stringify(composition),
  poster: drawPoster(composition, tint),
}))
export const starterRecords = starters.map(templateRecord)

/** A template to make a project of. */
export function usableTemplate(cloud: Cloud, workspaceId: string, id: string) {
  // Starter ids begin with `starter-` and those of rows are UUIDs, so the two can't be confused.
  // An id found in neither place is refused with 404.
  return starters.find(starter => starter.id === id) ?? liveTemplate(cloud, workspaceId, id)
}

export function liveTemplate(cloud: Cloud, workspaceId: string, id: string): TemplateRow {
  const template = cloud.db.get<TemplateRow>(
    'SELECT * FROM templates WHERE id = ? AND workspaceId = ?',
    id,
    workspaceId,
  )
  if (!template) throw new Refusal(404, 'That template no longer exists.')
  return template
}

export const mediaOfTemplate = (cloud: Cloud, { id }: Pick<TemplateRow, 'id'>): TemplateMediaRow[] =>
  cloud.db.all('SELECT * FROM templateMedia WHERE templateId = ?', id)

export function templateRecord(template: Omit<TemplateRow, 'workspaceId' | 'authorId' | 'createdAt'>) {
  const { id, slug, name, category, status, poster } = template
  const { width, height, durationMs, slots } = factsOfTemplate(JSON.parse(template.composition))
  return { id, slug, name, category, status, width, height, durationMs, slots, posterUrl: poster }
}

/** Makes a template of a project as it was last saved. */
export async function createTemplate(cloud: Cloud, project: FileRow, wanted: NewTemplate): Promise<string> {
  const { workspaceId, authorId, name, category, slots } = wanted
  const { composition } = await readDocument(cloud, project)
  // This can refuse the project, so it comes before anything is copied.
  const template = withHoles(composition, slots)
  // Drawn from the project, not the template: holes have lost their `orgFileId` and would give no
  // picture.
  const poster = await posterOf(cloud, workspaceId, composition)
  const id = crypto.randomUUID()
  const media: TemplateMediaRow[] = []
  try {
    // Asked of the template, so footage that was taken out to make a hole isn't copied. A file
    // that can't be found is passed over.
    for (const fileId of filesNamedIn(template)) {
      const file = findFile(cloud, workspaceId, fileId)
      if (!file) continue
      const { displayName, mimeType, size } = file
      const blob = await cloud.blobs.duplicate(file.blob)
      media.push({ templateId: id, fileId, blob, displayName, mimeType, size })
    }
    // Nothing in here waits, so no other request can take the slug between the search for a free
    // one and the insert.
    cloud.db.atOnce(() => {
      cloud.db.insert('templates', {
        id,
        workspaceId,
        authorId,
        slug: freeSlug(cloud, workspaceId, name),
        name,
        category,
        status: 'draft',
        composition: JSON.stringify(template),
        poster,
        createdAt: cloud.now(),
      })
      for (const row of media) cloud.db.insert('templateMedia', { ...row })
    })
  } catch (error) {
    // Without their rows nobody would know of the copies made so far, so they are removed before
    // the error goes on.
    cloud.blobs.remove(media.map(({ blob }) => blob))
    throw error
  }
  return id
}

export function deleteTemplate(cloud: Cloud, template: TemplateRow): void {
  // Read first, as these rows are what tells which blobs belong to the template. The blobs go
  // last, so a deletion that fails leaves them in place.
  const media = mediaOfTemplate(cloud, template)
  cloud.db.run('DELETE FROM templates WHERE id = ?', template.id)
  cloud.blobs.remove(media.map(({ blob }) => blob))
}

function freeSlug(cloud: Cloud, workspaceId: string, name: string): string {
  // Letters and digits of any script count: “Summer & Sea!” becomes `summer-sea`. A name without
  // any becomes `template`.
  const words = name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? ['template']
  const base = words.join('-').slice(0, 60)
  const isTaken = (slug: string) =>
    cloud.db.get('SELECT 1 FROM templates WHERE workspaceId = ? AND slug = ?', workspaceId, slug)
  let slug = base
  // If `intro` is taken, `intro-2` is tried, then `intro-3`. The number is added after the cut to
  // 60 characters, so a slug can be a little longer.
  for (let number = 2; isTaken(slug); number++) slug = `${base}-${number}`
  return slug
}
