/*
 * Turns a step of the sign-in flow into the title, view and way back to show for it. screenOf
 * looks the step up in a table, with the sign-in screen for steps that have no entry, and wraps
 * the way back in a call to goTo. localOwner is read at the time of the call, so a title that
 * should follow it needs screenOf to run again, as inside a computed.
 */
import type { Component } from 'vue'
import { useEditorAuth, type AuthStep } from '../services/accountSession'
import ChooseOrgView from './ChooseOrgView.vue'
import ForgotView from './ForgotView.vue'
import NoOrgView from './NoOrgView.vue'
import ResetView from './ResetView.vue'
import SignInView from './SignInView.vue'
import SignUpView from './SignUpView.vue'
import TwoFactorView from './TwoFactorView.vue'
import VerifyEmailView from './VerifyEmailView.vue'

/** How one step of the sign-in flow is shown, on the full page or over an open editor. */
export interface AuthScreen {
  title: string
  view: Component
  /** Null where the flow has no way back. */
  back: (() => void) | null
}

interface Screen {
  title: string
  /** Where nothing is mailed. */
  titleHere?: string
  view: Component
  backTo?: AuthStep
}

const screens: Partial<Record<AuthStep, Screen>> = {
  signUp: { title: 'Create your account', view: SignUpView, backTo: 'signIn' },
  verifyEmail: { title: 'Confirm your email', view: VerifyEmailView, backTo: 'signIn' },
  forgot: { title: 'Reset password', view: ForgotView, backTo: 'signIn' },
  reset: { title: 'Check your email', titleHere: 'Choose a new password', view: ResetView, backTo: 'forgot' },
  twoFactor: { title: 'Two-factor', view: TwoFactorView, backTo: 'signIn' },
  chooseOrg: { title: 'Choose a workspace', view: ChooseOrgView },
  noOrg: { title: 'Almost there', view: NoOrgView },
}
const signInScreen: Screen = { title: 'Welcome back', view: SignInView }

export function screenOf(step: AuthStep): AuthScreen {
  // Without a titleHere both titles are the same. For reset, a local owner gets 'Choose a new
  // password' and others 'Check your email'.
  const { title, titleHere = title, view, backTo } = screens[step] ?? signInScreen
  const { localOwner, goTo } = useEditorAuth()
  return { title: localOwner.value ? titleHere : title, view, back: backTo ? () => goTo(backTo) : null }
}
