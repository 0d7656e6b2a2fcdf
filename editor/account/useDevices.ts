/*
 * Lists the sessions of the account and ends one or all others. A session carries only a hash of
 * its device, so the list is joined with the sign-in history to get names. After each successful
 * sign-out the list is loaded again instead of being edited in place.
 */
import { ref } from 'vue'
import type { AccountActions } from './accountActions'
import { AccountApi, type AccountSession, type LoginHistoryEntry } from './accountApi'

export type Devices = ReturnType<typeof useDevices>
type SignedInDevice = AccountSession & { deviceName: string | null }

/** Where the account is signed in. */
export function useDevices(actions: AccountActions) {
  const devices = ref<SignedInDevice[] | null>(null)
  const isLoading = ref(false)

  async function load() {
    isLoading.value = true
    const [sessions, history] = await Promise.all([
      AccountApi.getSessions(1, 20),
      AccountApi.getLoginHistory(1, 50),
    ])
    // Without a history the map is empty and the devices still appear, with a null name; without
    // sessions the whole list becomes null, which differs from an empty one.
    const names = deviceNames(history.data?.data ?? [])
    devices.value =
      sessions.data?.data.map(session => ({
        ...session,
        deviceName: names.get(session.deviceHash ?? '') ?? null,
      })) ?? null
    isLoading.value = false
  }

  async function signOutOne(id: string) {
    const answer = await actions.during('sessions', AccountApi.revokeSession(id))
    if (answer.error) actions.refuse(answer, 'Could not sign that device out.')
    else await load()
  }

  async function signOutOthers() {
    const answer = await actions.during('sessions', AccountApi.revokeAllSessions())
    if (answer.error) return actions.refuse(answer, 'Could not sign the others out.')
    await load()
    actions.say('success', 'Signed out everywhere else.')
  }

  return { devices, isLoading, load, signOutOne, signOutOthers }
}

/** Sessions know their device by its hash alone; the newest sign-in with that hash tells its name. */
function deviceNames(history: LoginHistoryEntry[]): Map<string, string> {
  const names = new Map<string, string>()
  // The first entry for a hash wins, which is the newest as long as the history comes newest
  // first. Entries lacking a hash or a name are passed over, so an older named one can still
  // serve.
  for (const { deviceHash, deviceName } of history)
    if (deviceHash && deviceName && !names.has(deviceHash)) names.set(deviceHash, deviceName)
  return names
}
