import { createHash, createHmac, randomBytes, randomInt, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'

const derive = promisify<string, Buffer, number, { N: number; r: number; p: number; maxmem: number }, Buffer>(
  scrypt,
)
const cost = { N: 32_768, r: 8, p: 1, maxmem: 64 * 1024 * 1024 }

export const randomToken = (): string => randomBytes(32).toString('base64url')

/** For values that are long and random already; passwords and codes need `hashPassword` and `Signer`. */
export const digestOf = (value: string): string => createHash('sha256').update(value).digest('base64url')

export async function hashPassword(password: string): Promise<string> {
  const salt = randomBytes(16)
  return `${salt.toString('base64url')}.${(await derive(password, salt, 32, cost)).toString('base64url')}`
}

export async function passwordMatches(password: string, stored: string): Promise<boolean> {
  const [salt = '', expected = ''] = stored.split('.')
  const given = await derive(password, Buffer.from(salt, 'base64url'), 32, cost)
  return sameText(given.toString('base64url'), expected)
}

/** Letters and digits that nobody mistakes for one another. */
const codeLetters = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789'

export const letterCode = (length: number): string =>
  Array.from({ length }, () => codeLetters.charAt(randomInt(codeLetters.length))).join('')

export const digitCode = (): string => String(randomInt(1_000_000)).padStart(6, '0')

export function sameText(a: string, b: string): boolean {
  const [left, right] = [Buffer.from(a), Buffer.from(b)]
  return left.length === right.length && timingSafeEqual(left, right)
}

/** Signs what this cloud hands out and later gets back: access tokens, upload and download addresses, codes. */
export class Signer {
  constructor(private readonly key: string) {}

  /** Parts are joined with their lengths, so no two lists of parts have the same signature. */
  sign(purpose: string, ...parts: (string | number)[]): string {
    return createHmac('sha256', this.key)
      .update(JSON.stringify([purpose, ...parts]))
      .digest('base64url')
  }

  holds(signature: string, purpose: string, ...parts: (string | number)[]): boolean {
    return sameText(signature, this.sign(purpose, ...parts))
  }
}
