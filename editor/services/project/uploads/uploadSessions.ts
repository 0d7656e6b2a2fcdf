import type { UploadedPart } from '../../filesApi'
import { StoredList } from '../storedList'

/** A multipart upload under way, kept on this device so that a later try sends only what is missing. */
export interface UploadSession {
  fingerprint: string
  orgId: string
  /** The storage key that the server chose. */
  key: string
  uploadId: string
  /** In bytes. */
  partSize: number
  etags: UploadedPart[]
  sizeBytes: number
  displayName: string
  createdAtMs: number
}

const stored = new StoredList('tovu-upload-sessions-v1', isSession)
const keptMs = 7 * 24 * 60 * 60 * 1000

/** Tells one file from another without reading it. */
export function uploadFingerprint(file: File): string {
  return `${file.name}:${file.size}:${file.lastModified}`
}

export function findUploadSession(fingerprint: string, orgId: string): UploadSession | undefined {
  return storedSessions().find(isFor(fingerprint, orgId))
}

export function putUploadSession(session: UploadSession): void {
  const isSame = isFor(session.fingerprint, session.orgId)
  stored.write([...storedSessions().filter(other => !isSame(other)), session])
}

export function addSessionEtag(fingerprint: string, orgId: string, part: UploadedPart): void {
  const session = findUploadSession(fingerprint, orgId)
  if (!session || session.etags.some(known => known.partNumber === part.partNumber)) return
  putUploadSession({ ...session, etags: [...session.etags, part] })
}

export function dropUploadSession(fingerprint: string, orgId: string): void {
  const isSame = isFor(fingerprint, orgId)
  stored.write(storedSessions().filter(session => !isSame(session)))
}

/** The parts the storage holds, in order; our own etag wins where we know one. */
export function mergePartEtags(local: UploadedPart[], uploaded: UploadedPart[]): UploadedPart[] {
  const localEtags = new Map(local.map(part => [part.partNumber, part.etag]))
  return uploaded
    .map(({ partNumber, etag }) => ({ partNumber, etag: localEtags.get(partNumber) ?? etag }))
    .sort((a, b) => a.partNumber - b.partNumber)
}

function isFor(fingerprint: string, orgId: string) {
  return (session: UploadSession) => session.fingerprint === fingerprint && session.orgId === orgId
}

function storedSessions(): UploadSession[] {
  const oldest = Date.now() - keptMs
  return stored.read().filter(session => session.createdAtMs > oldest)
}

function isSession(value: Partial<UploadSession>): value is UploadSession {
  return (
    typeof value.fingerprint === 'string' &&
    typeof value.key === 'string' &&
    typeof value.uploadId === 'string' &&
    typeof value.createdAtMs === 'number' &&
    Array.isArray(value.etags)
  )
}
