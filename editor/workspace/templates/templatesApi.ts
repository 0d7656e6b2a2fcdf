import type { EditorComposition } from '../../model/types'
import type { SaveTemplateRequest, TemplateListing, TemplateUse } from '../../services/videoEditorRecords'

/** The templates of the workspace, applied to the project that is open. */
export interface TemplatesApi {
  list(): Promise<TemplateListing | null>
  /**
   * Null when the cloud has no such project yet; a refusal is thrown with its reason. What the template replaces
   * is kept as a project of its own, unless nobody has worked on it.
   */
  use(
    templateId: string,
    fills: TemplateUse['fills'],
    isUntouched: boolean,
  ): Promise<FilledComposition | null>
  /** Saves the project first. */
  save(request: SaveTemplateRequest): Promise<{ ok: true } | { ok: false; error: string }>
  publish(templateId: string): Promise<boolean>
  remove(templateId: string): Promise<boolean>
}

interface FilledComposition {
  composition: EditorComposition
  mediaUrls: Record<string, string>
}
