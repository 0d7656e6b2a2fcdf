/*
 * Keeps a ready look as the base and holds the editable parts in refs beside it. The composed look
 * and its key are computed from both, so they follow a change at once, and startFrom replaces base
 * and refs together.
 */
import { computed, ref, shallowRef } from 'vue'
import { captionLookByKey, type CaptionLook, type CaptionStyle } from '../../model/text/captionLooks'

/** The look that a person puts together: a ready one, and what they changed of it. */
export function useCaptionChoice() {
  const base = shallowRef(captionLookByKey('karaoke'))
  const style = ref<CaptionStyle>(base.value.style)
  const highlight = ref(base.value.highlight)
  const emojis = ref(false)

  const key = computed(() =>
    style.value === base.value.style && highlight.value === base.value.highlight ? base.value.key : 'custom',
  )
  // Classic forces emojis off here without touching the ref, so the wish returns with another
  // style.
  const look = computed<CaptionLook>(() => ({
    ...base.value,
    key: key.value,
    style: style.value,
    highlight: highlight.value,
    emojis: style.value !== 'classic' && emojis.value,
  }))

  function startFrom(ready: CaptionLook): void {
    base.value = { ...ready }
    style.value = ready.style
    highlight.value = ready.highlight
    emojis.value = Boolean(ready.emojis)
  }
  return { key, style, highlight, emojis, look, startFrom }
}
