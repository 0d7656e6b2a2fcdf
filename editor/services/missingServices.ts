import { computed, watch, type ComputedRef, type Ref } from 'vue'
import { ApiHandler } from './apiHandler'
import { apiPath } from './apiPath'
import { apiUrl } from './requestHeaders'
import { useActiveOrg, useSharedState } from './sharedState'
import { unwrapped } from './unwrapped'

/** Addresses that the cloud of this computer can't serve, as "POST /video-editor/…", each with the reason. */
export type MissingServices = Readonly<Record<string, string | undefined>>

/** By address, so that each cloud is asked once. */
const answers = new Map<string, Promise<MissingServices>>()

/** What can't be done here, so that screens say it before any work is done. A cloud that can do all has no answer. */
export function useMissingServices(): Ref<MissingServices> {
  const missing = useSharedState<MissingServices>('tovu-missing-services', () => ({}))
  const { orgId } = useActiveOrg()
  watch(
    orgId,
    async org => {
      const services = org && (await missingServicesOf(org))
      if (services && org === orgId.value) missing.value = services
    },
    { immediate: true },
  )
  return missing
}

/** The same for those who can wait for it. */
export function missingServicesOf(orgId: string): Promise<MissingServices> {
  const path = apiPath`/organizations/${orgId}/missing-services`
  const key = apiUrl(path)
  const answer = answers.get(key) ?? ask(path)
  answers.set(key, answer)
  return answer

  async function ask(address: string): Promise<MissingServices> {
    const { data, status } = await unwrapped<MissingServices>(ApiHandler.get(address))
    if (status === 0 || status === 401) answers.delete(key) // no answer to that: the next screen asks again
    return data ?? {}
  }
}

/** Otherwise it is the cloud that comes with the application. */
export function useIsMakersCloud(): ComputedRef<boolean> {
  const missing = useMissingServices()
  return computed(() => !missing.value['POST /video-editor/render-jobs'])
}
