import type { Ask } from './call'

/**
 * The account that the cloud of this machine made for the person whose machine it is. Without name and address once
 * it is gone: the folder holds the codes of everybody else too.
 */
export interface LocalOwner {
  name: string
  email: string
  hasPassword: boolean
  /** The folder where codes lie that other clouds would mail. */
  outbox: string
}

/** As the cloud answers a sign-in. */
export interface OwnerSignIn {
  accessToken: string
  refreshToken: string
  user: Record<string, unknown>
  organizations: { id: string; name: string }[]
}

export interface LocalOwnerCalls {
  /** Null with a cloud elsewhere. */
  'tovu:local-owner': () => LocalOwner | null
  /** Null once the owner has set a password. */
  'tovu:sign-in-local-owner': () => OwnerSignIn | null
}

export interface LocalOwnerMethods {
  localOwner: Ask<LocalOwnerCalls['tovu:local-owner']>
  signInLocalOwner: Ask<LocalOwnerCalls['tovu:sign-in-local-owner']>
}
