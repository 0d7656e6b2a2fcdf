import { markRaw, type Raw } from 'vue'
import type { EditorComposition } from '../../model/types'
import { canonicalJson } from '../../services/project/canonicalJson'
import { compositionHash } from '../../services/project/compositionHash'
import type { OpenProject } from '../../services/project/openProject'
import { settingsFor } from './exportSettings'

/** What a film was made from: enough to tell whether it still shows what its project does. */
export type FilmSource = Raw<{
  project: OpenProject
  /** Of everything that the picture, the sound and the further shapes depend on. */
  content: string
}>

/** How a film stands to the project on screen. "unknown" is one that another window, or an earlier run, began. */
export type FilmStanding = 'current' | 'outdated' | 'foreign' | 'unknown'

/** Its project is compared by identity, so nothing may wrap it. */
export const filmSource = (project: OpenProject, composition: EditorComposition): FilmSource =>
  markRaw({
    project,
    content:
      compositionHash(filmedPart(composition)) +
      canonicalJson(settingsFor(project.exportSettings.value, composition)),
  })

/** Without what only the editor shows. Media are known by their id; their addresses change at every opening. */
function filmedPart(composition: EditorComposition): EditorComposition {
  return {
    ...composition,
    snapMode: true,
    cloudSync: false,
    shelf: undefined,
    tracks: composition.tracks.map(({ id, kind, isMain, disabled }) => ({
      id,
      kind,
      isMain: isMain === true,
      disabled: disabled === true,
      label: '',
    })),
    clips: composition.clips.map(clip => (clip.orgFileId ? { ...clip, srcUrl: undefined } : clip)),
  }
}

export function standingOf(madeFrom: FilmSource | null, { project, content }: FilmSource): FilmStanding {
  if (!madeFrom) return 'unknown'
  if (madeFrom.content === content) return 'current'
  const fileId = project.fileId.value
  const isReopened = fileId !== null && madeFrom.project.fileId.value === fileId
  return madeFrom.project === project || isReopened ? 'outdated' : 'foreign'
}
