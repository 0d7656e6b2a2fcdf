import { inject, provide, type InjectionKey, type Ref, type ShallowRef } from 'vue'
import type { CompositionStore } from '../model/store'
import type { PlaybackClock } from '../model/playbackClock'
import type { PreviewLayer, PreviewText, Size } from './stageContract'

/** What the parts of one preview share: its stage, controls, handles and guides. */
export interface PreviewContext {
  comp: CompositionStore
  playback: PlaybackClock
  playerMode: Readonly<Ref<boolean>>
  stage: Readonly<ShallowRef<HTMLElement | null>>
  stageWrap: Readonly<ShallowRef<HTMLElement | null>>
  /** In CSS pixels, with the zoom. */
  stageSize: Readonly<Ref<Size>>
  /** What the stage could fill, in CSS pixels. */
  roomWidth: Readonly<Ref<number>>
  /** Kept within its limits when set. */
  zoom: Ref<number>
  /** Fits the stage anew, for when it comes back from another window. */
  fitStage(): void
  /** The layers and texts of the latest sync. */
  layers: Readonly<ShallowRef<readonly PreviewLayer[]>>
  texts: Readonly<ShallowRef<readonly PreviewText[]>>
  /** Width by height of a clip's medium; 16:9 until it is known. */
  mediaAspect(srcUrl: string | undefined): number
}

const key: InjectionKey<PreviewContext> = Symbol('preview')

export function providePreview(context: PreviewContext): PreviewContext {
  provide(key, context)
  return context
}

export function usePreview(): PreviewContext {
  const context = inject(key)
  if (!context) throw new Error('This component belongs inside a preview')
  return context
}
