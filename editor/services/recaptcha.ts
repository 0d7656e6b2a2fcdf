import { inTime } from './inTime'

/** The captcha provider's script, loaded only where the host gave a site key. */
interface CaptchaProvider {
  ready(fn: () => void): void
  execute(siteKey: string, options: { action: string }): PromiseLike<string>
}

type CaptchaAction = 'login' | 'signup' | 'forgot_password'

const scriptId = 'tovu-mallo-recaptcha'
const badgeStyleId = 'tovu-mallo-recaptcha-css'
const patienceMs = 8_000

let loading: Promise<CaptchaProvider | null> | null = null

const loadedProvider = () => (window as { grecaptcha?: CaptchaProvider }).grecaptcha ?? null

export function loadRecaptcha(siteKey: string): Promise<CaptchaProvider | null> {
  if (typeof document === 'undefined') return Promise.resolve(null)
  const provider = loadedProvider()
  if (provider) return Promise.resolve(provider)
  if (loading) return loading
  // An earlier script that ran out of time may still arrive; a second one would not be faster.
  if (document.getElementById(scriptId)) return Promise.resolve(null)
  const load = inTime(scriptLoaded(siteKey), patienceMs)
  loading = load
  void load.then(loaded => {
    if (!loaded) loading = null
  })
  return load
}

function scriptLoaded(siteKey: string): Promise<CaptchaProvider | null> {
  return new Promise(resolve => {
    const script = document.createElement('script')
    script.id = scriptId
    script.src = `https://www.google.com/recaptcha/api.js?render=${encodeURIComponent(siteKey)}`
    script.async = true
    script.defer = true
    script.onload = () => {
      const provider = loadedProvider()
      if (provider) provider.ready(() => resolve(provider))
      else resolve(null)
    }
    script.onerror = () => resolve(null)
    document.head.append(script)
  })
}

/** A token for the server, or null: a request without one is still sent, and the server decides. */
export async function recaptchaToken(
  siteKey: string | undefined,
  action: CaptchaAction,
): Promise<string | null> {
  if (!siteKey) return null
  try {
    const provider = await loadRecaptcha(siteKey)
    return provider && (await inTime(Promise.resolve(provider.execute(siteKey, { action })), patienceMs))
  } catch {
    return null
  }
}

/** Hides the provider's floating badge. */
export function hideRecaptchaBadge(): void {
  if (document.getElementById(badgeStyleId)) return
  const style = document.createElement('style')
  style.id = badgeStyleId
  style.textContent = '.grecaptcha-badge { visibility: hidden; }'
  document.head.append(style)
}
