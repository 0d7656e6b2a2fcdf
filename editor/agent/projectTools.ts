import { useEditorSession } from '../services/project/useEditorSession'
import type { ToolContext } from '../workspace/activeEditor'
import { ToolError, type ToolRecord } from './toolRecord'

export const saveProject: ToolRecord = {
  name: 'save_project',
  title: 'Write the project down now',
  description:
    'Saves the open project at once, where it would otherwise be saved a few seconds after the last edit. ' +
    'Call it before an export, and before you tell the user that the work is done.',
  inputSchema: { type: 'object', properties: {}, additionalProperties: false },
  readOnly: false,
  billed: false,

  async run(_args, context) {
    const orgId = requireWorkspace(context)
    requireProject(context)
    const { savedAt, saveError, flushSave, projectName, projectFileId } = useEditorSession()
    const before = savedAt.value
    await flushSave(orgId)
    if (saveError.value) throw new ToolError(`The save failed — ${saveError.value}`)
    const wrote = savedAt.value !== before
    const name = `"${projectName.value}"`
    const summary = wrote
      ? `Saved ${name}.`
      : `Nothing to save — ${name} has no unsaved changes (last written ${savedAt.value ?? 'never'}).`
    return { ok: true, summary, data: { fileId: projectFileId.value, savedAt: savedAt.value, wrote } }
  },
}

function requireWorkspace({ orgId }: ToolContext): string {
  if (orgId) return orgId
  throw new ToolError('Not signed in to a workspace yet — open Tovu-Mallo and sign in, then try again.')
}

function requireProject({ comp }: ToolContext) {
  if (comp) return comp
  throw new ToolError(
    'No project is open. Call `create_project` for a new video, or `list_projects` then `open_project` to continue an existing one.',
  )
}
