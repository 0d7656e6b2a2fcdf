/*
 * Works out whether a render runs on this device or in the cloud, and why neither is possible when
 * that is so. The target follows from the shell, the project and the user's choice, and a watcher
 * moves the choice to this device when the cloud is blocked. `stopper` has text only when that
 * move did not help.
 */
import { computed, ref, watch } from 'vue'
import type { EditorComposition } from '../../model/types'
import { currentEditorShell } from '../../services/editorShell'
import { useMissingServices } from '../../services/missingServices'
import type { ExportSettings } from './exportSettings'
import {
  cloudBlockedReason,
  localRenderCapability,
  notYetExportable,
  type LocalRenderCapability,
  type RenderTarget,
} from './renderTarget'

interface Inputs {
  composition: () => EditorComposition | null | undefined
  settings: () => ExportSettings
  durationMs: () => number
  /** Nothing is checked while nobody looks. */
  isShown: () => boolean
}

/** Where the render runs: the user's choice, as far as the project and the output allow it. */
export function useRenderTarget({ composition, settings, durationMs, isShown }: Inputs) {
  const choice = ref<RenderTarget | null>(null)
  const missing = useMissingServices()
  const shell = currentEditorShell()
  const localAvailable = shell?.capabilities.localRender === true

  // While nothing is shown, the last answer is kept instead of checking the composition again. The
  // first one is worked out in any case.
  const capability = computed<LocalRenderCapability>(before =>
    isShown() || !before ? localRenderCapability(composition()) : before,
  )
  const blockedReason = computed(() =>
    cloudBlockedReason(settings(), durationMs(), composition(), missing.value),
  )

  const target = computed<RenderTarget>(() => {
    if (!localAvailable || !capability.value.canRenderLocally) return 'cloud'
    // A choice wins. Without one, a project with `cloudSync` goes to the cloud and another one
    // stays here.
    return choice.value ?? (composition()?.cloudSync ? 'cloud' : 'local')
  })

  watch(
    [blockedReason, target],
    ([reason]) => {
      // Also runs when the user picks the cloud while it is blocked, and turns that choice back.
      // If this device cannot render, `target` remains 'cloud' in spite of the new choice.
      if (reason && target.value === 'cloud') choice.value = 'local'
    },
    { immediate: true },
  )

  /** Why nothing can be rendered at all; empty when something can. */
  const stopper = computed(() => {
    if (target.value === 'local' || !blockedReason.value) return ''
    const { reasons } = capability.value
    if (!localAvailable) return 'Video can’t be rendered on this device: FFmpeg was not found.'
    return notYetExportable(reasons)
  })

  return {
    target,
    localAvailable,
    capability,
    blockedReason,
    stopper,
    choose: (to: RenderTarget) => (choice.value = to),
  }
}
