import { createHmac, randomBytes } from 'node:crypto'
import { sameText } from '../secrets'

const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567'
const stepMs = 30_000

export function newTotpSecret(): string {
  return Array.from(randomBytes(32), byte => alphabet.charAt(byte & 31)).join('')
}

export function totpAddress(secret: string, email: string): string {
  const issuer = 'Tovu-Mallo'
  return `otpauth://totp/${issuer}:${encodeURIComponent(email)}?secret=${secret}&issuer=${issuer}`
}

/** The code that an authenticator app shows during the given 30-second step. */
export function totpCode(secret: string, step: number): string {
  const counter = Buffer.alloc(8)
  counter.writeBigUInt64BE(BigInt(step))
  const mac = createHmac('sha1', fromBase32(secret)).update(counter).digest()
  const offset = mac.readUInt8(mac.length - 1) & 15
  return String((mac.readUInt32BE(offset) & 0x7fffffff) % 1_000_000).padStart(6, '0')
}

export const totpStep = (nowMs: number): number => Math.floor(nowMs / stepMs)

/** The step a code belongs to, one either way for slow clocks; null for a wrong code or one used before. */
export function acceptedStep(secret: string, code: string, nowMs: number, lastStep: number): number | null {
  const now = totpStep(nowMs)
  const steps = [now, now - 1, now + 1].filter(step => step > lastStep)
  return steps.find(step => sameText(totpCode(secret, step), code)) ?? null
}

function fromBase32(text: string): Buffer {
  let bits = 0
  let value = 0
  const bytes: number[] = []
  for (const letter of text) {
    value = ((value << 5) | alphabet.indexOf(letter)) & 0xfff
    bits += 5
    if (bits >= 8) bytes.push((value >> (bits -= 8)) & 0xff)
  }
  return Buffer.from(bytes)
}
