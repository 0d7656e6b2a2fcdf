/*
 * Registers the HTTP routes for video projects: creating, saving, opening, forking, deleting,
 * visibility and the writer's lease. A handler takes input that its schema describes, looks up the
 * project through own where it must belong to the workspace, and leaves the work to the
 * neighbouring modules. Saves and takeovers are also published on the project's channel, so that
 * other clients hear of them.
 */
import { readFile } from 'node:fs/promises'
import type { Cloud } from '../cloud'
import { binFiles, bundleOf, mediaNeededElsewhere } from '../files/bin'
import { filesIn, folderTree } from '../files/folders'
import { receiveForm } from '../files/form'
import { type FileRow, liveFile } from '../files/records'
import { factsOf } from '../media/facts'
import { anyRecord, type App, fields, flag, listOf, oneOf, text, wholeNumber } from '../shapes'
import { mediaRefs, mediaRefsOf, readDocument } from './document'
import { checkWriter, claimLease, heartbeatMs, holderOf, releaseLease, renewLease } from './leases'
import { absentProjects } from './missing'
import { openProject, openUploaded } from './open'
import { type Content, createProject, projectOf, saveProject } from './records'

const id = text({ min: 1, max: 100 })
const params = fields({ project: id })
const projectName = text({ max: 255 })
const visibility = oneOf('public', 'org_only', 'private')
const clientId = text({ min: 1, max: 200 })
/**
 * Creating and forking require both of these fields. A save may leave out the name, so its schema
 * lists the composition by itself.
 */
const content = { projectName, composition: anyRecord }
const optionalContent = { mediaRefs, exportSettings: anyRecord }
/**
 * 64 MiB, or 67,108,864 bytes. The same limit holds for bodies sent as JSON and for an uploaded
 * project file.
 */
const largestProject = 64 * 1024 ** 2

const unnamed = 'Untitled video'

interface SentContent {
  projectName: string
  composition: Content['composition']
  mediaRefs?: Content['mediaRefs'] | null
  exportSettings?: Content['exportSettings'] | null
}

/**
 * Brings the bodies of create and save into one shape. Absent and null both become an empty list
 * or record, so code after this can't tell them from empty ones. A name of spaces alone becomes
 * the default name.
 */
const contentOf = (body: SentContent): Content => ({
  projectName: body.projectName.trim() || unnamed,
  composition: body.composition,
  mediaRefs: body.mediaRefs ?? [],
  exportSettings: body.exportSettings ?? {},
})

/** Video projects: below `/organizations/{org}/video-editor`. */
export function projectRoutes(app: App, cloud: Cloud): void {
  /** The project asked for; also proves that it belongs to the workspace of the address. */
  const own = async (request: { workspaceId: string; params: { project: string } }) => {
    const file = liveFile(cloud, request.workspaceId, request.params.project)
    const project = await projectOf(cloud, file)
    return { file, project }
  }
  // Saves and takeovers must publish under the same name, or a client listening for one would miss
  // the other.
  const channelOf = (file: FileRow) => `org/${file.workspaceId}/video-project/${file.id}`

  app.post(
    '/video-projects',
    {
      bodyLimit: largestProject,
      schema: {
        body: fields(content, {
          folderId: id,
          scopeType: id,
          scopeId: id,
          visibility,
          ...optionalContent,
          adoptFileIds: listOf(id),
        }),
      },
    },
    async ({ workspaceId, body }) => {
      const { folderId, scopeType, scopeId } = body
      const { id: fileId, contentHash } = await createProject(cloud, {
        workspaceId,
        visibility: body.visibility ?? 'org_only',
        place: { folderId, scope: scopeType, scopeId },
        content: contentOf(body),
        adopt: body.adoptFileIds ?? [],
      })
      return { data: { fileId, contentHash } }
    },
  )

  app.put(
    '/video-projects/:project',
    {
      bodyLimit: largestProject,
      schema: {
        params,
        body: fields(
          { composition: anyRecord, clientId },
          { projectName, baseHash: text(), visibility, ...optionalContent },
        ),
      },
    },
    async request => {
      const { file, project } = await own(request)
      const { body } = request
      const projectName = body.projectName ?? project.name // it may have been renamed elsewhere
      // Comes before the save, so that a client that lost the lease to another is refused before
      // it changes anything.
      checkWriter(cloud, file.id, body.clientId)
      const saved = await saveProject(cloud, request.workspaceId, file.id, {
        clientId: body.clientId,
        baseHash: body.baseHash ?? null,
        visibility: body.visibility ?? null,
        content: contentOf({ ...body, projectName }),
      })
      const { contentHash, savedAt: updatedAt } = saved
      // Published after the save has succeeded. The clientId lets a listener recognise its own
      // save, and the hash tells the others which content is now stored.
      cloud.channels.publish(channelOf(file), {
        type: 'video-project:saved',
        data: { clientId: body.clientId, contentHash, updatedAt },
      })
      // Goes through contentOf again to answer the name as it was passed on for saving: a name
      // sent with spaces around Trip comes back as Trip.
      return { data: { ...saved, projectName: contentOf({ ...body, projectName }).projectName } }
    },
  )

  app.post(
    '/video-projects/missing',
    { schema: { body: fields({ kept: listOf(fields({ id, savedAtMs: wholeNumber() })) }) } },
    ({ workspaceId, body }) => ({ data: absentProjects(cloud, workspaceId, body.kept) }),
  )

  // Does without own, since the id may be that of a public project in another workspace, which own
  // would not find.
  app.post('/open-project/:project', { schema: { params } }, async ({ workspaceId, params }) => ({
    data: await openProject(cloud, workspaceId, params.project),
  }))

  app.post('/video-projects/open-upload', async request => {
    const form = await receiveForm(cloud, request, largestProject)
    try {
      const sent = await readFile(cloud.blobs.pathOf(form.blob), 'utf8')
      // The await has to stay inside the try, or the blob would be removed while the project is
      // still being opened.
      return { data: await openUploaded(cloud, request.workspaceId, sent) }
    } finally {
      // The upload is needed just for its text, so its blob goes away even when the content is
      // refused.
      cloud.blobs.remove([form.blob])
    }
  })

  app.post(
    '/video-projects/:project/fork',
    { bodyLimit: largestProject, schema: { params, body: fields(content) } },
    async request => {
      const { file, project } = await own(request)
      // The composition and name come from the request, so a fork can hold edits that were not
      // saved yet. Export settings are not sent and are taken from the stored document.
      const source = await readDocument(cloud, file)
      const { composition } = request.body
      const bundle = bundleOf(cloud, file.workspaceId, file.id)
      const fork = await createProject(cloud, {
        workspaceId: request.workspaceId,
        visibility: project.visibility,
        place: { folderId: bundle ? bundle.parentId : file.folderId },
        content: {
          projectName: request.body.projectName.trim() || unnamed,
          composition,
          mediaRefs: mediaRefsOf(composition),
          exportSettings: source.exportSettings,
        },
      })
      return { data: { fileId: fork.id, contentHash: fork.contentHash } }
    },
  )

  app.delete('/video-projects/:project', { schema: { params } }, async request => {
    const { file } = await own(request)
    binFiles(cloud, request.workspaceId, [file.id])
    return { data: { deleted: true } }
  })

  // Works out what a deletion would take along, and changes nothing. With a bundle, that is the
  // files in its folder tree minus the media that other projects need. Say it holds a project of 1
  // MB and clips of 20 MB and 30 MB, the last needed elsewhere: the answer is 2 files, 21 MB and 1
  // kept.
  app.get('/video-projects/:project/delete-impact', { schema: { params } }, async request => {
    const { file, project } = await own(request)
    const bundle = bundleOf(cloud, file.workspaceId, file.id)
    const inside = bundle ? filesIn(cloud, folderTree(cloud, bundle.id)) : [file]
    // Being a set, it counts a file once, however many projects need it.
    const kept = new Set(bundle ? mediaNeededElsewhere(cloud, bundle).map(needed => needed.file.id) : [])
    const going = inside.filter(one => !kept.has(one.id))
    return {
      data: {
        projectName: project.name,
        files: going.map(one => one.displayName),
        fileCount: going.length,
        sizeBytes: going.reduce((total, one) => total + one.size, 0),
        keptForOtherProjects: kept.size,
        restorable: true,
      },
    }
  })

  app.patch(
    '/video-projects/:project/visibility',
    { schema: { params, body: fields({ visibility }) } },
    async request => {
      const { file } = await own(request)
      // Touches neither the project file nor its content hash, so an editor's baseHash stays
      // valid.
      cloud.db.run('UPDATE projects SET visibility = ? WHERE id = ?', request.body.visibility, file.id)
      return { data: { visibility: request.body.visibility } }
    },
  )

  const lease = '/video-projects/:project/lease'
  // The holder is null when nobody has the lease, and also once it was released or ran out.
  app.get(lease, { schema: { params } }, async request => ({
    data: { holder: holderOf(cloud, (await own(request)).file.id) },
  }))

  app.post(
    lease,
    { schema: { params, body: fields({ clientId, deviceLabel: text({ max: 200 }) }, { takeover: flag }) } },
    async request => {
      const { file } = await own(request)
      const { clientId, deviceLabel, takeover } = request.body
      // The account is that of the caller, not a field of the body, so a client can't claim under
      // somebody else's name.
      const { accountId } = request.caller
      const claim = { clientId, deviceLabel, accountId, takeover: takeover === true }
      const { generation, takenFrom } = claimLease(cloud, file.id, claim)
      // Null when the lease was free, had run out or was this client's already, and then there is
      // nobody to tell.
      if (takenFrom) {
        const data = { takenFrom, by: { deviceLabel } }
        cloud.channels.publish(channelOf(file), { type: 'video-project:lease-taken', data })
      }
      // The client needs both: the generation to send back with its heartbeats, and the pause to
      // leave between them.
      return { data: { grant: { generation, heartbeatMs } } }
    },
  )

  app.post(
    `${lease}/heartbeat`,
    { schema: { params, body: fields({ clientId }, { generation: wholeNumber() }) } },
    async request => {
      const { file } = await own(request)
      // A heartbeat without a generation is judged by its client id alone. A lost lease ends in a
      // 409 that names the present holder, if there is one.
      renewLease(cloud, file.id, request.body.clientId, request.body.generation ?? null)
      return { data: { held: true } }
    },
  )

  app.delete(lease, { schema: { params, querystring: fields({ clientId }) } }, async request => {
    // Answers the same when this client no longer held the lease, so releasing twice does no harm.
    releaseLease(cloud, (await own(request)).file.id, request.query.clientId)
    return { data: { released: true } }
  })

  // Takes the id of a file in the workspace, such as a clip, rather than that of a project.
  app.get('/probe/:file', { schema: { params: fields({ file: id }) } }, async ({ workspaceId, params }) => {
    const { width, height, fps, durationMs, hasAudio, colours } = await factsOf(
      cloud,
      liveFile(cloud, workspaceId, params.file),
    )
    // The colour facts are spread in last, so they stand beside the size and duration instead of
    // in a record of their own.
    return { data: { width, height, fps, durationMs, hasAudio, ...colours } }
  })
}
