/*
 * Checks and sends a new password, covering both a change and a first password. Which of the two
 * it is follows from the shared profile, and the profile is updated at the end of a first one.
 */
import { computed, reactive } from 'vue'
import type { AccountActions } from './accountActions'
import { AccountApi } from './accountApi'
import { isNewPassword } from './newPassword'
import type { OwnProfile } from './useOwnProfile'

export type PasswordForm = ReturnType<typeof usePasswordForm>

/** Changes the password, or sets the first one of a machine's owner, who has no old one to type. */
export function usePasswordForm(actions: AccountActions, { user, take }: OwnProfile) {
  const form = reactive({ current: '', next: '', confirmation: '' })
  const hasPassword = computed(() => user.value?.hasPassword !== false)
  // The current password is needed only where there is one; the new one has to pass with its
  // confirmation in both cases.
  const isReady = computed(
    () => (form.current !== '' || !hasPassword.value) && isNewPassword(form.next, form.confirmation),
  )

  async function change() {
    if (!isReady.value || actions.busy.password) return
    const answer = await actions.during(
      'password',
      AccountApi.changePassword({
        currentPassword: form.current,
        password: form.next,
        passwordConfirmation: form.confirmation,
      }),
    )
    if (answer.error) return actions.refuse(answer, 'Could not change your password.')
    // Only after success, so a refused attempt keeps what was typed.
    Object.assign(form, { current: '', next: '', confirmation: '' })
    if (hasPassword.value) return actions.say('success', 'Password changed. Other devices stay signed in.')
    actions.say('success', `Password set. You sign in with it as ${user.value?.email}.`)
    // Comes last because it turns hasPassword true, and the choice of message above needs the old
    // value.
    take({ ...user.value, hasPassword: true })
  }

  return { form, hasPassword, isReady, change }
}
