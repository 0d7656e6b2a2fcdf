import { inject, provide, type InjectionKey } from 'vue'
import type { Recorder } from './useRecorder'

const recorderKey: InjectionKey<Recorder> = Symbol('recorder')

export const provideRecorder = (recorder: Recorder): void => provide(recorderKey, recorder)

/** The recorder of the dialog that this component is part of. */
export function theRecorder(): Recorder {
  const recorder = inject(recorderKey)
  if (!recorder) throw new Error('There is no record dialog around this component.')
  return recorder
}
