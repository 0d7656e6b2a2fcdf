import { watch, type Ref } from 'vue'
import { ApiHandler } from './apiHandler'
import { apiPath } from './apiPath'
import { useActiveOrg, useSharedState } from './sharedState'
import { unwrapped } from './unwrapped'

/** Addresses that the cloud of this computer can't serve, as "POST /video-editor/…", each with the reason. */
export type MissingServices = Readonly<Record<string, string | undefined>>

/** The workspace that was asked for. */
let known: string | null = null

/** What can't be done here, so that screens say it before any work is done. A cloud that can do all has no answer. */
export function useMissingServices(): Ref<MissingServices> {
  const missing = useSharedState<MissingServices>('tovu-missing-services', () => ({}))
  watch(useActiveOrg().orgId, org => org && org !== known && void ask(org, missing), { immediate: true })
  return missing
}

async function ask(org: string, missing: Ref<MissingServices>): Promise<void> {
  known = org
  const path = apiPath`/organizations/${org}/missing-services`
  const { data, status } = await unwrapped<MissingServices>(ApiHandler.get(path))
  if (known !== org) return
  missing.value = data ?? {}
  if (status === 0) known = null // nobody answered: the next screen asks again
}
