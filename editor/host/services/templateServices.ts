/*
 * Lists, uses, saves, publishes and deletes an org's templates through the cloud, on behalf of the
 * open project. The org and the edit come in as functions and are asked when a method runs, so a
 * change of either is seen without building the services again. Saving has an order to keep: flush
 * the pending save, ask the session what is still unsaved, and then let the cloud make the
 * template from the stored project file.
 */
import type { SaveSnapshot } from '../../model/types'
import { startFromTemplate } from '../../services/project/startFromTemplate'
import { useEditorSession } from '../../services/project/useEditorSession'
import { scrubErrorMessage } from '../../services/scrubErrorMessage'
import { VideoEditorApi } from '../../services/videoEditorApi'
import type { Notify } from '../../workspace/editorToast'
import type { TemplatesApi } from '../../workspace/templates/templatesApi'

interface Options {
  orgId: () => string | null
  /** The open project as it would be saved now. */
  edit: () => SaveSnapshot
  notify: Notify
}

/** The workspace's templates, for the project that is open. */
export function createTemplateServices({ orgId: orgIdNow, edit, notify }: Options): TemplatesApi {
  const session = useEditorSession()

  // A missing org and an answer without `data` both come out as false.
  async function isDone(ask: (orgId: string) => Promise<{ data?: unknown }>): Promise<boolean> {
    const orgId = orgIdNow()
    return orgId !== null && Boolean((await ask(orgId)).data)
  }

  return {
    async list() {
      const orgId = orgIdNow()
      // An empty list is truthy and stays a list; null means that there is no org or no answer.
      return (orgId && (await VideoEditorApi.listTemplates(orgId)).data) || null
    },

    async use(templateId, fills, isUntouched) {
      const orgId = orgIdNow()
      // Taken before the first await, so this is the edit as it stood when the template was
      // chosen.
      const replaced = isUntouched ? null : edit().composition
      const started = orgId && (await startFromTemplate(orgId, { templateId, fills, edit: replaced }))
      if (!started) return null
      if (started.keptAs) notify(`Your edit from before is kept as “${started.keptAs}”`)
      return started
    },

    async save(description) {
      const orgId = orgIdNow()
      const fromFileId = session.projectFileId.value
      if (!orgId || !fromFileId) return { ok: false, error: 'Save the project first.' }
      // The template is made from the file in the cloud, not from the edit in memory, so pending
      // edits have to arrive there first.
      await session.flushSave(orgId)
      // A flush that has returned is no proof that the cloud took the edit, so the session is
      // asked about the composition as it is after the wait.
      const trouble = session.whyUnsaved(edit().composition)
      if (trouble) return { ok: false, error: `The project’s last edits are not saved yet — ${trouble}` }
      const { data, error } = await VideoEditorApi.saveTemplate(orgId, { fromFileId, ...description })
      return data ? { ok: true } : { ok: false, error: scrubErrorMessage(error) || 'Could not save' }
    },

    publish: templateId => isDone(orgId => VideoEditorApi.publishTemplate(orgId, templateId)),
    remove: templateId => isDone(orgId => VideoEditorApi.deleteTemplate(orgId, templateId)),
  }
}
