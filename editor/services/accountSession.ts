/*
 * Keeps the one account session of the page: who is signed in, which sign-in screen shows and
 * which workspace is active. The state lives in refs of this module, and the actions that
 * `useEditorAuth` hands out move it from step to step. A sign-in, a confirmed address or a resumed
 * session all lead through `enterWorkspace` to `chooseOrg`, which puts the workspace and the
 * request headers into the shell's connection and sets the step to `ready`. Leaving and expiry
 * undo this in `endSession` and `expireSession`. `configureAuth` has to run before `restore` and
 * before `useEditorAuth`, which reads the configuration once per call.
 */
import { readonly, ref, shallowRef, type Ref } from 'vue'
import type { LocalOwner } from '../../bridge/localOwner'
import { authRequest, configureAuthRequests } from './authRequest'
import {
  currentEditorShell,
  installEditorShell,
  type AccountUser,
  type AuthConfig,
  type AuthFailure,
} from './editorShell'
import { forgetCachedProfile } from './cachedProfile'
import { inTime } from './inTime'
import { clearMediaCache } from './mediaCache'
import { pause } from './pause'
import { markOf } from './project/keptKeys'
import { mayWorkLater } from './project/uploads/uploadResult'
import { recaptchaToken } from './recaptcha'
import {
  authHeaders,
  clearSession,
  configureTokenModule,
  currentSessionOrgId,
  currentSessionUser,
  latestRefreshToken,
  loadStoredSession,
  onSessionExpired,
  refreshSingleFlight,
  scheduleTokenRefresh,
  setSessionOrg,
  storeSession,
  syncAuthHeaders,
  validAccessToken,
} from './sessionTokens'
import { useActiveOrg } from './sharedState'
import { editorStorage } from './storage'
import { resetStoragePrompt } from './storagePrompt'

/**
 * The screen that shows. `restoring` is the start, before it is known whether anybody is signed
 * in, and `ready` means that a workspace is active and the editor may open.
 */
export type AuthStep =
  | 'restoring'
  | 'signIn'
  | 'signUp'
  | 'verifyEmail'
  | 'forgot'
  | 'reset'
  | 'twoFactor'
  | 'chooseOrg'
  | 'noOrg'
  | 'ready'

/**
 * The index signature lets further fields of the server's answer through without naming them.
 */
export interface Organization {
  id: string
  name: string
  [field: string]: unknown
}

/** "totp" is an authenticator app; for the others the server sends a code. */
export type MfaMethod = 'totp' | 'sms' | 'email'

/**
 * `token` ties the code to the password that was just accepted; it goes back to the server with
 * the code and with each request for another one.
 */
export interface MfaChallenge {
  token: string
  method: MfaMethod
  methods: MfaMethod[]
}

/** Present while the person signs in again over an open editor. */
export interface ReauthMark {
  /**
   * The workspace to go back to. It outranks the configured preference, and `chooseOrg` drops the
   * mark once a workspace is entered.
   */
  orgId: string | null
  /** Whose session ended. */
  email: string | null
}

interface SignUpForm {
  firstName: string
  lastName: string
  email: string
  password: string
  passwordConfirmation: string
  /** Names the first workspace. */
  companyName?: string
}

interface SignedIn {
  accessToken: string
  refreshToken: string
  user: AccountUser
  /**
   * When it is left out, the account counts as having no workspace and `adoptSignIn` goes on to
   * create the first one.
   */
  organizations?: Organization[]
}

/**
 * One of three outcomes, which `signIn` tests in this order: a second factor is needed, the
 * address is unconfirmed, or the tokens are there.
 */
type SignInAnswer = Partial<SignedIn> & {
  requiresMfa?: boolean
  mfaToken?: string
  defaultMethod?: MfaMethod
  availableMethods?: MfaMethod[]
  emailNotVerified?: boolean
}

/**
 * Kept in storage because the workspace is created only after the address is confirmed, and the
 * page may be reloaded in between.
 */
const companyKey = 'tovu-mallo-pending-company'
/** Tells the other windows who signed out last. */
const signedOutKey = 'tovu-mallo-signed-out'
/**
 * Counted in code points, not UTF-16 units; see `defaultWorkspaceName`.
 */
const longestWorkspaceName = 100
const localCloudBackWithinMs = 20_000
const askAgainMs = 5000

const sessionExpired = 'Your session expired. Please sign in again.'
const serverAway =
  'The server can’t be reached. Check the connection — you are signed in again as soon as it is back.'

const step = ref<AuthStep>('restoring')
const busy = ref(false)
const error = ref('')
const notice = ref('')
/**
 * The shallow refs notice a new value, not a change inside it, so replace the object or list
 * instead of editing it.
 */
const user = shallowRef<AccountUser | null>(null)
const organizations = shallowRef<Organization[]>([])
const activeOrgId = ref<string | null>(null)
/**
 * Carries the address from one form to the next, since the code and reset forms don't ask for it
 * again.
 */
const pendingEmail = ref('')
const mfa = shallowRef<MfaChallenge | null>(null)
const reauth = shallowRef<ReauthMark | null>(null)
const localOwner = shallowRef<LocalOwner | null>(null)

let config: AuthConfig = { mode: 'login' }
let pendingCompany = ''
let hasRestored = false

/** Call it before `restore`, each time the sign-in gate is mounted. */
export function configureAuth(newConfig: AuthConfig, apiBase: string): void {
  // Sign-up is allowed unless the host sets it to false. An explicit undefined overwrites the
  // default here, but `signupAllowed` compares with false and still comes out true.
  config = { signup: true, ...newConfig }
  configureTokenModule({ apiBase, storageKey: config.storageKey })
  configureAuthRequests(apiBase)
  // Picks up a company name from before a reload. The shell must be installed by now, or nothing
  // is found.
  pendingCompany = currentEditorShell()?.storage?.get(companyKey) ?? ''
}

/** Who is signed in, to which workspace, and every account action; one session for the whole page. */
export function useEditorAuth() {
  // The state is given out for reading, while `error` and `notice` stay writable for the views.
  return {
    step: readonly(step),
    busy: readonly(busy),
    user: user as Readonly<Ref<AccountUser | null>>,
    organizations: organizations as Readonly<Ref<readonly Organization[]>>,
    activeOrgId: readonly(activeOrgId),
    pendingEmail: readonly(pendingEmail),
    mfa: mfa as Readonly<Ref<MfaChallenge | null>>,
    reauth: reauth as Readonly<Ref<ReauthMark | null>>,
    /** Whose machine this is, where its own cloud serves; known once the sign-in shows. */
    localOwner: localOwner as Readonly<Ref<LocalOwner | null>>,
    error,
    notice,
    signupAllowed: config.signup !== false,
    legal: { terms: config.termsUrl, privacy: config.privacyUrl },
    usesRecaptcha: Boolean(config.recaptchaSiteKey),
    restore,
    signIn,
    signInAsOwner,
    submitTwoFactor,
    resendTwoFactor,
    useTwoFactorMethod: chooseTwoFactorMethod,
    createAccount,
    confirmEmail,
    resendEmailCode,
    requestPasswordReset,
    completePasswordReset,
    chooseOrg,
    createWorkspace,
    refreshOrganizations,
    signOut: () => leave(),
    /** After the account was deleted. */
    signOutForGood: () => leave({ forGood: true }),
    goTo,
    updateUser,
  }
}

// ---- Running an action ----

/** Marks the action as running and keeps whatever it throws away from the views. */
async function act(work: () => Promise<void>): Promise<void> {
  // `busy` does more than inform the views: `resumeWhenAnswered` holds back while it is set, so a
  // stored session can't be taken up in the middle of a sign-in.
  busy.value = true
  error.value = ''
  try {
    await work()
  } catch (thrown) {
    error.value = thrown instanceof Error ? `${thrown.name}: ${thrown.message}` : String(thrown)
  } finally {
    busy.value = false
  }
}

/** Posts and answers whether it went well; a refusal becomes the error that the views show. */
async function sent(path: string, body: object, fallback: string): Promise<boolean> {
  const answer = await authRequest(path, body)
  // `||` and not `??`, so an empty message from the server gives way to the fallback as well.
  if (!answer.ok) error.value = answer.error || fallback
  return answer.ok
}

/** As `sent`, where the answer is needed too. */
async function asked<T>(
  path: string,
  body: object | undefined,
  fallback: string,
  token?: string,
): Promise<T | null> {
  const answer = await authRequest<T>(path, body, token)
  // Judged by the data, not by `ok`: a success with an empty body is of no use to the caller and
  // shows the fallback.
  if (!answer.data) error.value = answer.error || fallback
  return answer.data
}

async function withCaptcha(body: object, action: 'login' | 'signup' | 'forgot_password'): Promise<object> {
  const token = await recaptchaToken(config.recaptchaSiteKey, action)
  // Without a token the body goes out unchanged and the server decides whether that will do.
  return token ? { ...body, recaptchaToken: token } : body
}

// ---- Signing in ----

/** Takes up the stored session; only the first call of the page does anything. */
async function restore(): Promise<void> {
  if (hasRestored) return
  hasRestored = true
  // Registered before the first refresh, so that a refusal of the stored session reaches
  // `expireSession` too.
  onSessionExpired(expireSession)
  const isStored = loadStoredSession()
  user.value = currentSessionUser()
  const token = isStored ? await refreshPatiently() : null
  if (token) return resume(token)
  await letOwnerIn(user.value)
  // A refresh token that is still there means the server did not refuse the session. The retries
  // run on their own, so that `restore` can finish and the sign-in form can be used meanwhile.
  if (step.value === 'signIn' && latestRefreshToken() !== null) void resumeWhenAnswered()
}

/** The stored session may well be good: it is taken up once the server answers, if the sign-in still shows then. */
async function resumeWhenAnswered(): Promise<void> {
  error.value = serverAway
  while (step.value === 'signIn' && latestRefreshToken() !== null) {
    await pause(askAgainMs)
    // While an action of the person runs, this round is skipped, so that two sessions don't
    // compete.
    const token = busy.value ? null : await refreshSingleFlight()
    // The refresh took time, so the step and `busy` are checked again: the person may have started
    // to sign in or opened another form.
    if (!token || busy.value || step.value !== 'signIn') continue
    error.value = ''
    return resume(token)
  }
  // Replaces the loop's own message and no other, so an error that an action has set since then
  // stays.
  if (error.value === serverAway) error.value = sessionExpired
}

async function resume(token: string): Promise<void> {
  user.value = currentSessionUser()
  // Remembered across the request, because an answer that comes late must not pull the person away
  // from a form they have opened.
  const shown = step.value
  const answer = await authRequest<Organization[]>('/organizations', undefined, token)
  if (step.value !== shown) return // the person went on to another form
  if (!answer.data) {
    // Set before the retry starts, because its loop runs only while the sign-in shows. The retry
    // then puts its own message in place of the error right away.
    step.value = 'signIn'
    error.value = answer.error ?? ''
    if (mayWorkLater(answer.status)) void resumeWhenAnswered()
    return
  }
  organizations.value = answer.data
  await enterWorkspace()
}

/** The cloud of this machine may just be starting again, and its session is good then. */
async function refreshPatiently(): Promise<string | null> {
  const until = Date.now() + localCloudBackWithinMs
  for (;;) {
    const token = await refreshSingleFlight()
    // Waiting makes sends sense only where the shell reports an owner of this machine and the
    // session wasn't refused. Otherwise the first answer stands and nothing delays the start.
    const mayComeBack = latestRefreshToken() !== null && (await currentEditorShell()?.localOwner?.())
    if (token || !mayComeBack || Date.now() > until) return token
    await pause(500)
  }
}

let lettingIn: Promise<void> | null = null

/**
 * Where a session ended or never was: the owner of this machine goes on at once while no password is set, since
 * nobody could type one. Anybody else, and the owner after signing out, gets to the sign-in.
 */
function letOwnerIn(lastPerson: AccountUser | null): Promise<void> {
  // Expiry and `restore` can both get here at the same time. They share one run, and the person
  // given by the first call counts.
  lettingIn ??= enterOrSignIn(lastPerson).finally(() => (lettingIn = null))
  return lettingIn
}

async function enterOrSignIn(lastPerson: AccountUser | null): Promise<void> {
  step.value = 'restoring'
  await findLocalOwner()
  const owner = localOwner.value
  const isOwner = !lastPerson?.email || lastPerson.email === owner?.email
  if (owner && !owner.hasPassword && isOwner) await signInAsOwner()
  // A successful sign-in has moved the step on already. If it failed or was not tried, the step
  // still says `restoring`, and without this line the page would stay there.
  if (step.value === 'restoring') step.value = 'signIn'
}

async function findLocalOwner(): Promise<void> {
  // A lookup that fails counts as a machine without an owner, so the ordinary sign-in shows
  // instead of an error.
  localOwner.value =
    (await currentEditorShell()
      ?.localOwner?.()
      .catch(() => null)) ?? null
}

const signInAsOwner = () =>
  act(async () => {
    notice.value = ''
    const answer = await currentEditorShell()?.signInLocalOwner?.()
    if (answer) return adoptSignIn(answer)
    // Looks again to tell two failures apart: an owner who is found now needs a password, and no
    // owner means that the local cloud is silent.
    await findLocalOwner()
    error.value = localOwner.value
      ? 'This account has a password now. Sign in with it.'
      : 'The cloud of this computer doesn’t answer. Start Tovu-Mallo again.'
  })

const signIn = (email: string, password: string) =>
  act(async () => {
    notice.value = ''
    // Set before the request, because the second factor and the confirmation both send this
    // address. The password goes out untrimmed, since spaces may belong to it.
    pendingEmail.value = email.trim()
    const body = await withCaptcha({ email: pendingEmail.value, password }, 'login')
    const answer = await asked<SignInAnswer>('/auth/login', body, 'Could not sign in.')
    if (!answer) return
    if (answer.requiresMfa) {
      const method = answer.defaultMethod ?? 'totp'
      // Fills the gaps of a sparse answer: without a default method it is `totp`, and without a
      // list the default is the one choice.
      mfa.value = { token: answer.mfaToken ?? '', method, methods: answer.availableMethods ?? [method] }
      notice.value = ''
      step.value = 'twoFactor'
    } else if (answer.emailNotVerified) {
      notice.value = 'Confirm your email address to finish setting up your account.'
      step.value = 'verifyEmail'
    } else {
      await adoptSignIn(answer as SignedIn)
    }
  })

async function adoptSignIn(answer: SignedIn): Promise<void> {
  // Without a mark there is no open editor to care for. An ended session whose email is unknown
  // counts as somebody else's.
  const isSomebodyElse = reauth.value !== null && reauth.value.email !== answer.user.email
  // Has to happen before the new session is stored, or the last person's work would be finished
  // under the next one's name. The wait is limited, so work that hangs can't block the sign-in.
  if (isSomebodyElse) await inTime(lastWork(), lastWorkMs) // what is still open is the last person's
  storeSession({ accessToken: answer.accessToken, refreshToken: answer.refreshToken, user: answer.user })
  user.value = answer.user
  organizations.value = answer.organizations ?? []
  mfa.value = null
  await enterWorkspace()
}

const submitTwoFactor = (code: string) =>
  act(async () => {
    const challenge = mfa.value
    // Without a challenge there is nothing to check the code against, so the person starts over.
    if (!challenge) {
      step.value = 'signIn'
      return
    }
    const body = { email: pendingEmail.value, code: code.trim(), mfaToken: challenge.token }
    const answer = await asked<SignedIn>('/auth/verify-mfa', body, 'That code was not accepted.')
    if (answer) await adoptSignIn(answer)
  })

const resendTwoFactor = (method: MfaMethod) =>
  act(async () => {
    const challenge = mfa.value
    if (!challenge) return
    const body = { email: pendingEmail.value, mfaToken: challenge.token, method }
    if (!(await sent('/auth/resend-mfa', body, 'Could not send another code.'))) return
    // The method changes only after the server has accepted the request; on a refusal the view
    // still names the method whose code the person may have.
    mfa.value = { ...challenge, method }
    notice.value = 'A new code is on its way.'
  })

async function chooseTwoFactorMethod(method: MfaMethod): Promise<void> {
  if (!mfa.value || mfa.value.method === method) return
  // An authenticator app makes its codes itself, so switching to it needs no request.
  if (method !== 'totp') return resendTwoFactor(method)
  mfa.value = { ...mfa.value, method }
  notice.value = ''
  error.value = ''
}

// ---- Creating an account, lost passwords ----

const createAccount = (form: SignUpForm) =>
  act(async () => {
    const { password, passwordConfirmation } = form
    const email = form.email.trim()
    // Names that are blank after trimming are sent as null.
    const names = { firstName: form.firstName.trim() || null, lastName: form.lastName.trim() || null }
    const body = await withCaptcha({ ...names, email, password, passwordConfirmation }, 'signup')
    if (!(await sent('/auth/signup', body, 'Could not create the account.'))) return
    pendingEmail.value = email
    // Done only once the account exists, so a refused form leaves no name behind for a later
    // workspace.
    rememberCompany(form.companyName?.trim() ?? '')
    notice.value = localOwner.value
      ? 'Account created. Enter its confirmation code to go on.'
      : 'Account created. Check your email for a confirmation code.'
    step.value = 'verifyEmail'
  })

const confirmEmail = (code: string) =>
  act(async () => {
    const body = { email: pendingEmail.value, code: code.trim() }
    const answer = await asked<Partial<SignedIn>>('/auth/verify-email', body, 'That code was not accepted.')
    if (!answer) return
    // A success without an access token means that there was nothing left to confirm, so the
    // person signs in by hand.
    if (answer.accessToken) return adoptSignIn(answer as SignedIn)
    notice.value = 'That address is already confirmed — sign in below.'
    step.value = 'signIn'
  })

const resendEmailCode = () =>
  act(async () => {
    const body = { email: pendingEmail.value }
    if (!(await sent('/auth/resend-verification', body, 'Could not send another code.'))) return
    notice.value = 'A new code is on its way.'
  })

const requestPasswordReset = (email: string) =>
  act(async () => {
    const body = await withCaptcha({ email: email.trim() }, 'forgot_password')
    if (!(await sent('/auth/forgot-password', body, 'Could not send a reset code.'))) return
    // `completePasswordReset` sends this address together with the code, so it has to be set
    // before the step changes.
    pendingEmail.value = email.trim()
    notice.value = ''
    step.value = 'reset'
  })

const completePasswordReset = (form: { code: string; password: string; passwordConfirmation: string }) =>
  act(async () => {
    const body = { ...form, email: pendingEmail.value, code: form.code.trim() }
    if (!(await sent('/auth/reset-password', body, 'Could not reset the password.'))) return
    step.value = 'signIn'
    notice.value = 'Password changed. Sign in with your new one.'
  })

// ---- Workspaces ----

async function enterWorkspace(): Promise<void> {
  // The session may remember a workspace from before, and that one is tried first. Where none
  // could be set up, `ensureWorkspace` has already put the reason into `error`.
  if (await ensureWorkspace()) pickOrganization(currentSessionOrgId())
  else step.value = 'noOrg'
}

function pickOrganization(orgId: string | null): void {
  const available = organizations.value
  if (available.length === 0) {
    step.value = 'noOrg'
    return
  }
  // The first of the three that is set is the wish, even if it is no longer in the list; the later
  // ones aren't tried then. With home and work available and a wish for a third, the person
  // chooses. With home alone, home is entered.
  const wanted = orgId ?? reauth.value?.orgId ?? config.preferOrgId
  const only = available.length === 1 ? available[0] : undefined
  const chosen = available.find(({ id }) => id === wanted) ?? only
  if (chosen) chooseOrg(chosen.id)
  else step.value = 'chooseOrg'
}

function chooseOrg(orgId: string): void {
  activeOrgId.value = orgId
  setSessionOrg(orgId)
  // Comes before the step turns `ready`, so that whatever opens then finds the workspace and the
  // headers in the connection.
  installSessionConnection(orgId)
  scheduleTokenRefresh()
  const { email, id } = user.value ?? {}
  // The person is named by the same mark that `endSession` uses when it puts their media away, so
  // the two match.
  if (email) void currentEditorShell()?.giveBackLocalMedia?.(markOf(email), id)
  // Removes this person's own sign-out mark. If it stayed, `expireSession` would take the next
  // expiry for a sign-out in another window and close the editor.
  if (hasSignedOut(user.value)) editorStorage().set(signedOutKey, '')
  // Cleared this late because `adoptSignIn` and `pickOrganization` both read it on the way here.
  reauth.value = null
  step.value = 'ready'
  error.value = ''
  notice.value = ''
  if (user.value) config.onSession?.({ user: user.value, orgId })
}

/** Makes the account's first workspace where it has none. */
async function ensureWorkspace(): Promise<boolean> {
  if (organizations.value.length > 0) return true
  // A new account has its tokens stored before this runs; without a valid one, no request is sent
  // and the caller shows `noOrg`.
  const token = await validAccessToken()
  if (!token) return false
  const created = await authRequest<Organization>('/organizations', { name: defaultWorkspaceName() }, token)
  if (!created.ok) {
    error.value = created.error || 'Could not set up your workspace.'
    return false
  }
  // The list is preferred, but when it fails or comes back empty, the workspace from the
  // creation's own answer will do.
  const listed = await authRequest<Organization[]>('/organizations', undefined, token)
  if (listed.data?.length) organizations.value = listed.data
  else if (created.data?.id) organizations.value = [created.data]
  else {
    error.value = 'Workspace created, but we could not read it back.'
    return false
  }
  // Forgotten only after success, so a second try after a failure still uses the company's name.
  rememberCompany('')
  return true
}

function defaultWorkspaceName(): string {
  const { firstName, email } = user.value ?? {}
  // `Array.from` splits by code points, so the cut can't halve an emoji that takes two UTF-16
  // units. A missing name becomes empty and falls through to the next candidate.
  const shortened = (name?: string | null) =>
    Array.from(name?.trim() ?? '')
      .slice(0, longestWorkspaceName)
      .join('')
  return shortened(pendingCompany) || shortened(firstName) || email?.split('@')[0] || 'My workspace'
}

function rememberCompany(name: string): void {
  pendingCompany = name
  currentEditorShell()?.storage?.set(companyKey, name)
}

const createWorkspace = () =>
  act(async () => {
    // On failure the step stays as it is and the error set by `ensureWorkspace` shows, so the
    // person can try again.
    if (await ensureWorkspace()) pickOrganization(currentSessionOrgId())
  })

const refreshOrganizations = () =>
  act(async () => {
    const token = await validAccessToken()
    if (!token) return expireSession()
    const answer = await asked<Organization[]>('/organizations', undefined, 'Could not check.', token)
    if (!answer) return
    organizations.value = answer
    pickOrganization(currentSessionOrgId())
    // `pickOrganization` sets `noOrg` for an empty list without a message. This tells the person
    // that the check did run.
    if (step.value === 'noOrg') error.value = 'Still no workspace on this account.'
  })

// ---- The session's place in the shell's connection ----

let hostOnAuthFailure: ((reason: AuthFailure) => void) | undefined

/**
 * Stands in for the host's own handler, which still hears of each failure first. Only
 * `unauthorized` ends the session.
 */
function onAuthFailure(reason: AuthFailure): void {
  hostOnAuthFailure?.(reason)
  if (reason === 'unauthorized') expireSession()
}

/** Tells every client of the API which workspace to use and how to sign its requests. */
export function installSessionConnection(orgId: string): void {
  const shell = currentEditorShell()
  if (!shell) return
  const { connection } = shell
  // On a second choice of workspace the connection already carries this module's handler. Taking
  // that for the host's would make `onAuthFailure` call itself without end.
  if (connection.onAuthFailure !== onAuthFailure) hostOnAuthFailure = connection.onAuthFailure
  // A function, so that each call gets the headers valid at that time, even after the tokens were
  // refreshed.
  const getAuthHeaders = () => syncAuthHeaders() ?? authHeaders()
  installEditorShell({ ...shell, connection: { ...connection, orgId, getAuthHeaders, onAuthFailure } })
  useActiveOrg() // those who already watch the shared value hear of the change
}

// ---- Leaving ----

const lastWorkMs = 5000
let lastWork = (): Promise<unknown> => Promise.resolve()

/** What is done when a person leaves, while the session is still theirs. */
export function beforeSignOut(work: () => Promise<unknown>): void {
  // There is one slot: a later call replaces the work registered before.
  lastWork = work
}

let leaving: Promise<void> | null = null

/** What the person chose on this device comes back when they do; a deleted account never does. */
function leave({ forGood = false } = {}): Promise<void> {
  // A second call while one runs joins it, and the first call's `forGood` counts. `expireSession`
  // also does nothing during that time.
  leaving ??= endSession(forGood).finally(() => (leaving = null))
  return leaving
}

async function endSession(forGood: boolean): Promise<void> {
  // After an expiry `user` is empty, and the mark for signing in again still knows whose editor is
  // open.
  const person = user.value?.email ?? reauth.value?.email
  // Written before the waiting below, so other windows can already tell this sign-out from an
  // expiry.
  if (person) editorStorage().set(signedOutKey, markOf(person))
  if (!forGood) await inTime(lastWork(), lastWorkMs)
  // Both tokens are fetched after the last work, which may have refreshed them, and before
  // `clearSession` discards them. The request to the server isn't awaited, so a silent server
  // doesn't hold the person back.
  const token = await validAccessToken()
  const refreshToken = latestRefreshToken()
  if (token) void authRequest('/auth/logout', { refreshToken }, token)
  clearMediaCache().catch(() => undefined)
  resetStoragePrompt()
  currentEditorShell()
    ?.forgetLocalMedia?.(forGood || !person ? undefined : markOf(person))
    .catch(() => undefined)
  clearSession()
  forgetPerson()
  forgetCachedProfile()
  void findLocalOwner()
  pendingEmail.value = ''
  rememberCompany('')
  // Without this, the next person to sign in would be compared with the one who left and taken
  // back to their workspace.
  reauth.value = null
  error.value = ''
  notice.value = 'You have been signed out.'
  step.value = 'signIn'
  config.onSession?.(null)
}

/** Of somebody who isn't signed in. What the last person still had on its way ends nothing there. */
const outerSteps: readonly AuthStep[] = ['signIn', 'signUp', 'verifyEmail', 'forgot', 'reset', 'twoFactor']

/** Ends a session that the server no longer accepts. An open editor stays, with the sign-in laid over it. */
export function expireSession(wasSignedOut = false): void {
  // Several requests can be refused at once: the first one ends the session, and the rest find a
  // mark, a sign-out under way or an outer step, and change nothing.
  if (leaving || reauth.value || outerSteps.includes(step.value)) return
  if (hasSignedOut(user.value)) return void leave() // in another window: nothing of theirs stays on screen here
  // The step, the workspace and the person are read first, because the next calls clear them.
  const wasReady = step.value === 'ready'
  const orgId = activeOrgId.value ?? currentSessionOrgId()
  const person = user.value
  clearSession()
  forgetPerson()
  // Only an open editor gets the mark. From `restoring` or `chooseOrg` there is nothing to return
  // to, so the error explains the sign-in instead.
  if (wasReady) reauth.value = { orgId, email: person?.email ?? null }
  error.value = wasReady ? '' : sessionExpired
  step.value = 'signIn'
  config.onSession?.(null)
  if (wasSignedOut)
    void findLocalOwner() // by its person, in another window: nobody is let in by themselves
  else if (currentEditorShell()?.localOwner) void letOwnerIn(person)
}

const hasSignedOut = (person: AccountUser | null) =>
  Boolean(person?.email) && editorStorage().get(signedOutKey) === markOf(person?.email ?? '')

/**
 * Leaves `reauth` and `pendingEmail` alone; `endSession` clears those itself, while an expiry
 * still needs to know whose editor is open.
 */
function forgetPerson(): void {
  user.value = null
  organizations.value = []
  activeOrgId.value = null
  mfa.value = null
}

function goTo(target: AuthStep): void {
  error.value = ''
  // The two steps that wait for a code keep the notice, which may be what tells the person that a
  // code was sent.
  if (target !== 'verifyEmail' && target !== 'reset') notice.value = ''
  step.value = target
}

function updateUser(changed: AccountUser): void {
  // Ignored when nobody is signed in, so a profile answer that arrives after signing out can't
  // bring the person back.
  if (user.value) user.value = changed
}
