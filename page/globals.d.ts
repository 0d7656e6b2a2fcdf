import type { PageHost } from '../bridge/host'
import type { TovuShell } from '../bridge/tovuShell'

declare global {
  interface Window {
    /** Only in application windows; panels and foreign frames have none. */
    __tovuHost?: PageHost
    tovuShell: TovuShell
  }

  /** Settings of the build; each may be left out. */
  interface ImportMetaEnv {
    readonly VITE_TERMS_URL?: string
    readonly VITE_PRIVACY_URL?: string
    readonly VITE_RECAPTCHA_SITE_KEY?: string
  }
}
