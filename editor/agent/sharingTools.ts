/*
 * Agent tools that change who can open a project, delete one for good, and post an exported video
 * to a connected account. A run begins with the workspace id, sends its request to the cloud, and
 * turns the result into an answer or a refusal. The steps that can't be taken back go ahead only
 * when `confirm` is exactly true. File and account ids come from the caller, who is told which
 * other tool to get them from, except that visibility applies to the project open in the editor
 * session.
 */
import { postVideo } from '../services/postVideo'
import { useEditorSession } from '../services/project/useEditorSession'
import { VideoEditorApi } from '../services/videoEditorApi'
import { optionalString, requireString } from './arguments'
import { because, reasonOr } from './cloudReasons'
import { requireWorkspace } from './openProject'
import { flag, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'

export const setProjectVisibility: ToolRecord = {
  name: 'set_project_visibility',
  title: 'Who can see this project',
  description:
    'Makes the open project private to the workspace, or public, so that others can open and copy it. Ask the user before you make anything public.',
  inputSchema: record({ visibility: oneOf(['private', 'public']) }, ['visibility']),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const session = useEditorSession()
    if (!session.projectFileId.value) {
      refuseTool('Save this project first — an unsaved project has no visibility to set.')
    }
    const visibility = requireString(args, 'visibility')
    // Checked here as well as in the schema, so a call with another word, say `unlisted`, ends
    // before the session is touched.
    if (visibility !== 'private' && visibility !== 'public') {
      return refuseTool('`visibility` must be private or public.')
    }
    // The tool's word `private` is `org_only` to the session. What comes back is an error to show,
    // or something falsy when it worked.
    const error = await session.setVisibility(orgId, visibility === 'public' ? 'public' : 'org_only')
    if (error) refuseTool(`The project stays as it was — ${error}`)
    const summary =
      visibility === 'public'
        ? 'This project is now public — anyone with the link can see and copy it.'
        : 'This project is now private to the workspace.'
    return toolOk(summary, { visibility })
  },
}

export const deleteProject: ToolRecord = {
  name: 'delete_project',
  title: 'Throw a project away',
  description:
    'Deletes a project for good. Without `confirm` true it only tells what would be lost, which is the normal way to call it: show that to the user, get a clear yes, and only then call again with `confirm`. Never delete a project that the user did not name.',
  inputSchema: record(
    {
      file_id: text('From `list_projects`.'),
      confirm: flag('Required to actually delete. Ask the user first.'),
    },
    ['file_id'],
  ),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const fileId = requireString(args, 'file_id')
    // Asked before the delete, because the same answer serves twice: as the preview without
    // `confirm`, and as `removed` once the project is gone.
    const impact = (await VideoEditorApi.projectDeleteImpact(orgId, fileId)).data ?? {}
    // Only the boolean true deletes. The string `true`, 1 or a missing field all lead to the
    // preview.
    if (args.confirm !== true) {
      return toolOk(
        'Nothing was deleted. This is what deleting it would remove — show the user and get a clear yes, then call again with `confirm: true`.',
        { fileId, wouldRemove: impact, deleted: false },
      )
    }
    const { status, error } = await VideoEditorApi.deleteProject(orgId, fileId)
    // The status alone decides, so 204 counts as deleted and 404 as refused; `error` merely words
    // the reason.
    if (status < 200 || status >= 300) refuseTool(because('The server refused the delete', error))
    return toolOk('Project deleted permanently.', { fileId, deleted: true, removed: impact })
  },
}

export const listPublishDestinations: ToolRecord = {
  name: 'list_publish_destinations',
  title: 'Where this video could be posted',
  description:
    'The social accounts that are connected to the workspace, so that the destination of `publish_video` comes from the real list. It posts nothing.',
  inputSchema: record({}),
  readOnly: true,
  async run(_args, context) {
    const { data, error } = await VideoEditorApi.listDestinations(requireWorkspace(context))
    // An answer without a list is treated as an empty one, so a failed request and a workspace
    // without accounts end in the same refusal, worded by the error if there is one.
    const destinations = Array.isArray(data) ? data : []
    if (destinations.length === 0) {
      refuseTool(reasonOr(error, 'No social accounts are connected to this workspace.'))
    }
    return toolOk(`${destinations.length} destination(s).`, { destinations })
  },
}

export const publishVideo: ToolRecord = {
  name: 'publish_video',
  title: 'Post an exported video to a connected account',
  description:
    "Posts a finished, exported file, not the timeline, to the user's real account. It is public and as good as irreversible. Never call it unless the user asked to publish, named the account, and approved this very title and description.",
  inputSchema: record(
    {
      org_file_id: text('The exported video, from `export_video`.'),
      social_account_id: text('From `list_publish_destinations`.'),
      title: text(),
      description: text(),
      confirm: flag('Set it only after the user has approved this exact post.'),
    },
    ['org_file_id', 'social_account_id', 'confirm'],
  ),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    // Unlike `deleteProject` this refuses rather than previews, and it does so before the other
    // arguments are read or anything is sent.
    if (args.confirm !== true) {
      refuseTool(
        'Refusing to publish without `confirm: true`. Show the user the account, title and description, and get an explicit yes first.',
      )
    }
    const { data, error } = await postVideo(orgId, {
      orgFileId: requireString(args, 'org_file_id'),
      destinations: [
        {
          socialAccountId: requireString(args, 'social_account_id'),
          title: optionalString(args, 'title'),
          description: optionalString(args, 'description'),
        },
      ],
    })
    const results = data ?? []
    if (results.length === 0) refuseTool(reasonOr(error, 'The publish request returned nothing.'))
    // This has to come before the failures are counted. An unknown outcome reported as "Nothing
    // was published" would invite a second post of a video that may already be up. One such result
    // refuses the whole answer.
    const unknown = results.find(({ isUnknown }) => isUnknown)
    if (unknown) refuseTool(because('Nobody knows whether it was posted', unknown.error ?? null))
    const failed = results
      .filter(({ ok }) => !ok)
      .map(({ displayName, socialAccountId, error: reason }) =>
        because(`${displayName || socialAccountId} was not posted to`, reason ?? null),
      )
    // Refuses only when every destination failed. With one failure out of two the answer is a
    // success that names the failed account. The check for no results above matters here, since 0
    // of 0 would count as all failed.
    if (failed.length === results.length) refuseTool(`Nothing was published. ${failed.join(' ')}`)
    return toolOk(['Published.', ...failed].join(' '), { results })
  },
}
