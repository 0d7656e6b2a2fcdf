/*
 * Serves the templates of a workspace: listing, making, using, publishing and deleting them. A
 * handler looks up what the request names within the caller's workspace, where a refusal ends it,
 * and leaves the work to the functions for records and filling. Starters are listed and can be
 * used, but publishing and deleting look among the stored rows alone and answer 404 for them.
 */
import type { Cloud } from '../cloud'
import { liveFile } from '../files/records'
import { projectOf } from '../projects/records'
import { Refusal } from '../refusal'
import { type App, fields, flag, listOf, oneOf, type Shape, text } from '../shapes'
import {
  createTemplate,
  deleteTemplate,
  liveTemplate,
  starterRecords,
  templateRecord,
  templatesFor,
  usableTemplate,
} from './records'
import { type Fill, fillTemplate } from './use'

/**
 * Wide enough for the UUIDs of stored templates and for starter ids such as `starter-quote-card`.
 */
const id = text({ min: 1, max: 100 })
const params = fields({ template: id })
/**
 * The kind has to agree with the clip, text for text and media for all else; otherwise `withHoles`
 * leaves the clip without a slot.
 */
const slot = fields({ clipId: id, kind: oneOf('media', 'text'), label: text({ max: 200 }) })
/**
 * Written out as the keys are free. Both properties of a fill may be left out.
 */
const fills: Shape<Record<string, Fill>> = {
  type: 'object',
  additionalProperties: fields({}, { orgFileId: id, text: text() }),
}

/** Edits to start from: below `/organizations/{org}/video-editor`. */
export function templateRoutes(app: App, cloud: Cloud): void {
  const projectFile = async (workspaceId: string, fileId: string) => {
    const file = liveFile(cloud, workspaceId, fileId)
    // Called for its refusal; the project it answers isn't needed here.
    await projectOf(cloud, file) // refuses other files
    return file
  }

  // The catalogue is what comes with the application; only the maker adds to it.
  app.get('/templates', ({ workspaceId, caller }) => {
    const org = templatesFor(cloud, workspaceId, caller.accountId).map(templateRecord)
    return { data: { org, catalog: starterRecords, canPublishPlatform: false } }
  })

  app.post(
    '/templates',
    {
      schema: {
        body: fields(
          { fromFileId: id, name: text({ max: 200 }) },
          { category: text({ max: 50 }), slots: listOf(slot), platform: flag },
        ),
      },
    },
    async ({ workspaceId, caller, body }) => {
      // Trimmed before the check, so a name of spaces is refused as well.
      const name = body.name.trim()
      if (!name) throw new Refusal(422, 'Give the template a name.')
      if (body.platform) throw new Refusal(403, 'Only Tovu Cloud has a catalog for all customers.')
      const project = await projectFile(workspaceId, body.fromFileId)
      // The new template starts as a draft, so it is listed for its author but not yet for others.
      const created = await createTemplate(cloud, project, {
        workspaceId,
        authorId: caller.accountId,
        name,
        category: body.category || 'general',
        slots: body.slots ?? [],
      })
      return { data: { id: created } }
    },
  )

  app.post(
    '/templates/:template/use',
    { schema: { params, body: fields({ intoFileId: id }, { fills }) } },
    async ({ workspaceId, params, body }) => {
      // Template and project are both looked up before any filling begins, so a wrong id changes
      // nothing. Without fills, an empty record is passed on.
      const template = usableTemplate(cloud, workspaceId, params.template)
      const into = await projectFile(workspaceId, body.intoFileId)
      return { data: await fillTemplate(cloud, template, into, body.fills ?? {}) }
    },
  )

  app.post('/templates/:template/publish', { schema: { params } }, ({ workspaceId, params }) => {
    // Refuses an id that this workspace doesn't have, so the update below always finds its row.
    // Publishing again leaves it as it is.
    const template = liveTemplate(cloud, workspaceId, params.template)
    cloud.db.run("UPDATE templates SET status = 'published' WHERE id = ?", template.id)
    return { data: { published: true } }
  })

  app.delete('/templates/:template', { schema: { params } }, ({ workspaceId, params }) => {
    deleteTemplate(cloud, liveTemplate(cloud, workspaceId, params.template))
    return { data: { deleted: true } }
  })
}
