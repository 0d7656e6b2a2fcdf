import type { CaptionSegment } from '../model/store/captionSegments'
import { ApiHandler } from './apiHandler'
import { apiPath } from './apiPath'
import type { ApiResponse } from './apiResponse'
import { apiUrl, readyAuthHeaders } from './requestHeaders'
import { unwrapped } from './unwrapped'
import type {
  AiGenerateRequest,
  CaptionAbilities,
  CaptionAnswer,
  CreatedProject,
  ExportedFile,
  FileExport,
  FilledTemplate,
  GeneratedMedia,
  LeaseGrant,
  LeaseHolder,
  LookAnswer,
  NewProject,
  OpenedProject,
  OverlaySlot,
  ProbeAnswer,
  ProjectSave,
  ProjectVisibility,
  PublishAccount,
  PublishRequest,
  PublishResult,
  RenderJob,
  RenderJobRequest,
  SavedProject,
  TemplateListing,
  TemplateSave,
  TemplateUse,
  VoiceCatalog,
  VoiceCleanupAnswer,
  VoiceSampleRequest,
  VoiceScriptAnswer,
} from './videoEditorRecords'

const root = (org: string) => apiPath`/organizations/${org}/video-editor`

const get = <T>(org: string, path: string) => unwrapped<T>(ApiHandler.get(root(org) + path))
const post = <T>(org: string, path: string, body?: object) =>
  unwrapped<T>(ApiHandler.post(root(org) + path, body))
const put = <T>(org: string, path: string, body: object) =>
  unwrapped<T>(ApiHandler.put(root(org) + path, body))
const patch = <T>(org: string, path: string, body: object) =>
  unwrapped<T>(ApiHandler.patch(root(org) + path, body))
const remove = <T>(org: string, path: string) => unwrapped<T>(ApiHandler.delete(root(org) + path))

type Answer<T> = Promise<ApiResponse<T>>

/** The cloud's video-editor services, one method per endpoint; the workspace id comes first. */
export const VideoEditorApi = {
  // Projects and their edit lease

  probe: (org: string, fileId: string): Answer<ProbeAnswer> => get(org, apiPath`/probe/${fileId}`),

  createProject: (org: string, body: NewProject): Answer<CreatedProject> =>
    post(org, '/video-projects', body),

  /**
   * Of the projects that a device keeps, those that the cloud lost and those that somebody deleted. Only the cloud
   * of this computer can say.
   */
  absentProjects: (
    org: string,
    kept: { id: string; savedAtMs: number }[],
  ): Answer<{ missing: string[]; deleted: string[] }> => post(org, '/video-projects/missing', { kept }),

  /** A 409 answer carries a `ProjectConflict` in `body`. */
  saveProject: (org: string, fileId: string, body: ProjectSave): Answer<SavedProject> =>
    put(org, apiPath`/video-projects/${fileId}`, body),

  /** A new project that shares the forked one's footage. */
  forkProject: (
    org: string,
    fileId: string,
    body: Pick<ProjectSave, 'composition'> & { projectName: string },
  ): Answer<CreatedProject> => post(org, apiPath`/video-projects/${fileId}/fork`, body),

  claimProjectLease: (
    org: string,
    fileId: string,
    body: { clientId: string; deviceLabel: string; takeover: boolean },
  ): Answer<LeaseGrant> => post(org, apiPath`/video-projects/${fileId}/lease`, body),

  heartbeatProjectLease: (
    org: string,
    fileId: string,
    body: { clientId: string; generation: number },
  ): Answer<unknown> => post(org, apiPath`/video-projects/${fileId}/lease/heartbeat`, body),

  /** A release that does not arrive leaves the project looking held for 90 seconds. */
  releaseProjectLease: (org: string, fileId: string, clientId: string): Answer<unknown> =>
    remove(org, apiPath`/video-projects/${fileId}/lease?clientId=${clientId}`),

  projectLeaseStatus: (org: string, fileId: string): Answer<{ holder?: LeaseHolder | null }> =>
    get(org, apiPath`/video-projects/${fileId}/lease`),

  /** Removes the project's whole bundle, uploaded media and transcripts with it. */
  deleteProject: (org: string, fileId: string): Answer<unknown> =>
    remove(org, apiPath`/video-projects/${fileId}`),

  projectDeleteImpact: (org: string, fileId: string): Answer<Record<string, unknown>> =>
    get(org, apiPath`/video-projects/${fileId}/delete-impact`),

  openProjectUpload(org: string, bytes: BlobPart, fileName = 'project.tmvx'): Answer<OpenedProject> {
    const form = new FormData()
    form.append('file', new Blob([bytes]), fileName)
    return post(org, '/video-projects/open-upload', form)
  },

  openProject: (org: string, fileId: string): Answer<OpenedProject> =>
    post(org, apiPath`/open-project/${fileId}`),

  setVisibility: (org: string, fileId: string, visibility: ProjectVisibility): Answer<unknown> =>
    patch(org, apiPath`/video-projects/${fileId}/visibility`, { visibility }),

  // Export and cloud render

  exportToFiles: (org: string, body: FileExport): Answer<ExportedFile> => post(org, '/export/files', body),

  /** The accounts that take videos. */
  listDestinations: (org: string): Answer<PublishAccount[]> => get(org, '/destinations'),

  publish: (org: string, body: PublishRequest): Answer<PublishResult[]> => post(org, '/export/publish', body),

  createOverlaySlot: (org: string): Answer<OverlaySlot> => post(org, '/render-jobs/overlay-slot'),

  createRenderJob: (org: string, body: RenderJobRequest): Answer<{ id: string }> =>
    post(org, '/render-jobs', body),

  listRenderJobs: (org: string, activeOnly = false): Answer<RenderJob[]> =>
    get(org, activeOnly ? '/render-jobs?active=1' : '/render-jobs'),

  getRenderJob: (org: string, jobId: string): Answer<RenderJob> => get(org, apiPath`/render-jobs/${jobId}`),

  /** The finished result stops being offered. */
  acknowledgeRenderJob: (org: string, jobId: string): Answer<unknown> =>
    post(org, apiPath`/render-jobs/${jobId}/acknowledge`),

  cancelRenderJob: (org: string, jobId: string): Answer<unknown> =>
    post(org, apiPath`/render-jobs/${jobId}/cancel`),

  retryRenderJob: (org: string, jobId: string): Answer<unknown> =>
    post(org, apiPath`/render-jobs/${jobId}/retry`),

  // AI and templates

  aiGenerate: (org: string, body: AiGenerateRequest): Answer<GeneratedMedia> =>
    post(org, '/ai-generate', body),

  listTemplates: (org: string): Answer<TemplateListing> => get(org, '/templates'),

  useTemplate: (org: string, templateId: string, body: TemplateUse): Answer<FilledTemplate> =>
    post(org, apiPath`/templates/${templateId}/use`, body),

  saveTemplate: (org: string, body: TemplateSave): Answer<unknown> => post(org, '/templates', body),

  publishTemplate: (org: string, templateId: string): Answer<unknown> =>
    post(org, apiPath`/templates/${templateId}/publish`),

  deleteTemplate: (org: string, templateId: string): Answer<unknown> =>
    remove(org, apiPath`/templates/${templateId}`),

  lookFromPrompt: (org: string, body: { prompt: string; requestId?: string }): Answer<LookAnswer> =>
    post(org, '/look-from-prompt', body),

  /** One vector per text, in order. */
  embedFxTexts: (org: string, texts: string[]): Answer<{ vectors: number[][]; model: string }> =>
    post(org, '/fx/embed', { texts }),

  // Captions and voices

  // Only the cloud of this computer answers the first two; the maker's does everything.
  captionAbilities: (org: string): Answer<CaptionAbilities> => get(org, '/captions/abilities'),
  captionProgress: (org: string): Answer<{ share: number }> => get(org, '/captions/progress'),

  /** Takes the project's render payload; `purpose` "tidy" asks for pauses and filler words. */
  generateCaptions: (org: string, body: object & { purpose?: 'tidy' }): Answer<CaptionAnswer> =>
    post(org, '/captions', body),

  /** Texts per language, in the order of the segments. */
  translateCaptions: (
    org: string,
    body: { segments: CaptionSegment[]; targetLanguages: { code: string; label: string }[] },
  ): Answer<{ translations: Record<string, string[]> }> => post(org, '/captions/translate', body),

  listVoices: (org: string): Answer<VoiceCatalog> => get(org, '/voices'),

  /** An object URL of the spoken sample, or null when the server gave none; rejects on a network failure. */
  async voiceSample(org: string, body: VoiceSampleRequest): Promise<string | null> {
    const url = apiUrl(`${root(org)}/voices/sample`)
    const answer = await fetch(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...readyAuthHeaders(url) },
      body: JSON.stringify(body),
    })
    return answer.ok ? URL.createObjectURL(await answer.blob()) : null
  },

  voiceoverScript: (org: string, body: object): Answer<VoiceScriptAnswer> =>
    post(org, '/voiceover/script', body),

  generateVoiceover: (org: string, body: object): Answer<GeneratedMedia> =>
    post(org, '/voiceover/generate', body),

  restyleVoiceover: (org: string, body: object): Answer<{ result: GeneratedMedia }> =>
    post(org, '/voiceover/restyle', body),

  voiceCleanup: (
    org: string,
    body: {
      orgFileId: string
      strength: 'light' | 'standard' | 'strong'
      label?: string
      requestId?: string
    },
  ): Answer<VoiceCleanupAnswer> => post(org, '/voice-cleanup', body),

  /** What was made for an earlier request whose answer nobody could take; only some clouds keep it. */
  finishedWork: <T>(org: string, requestId: string): Answer<T> =>
    get(org, apiPath`/finished-work/${requestId}`),
}
