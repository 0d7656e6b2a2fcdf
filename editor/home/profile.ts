/*
 * Gives the name, initials and picture of the signed-in person as computed values. The session's
 * user comes first; without one, `load` fills `fetched` from the cache and then from the server.
 * Until `load` has run in that case, the fallbacks show.
 */
import { computed, shallowRef } from 'vue'
import { useEditorAuth } from '../services/accountSession'
import { ApiHandler } from '../services/apiHandler'
import { loadCachedProfile, saveCachedProfile } from '../services/cachedProfile'
import type { AccountUser } from '../services/editorShell'
import { unwrapped } from '../services/unwrapped'

/** Who is signed in. Where the host keeps the session, the server is asked. */
export function useProfile() {
  const { user } = useEditorAuth()
  const fetched = shallowRef<AccountUser | null>(null)
  const profile = computed(() => user.value ?? fetched.value ?? {})

  async function load() {
    if (user.value) return
    fetched.value = loadCachedProfile()
    const { data } = await unwrapped<AccountUser>(ApiHandler.get('/account/profile'))
    // An answer without an email leaves the cached profile on screen and in the cache.
    if (!data?.email) return
    fetched.value = data
    saveCachedProfile(data)
  }

  return {
    load,
    email: computed(() => profile.value.email ?? ''),
    displayName: computed(() => displayNameOf(profile.value)),
    initials: computed(() => initialsOf(profile.value)),
    picture: computed(() => profile.value.avatarUrl as string | null | undefined),
  }
}

const namesOf = ({ firstName, lastName }: AccountUser) =>
  [firstName, lastName].filter((name): name is string => Boolean(name))

export function displayNameOf(profile: AccountUser): string {
  const { fullName, email } = profile
  return namesOf(profile).join(' ').trim() || (typeof fullName === 'string' && fullName) || email || 'You'
}

export function initialsOf(profile: AccountUser): string {
  // Array.from splits by code point, so a first letter outside the basic plane isn't cut in half.
  const letters = namesOf(profile).map(name => Array.from(name)[0])
  // Cut after upper-casing, because that can lengthen text: “ß” becomes “SS”.
  return (letters.join('') || profile.email || '?').toUpperCase().slice(0, 2)
}
