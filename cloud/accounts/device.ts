/*
 * Derives a readable name and a short fingerprint from a request's headers; the same program and
 * user agent give the same fingerprint from any address.
 */
import type { AnyRequest } from '../shapes'
import { digestOf } from '../secrets'

export interface Device {
  deviceName: string
  deviceHash: string
  ipAddress: string | null
}

/**
 * The first match wins, so order matters: iPhones also mention Mac OS, and Android also mentions
 * Linux.
 */
const systems: [RegExp, string][] = [
  [/iPhone|iPad/, 'iPhone or iPad'],
  [/Android/, 'Android'],
  [/Macintosh|Mac OS/, 'Mac'],
  [/Windows/, 'Windows'],
  [/Linux/, 'Linux'],
]

/** The device behind a request, told by what its program says of itself. */
export function deviceOf(request: AnyRequest): Device {
  const agent = request.headers['user-agent'] ?? ''
  const isOurs = request.headers['x-tovu-app'] !== undefined
  const system = systems.find(([pattern]) => pattern.test(agent))?.[1]
  const program = isOurs ? 'Tovu-Mallo' : 'A browser'
  return {
    deviceName: system ? `${program} on ${system}` : program,
    deviceHash: digestOf(`${program} ${agent}`).slice(0, 16),
    ipAddress: request.ip,
  }
}
