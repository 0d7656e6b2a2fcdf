/*
 * Keeps two copies of the profile: the last one known from the server and the form being edited.
 * Loading fills the form, saving sends it, and each profile that the server returns goes through
 * one function that stores it and passes it on. A picture is uploaded as a file first and then set
 * by its address.
 */
import { computed, reactive, ref } from 'vue'
import { useEditorAuth } from '../services/accountSession'
import { currentEditorShell } from '../services/editorShell'
import { FilesApi, OrgScopeType } from '../services/filesApi'
import { withoutTrailingSlashes } from '../services/requestHeaders'
import { AccountApi, type AccountProfile } from './accountApi'
import type { AccountActions } from './accountActions'

export type OwnProfile = ReturnType<typeof useOwnProfile>

/** The signed-in person's names, phone and picture, as the account dialog shows and changes them. */
export function useOwnProfile(actions: AccountActions, onUpdated: (profile: AccountProfile) => void) {
  // Starts with what the session knows. Replacing this value does not replace the session's, which
  // is why take also calls onUpdated.
  const user = ref<AccountProfile | null>(useEditorAuth().user.value)
  const form = reactive({ firstName: '', lastName: '', phone: '' })

  // A null or missing field counts as empty text, so a person without a phone has changed nothing
  // while that field is blank.
  const isChanged = computed(() =>
    (['firstName', 'lastName', 'phone'] as const).some(key => form[key] !== (user.value?.[key] ?? '')),
  )

  function fill() {
    form.firstName = user.value?.firstName ?? ''
    form.lastName = user.value?.lastName ?? ''
    form.phone = user.value?.phone ?? ''
  }

  function take(profile: AccountProfile) {
    user.value = profile
    onUpdated(profile)
  }

  async function load() {
    // Shows the known details at once; the second fill below brings in the server's answer.
    fill()
    const { data } = await AccountApi.getProfile()
    if (!data) return
    take(data)
    fill()
  }

  async function save() {
    const answer = await actions.during(
      'profile',
      AccountApi.updateProfile({
        firstName: form.firstName.trim(),
        lastName: form.lastName.trim(),
        phone: form.phone.trim() || null,
      }),
    )
    if (!answer.data) return actions.refuse(answer, 'Could not save those details.')
    take(answer.data)
    actions.say('success', 'Saved.')
  }

  async function setPicture(file: File) {
    const { orgId, apiBase } = currentEditorShell()?.connection ?? {}
    if (!orgId) return
    // Upload and profile update are handed over as one promise, so "avatar" covers both steps.
    await actions.during('avatar', uploadPicture(file, orgId, apiBase ?? ''))
  }

  async function uploadPicture(file: File, orgId: string, apiBase: string) {
    const upload = await FilesApi.upload(orgId, file, { scope: OrgScopeType.ORG })
    const path = upload.data?.file?.streamPath
    if (!path) return actions.refuse(upload, 'Could not upload that picture.')
    // Dropping the slashes at the end of the base keeps a path that begins with one from getting
    // two.
    const answer = await AccountApi.updateProfile({ avatarUrl: withoutTrailingSlashes(apiBase) + path })
    if (answer.data) take(answer.data)
    else actions.refuse(answer, 'Uploaded, but could not set the picture.')
  }

  async function removePicture() {
    const { data } = await actions.during('avatar', AccountApi.updateProfile({ avatarUrl: null }))
    if (data) take(data)
  }

  return { user, form, isChanged, load, save, setPicture, removePicture, take }
}
