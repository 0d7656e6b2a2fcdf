import { onScopeDispose, ref, toValue, watch, type MaybeRefOrGetter, type Ref } from 'vue'
import { isPublicFileUrl } from '../../services/fileKinds'
import { isApiUrl } from '../../services/requestHeaders'
import { useSecureMedia } from '../../services/secureMedia'

const needsNoFetch = (address: string) => /^(blob|data):/.test(address)

/**
 * A picture that the page can show for an address that may need the session's headers; null while there is none,
 * empty when there can't be one. The picture is let go of when the address changes and with the component.
 */
export function useThumbnail(
  address: MaybeRefOrGetter<string | null | undefined>,
): Readonly<Ref<string | null>> {
  const { getSecureUrl, getAuthHeaders } = useSecureMedia()
  const shown = ref<string | null>(null)
  let made: string | null = null
  let fetching: AbortController | null = null

  function show(picture: string | null, isMade = false): void {
    if (made) URL.revokeObjectURL(made)
    made = isMade ? picture : null
    shown.value = picture
  }

  async function load(wanted: string): Promise<void> {
    const mine = new AbortController()
    fetching = mine
    const url = getSecureUrl(wanted)
    const picture = await fetch(url, {
      headers: isApiUrl(url) ? getAuthHeaders() : {},
      signal: mine.signal,
    })
      .then(answer => (answer.ok ? answer.blob() : null))
      .catch(() => null)
    if (mine.signal.aborted) return
    if (picture) show(URL.createObjectURL(picture), true)
    else show(isPublicFileUrl(wanted) && !isApiUrl(url) ? wanted : '')
  }

  watch(
    () => toValue(address) || null,
    wanted => {
      fetching?.abort()
      if (!wanted || needsNoFetch(wanted)) return show(wanted)
      // The last file's picture must not stand under another's name.
      show(null)
      void load(wanted)
    },
    { immediate: true },
  )
  onScopeDispose(() => {
    fetching?.abort()
    show(null)
  })
  return shown
}
