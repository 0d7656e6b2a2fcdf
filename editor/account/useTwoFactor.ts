/*
 * Holds the state of two-factor sign-in and of the one setup that can be open at a time. Email is
 * turned on by a single request; an authenticator app or a phone first opens a setup, which a
 * typed code then confirms. Successful changes end by asking the server for the status again, so
 * what is shown is what the server holds.
 */
import { toDataURL } from 'qrcode'
import { ref } from 'vue'
import type { MfaMethod } from '../services/accountSession'
import { currentEditorShell } from '../services/editorShell'
import type { AccountActions } from './accountActions'
import { MfaApi, type MfaStatus } from './accountApi'

export type TwoFactor = ReturnType<typeof useTwoFactor>

/** The second step of signing in: which methods are set up, and setting one up. */
export function useTwoFactor(actions: AccountActions) {
  const status = ref<MfaStatus | null>(null)
  const isLoading = ref(false)
  /** The method whose setup is open. */
  const setup = ref<'totp' | 'sms' | null>(null)
  const secret = ref('')
  const qrImage = ref('')
  const code = ref('')
  const phone = ref('')
  const isCodeSent = ref(false)
  /** Of the codes that the cloud of this computer would otherwise mail or text. */
  const codeFolder = ref<string>()

  async function load() {
    isLoading.value = true
    // Both are asked at once. Outside a shell that has localOwner the second is simply undefined,
    // and a rejection becomes null, so neither keeps the status from showing.
    const [{ data }, owner] = await Promise.all([
      MfaApi.status(),
      currentEditorShell()
        ?.localOwner?.()
        .catch(() => null),
    ])
    // A failed first load leaves null here, unlike refresh, which keeps the old status.
    status.value = data
    codeFolder.value = owner?.outbox
    isLoading.value = false
  }

  /** After a change; what is shown stays until the news is there. */
  async function refresh() {
    const { data } = await MfaApi.status()
    if (data) status.value = data
  }

  // Clears what an earlier attempt left behind. Email returns without opening a setup, as there is
  // no code to type.
  async function start(method: MfaMethod) {
    code.value = ''
    isCodeSent.value = false
    if (method === 'email') return turnOnEmail()
    if (method === 'totp') return startTotp()
    setup.value = 'sms'
  }

  async function turnOnEmail() {
    const answer = await actions.during('mfa', MfaApi.setupEmail())
    if (answer.error) return actions.refuse(answer, 'Could not turn that on.')
    await refresh()
    actions.say('success', 'Email codes are on.')
  }

  async function startTotp() {
    const answer = await actions.during('mfa', MfaApi.setupTotp())
    if (!answer.data) return actions.refuse(answer, 'Could not start the setup.')
    // The secret and its picture are in place before setup is set, so the opened step has both to
    // show.
    secret.value = answer.data.secret
    // Without a picture the secret can still be typed.
    qrImage.value = await toDataURL(answer.data.otpAuthUrl, { width: 190, margin: 1 }).catch(() => '')
    setup.value = 'totp'
  }

  async function sendCode() {
    const answer = await actions.during('mfa', MfaApi.setupSms(phone.value.trim()))
    if (answer.error) return actions.refuse(answer, 'Could not send that code.')
    // Set only once the server has accepted the number; a refusal leaves the step where it was.
    isCodeSent.value = true
    actions.say('info', 'Code sent.')
  }

  async function confirm() {
    const given = code.value.trim()
    // Codes are trimmed, so a pasted one may carry spaces at its ends. Whatever is not sms is
    // checked as an authenticator code.
    const request = setup.value === 'sms' ? MfaApi.verifySms(given) : MfaApi.verifyTotp(given)
    const answer = await actions.during('mfa', request)
    if (answer.error) return actions.refuse(answer, 'That code didn’t match.')
    endSetup()
    await refresh()
    actions.say('success', 'Two-factor is on.')
  }

  function endSetup() {
    if (setup.value) void MfaApi.cancelSetup()
    setup.value = null
    // Emptied with the rest, so the secret does not stay in memory here and the next setup starts
    // blank.
    secret.value = ''
    qrImage.value = ''
    code.value = ''
    phone.value = ''
    isCodeSent.value = false
  }

  async function copySecret() {
    // Writing to the clipboard can be rejected, for example when the browser denies permission;
    // the secret can still be copied by hand.
    try {
      await navigator.clipboard.writeText(secret.value)
      actions.say('info', 'Secret copied.')
    } catch {
      actions.say('error', 'Could not copy it. Select the secret and copy it by hand.')
    }
  }

  async function makeDefault(method: MfaMethod) {
    const answer = await MfaApi.setDefault(method)
    if (answer.error) actions.refuse(answer, 'Could not change the default.')
    else await refresh()
  }

  async function turnOff(method: MfaMethod) {
    const answer = await MfaApi.disable(method)
    if (answer.error) return actions.refuse(answer, 'Could not turn that off.')
    await refresh()
    actions.say('info', 'Turned off.')
  }

  return {
    status,
    isLoading,
    setup,
    secret,
    qrImage,
    code,
    phone,
    isCodeSent,
    codeFolder,
    load,
    start,
    sendCode,
    confirm,
    endSetup,
    copySecret,
    makeDefault,
    turnOff,
  }
}
