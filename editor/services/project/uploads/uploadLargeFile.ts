/*
 * Takes one file through a multipart upload: it resumes a stored session or starts a new one,
 * sends the missing parts, then asks the cloud to join them into a file. The session is stored
 * before the first part goes out and gains each new ETag as it arrives, which is what a later try
 * builds on. It outlives failures that may pass, and is dropped once the completion succeeds or is
 * refused for good.
 */
import { FilesApi, type UploadedPart, type UploadOptions, type UploadPart } from '../../filesApi'
import { signedInPerson } from '../keptKeys'
import { sendNoted } from './lostAnswers'
import { sendParts } from './sendParts'
import { refusedUpload, signedOut, uploadErrorText, uploadResultOf, type UploadResult } from './uploadResult'
import {
  addSessionEtag,
  dropUploadSession,
  findUploadSession,
  mergePartEtags,
  putUploadSession,
  uploadFingerprint,
  type UploadSession,
} from './uploadSessions'

interface ReadyUpload {
  session: UploadSession
  addresses: UploadPart[]
}

/** Sends the file in parts straight to the storage, going on where an earlier try of the same file ended. */
export async function uploadLargeFile(
  orgId: string,
  file: File,
  target: UploadOptions,
  onProgress?: (percent: number) => void,
): Promise<UploadResult> {
  const person = signedInPerson()
  try {
    const upload = (await resumedUpload(orgId, file)) ?? (await newUpload(orgId, file, target))
    // Only an upload result has this field, so here the cloud refused to start the upload.
    if ('success' in upload) return upload
    // Has to come before the parts are sent: addSessionEtag ignores a part whose session isn't
    // stored.
    putUploadSession(upload.session)
    const { session, addresses } = upload
    // Starts with the parts of earlier tries, because the completion must name those as well as
    // the new ones.
    const finished: UploadedPart[] = [...session.etags]
    await sendParts({
      file,
      partSize: session.partSize,
      addresses,
      finished,
      onProgress,
      onPartDone(part) {
        finished.push(part)
        addSessionEtag(session.fingerprint, orgId, part)
      },
    })
    if (signedInPerson() !== person) return signedOut // the file would become somebody else's
    const result = await complete(session, file, target, finished)
    if (result.success) onProgress?.(100)
    return result
  } catch (failure) {
    return { success: false, error: uploadErrorText(failure), retryable: true }
  }
}

async function resumedUpload(orgId: string, file: File): Promise<ReadyUpload | null> {
  const fingerprint = uploadFingerprint(file)
  const saved = findUploadSession(fingerprint, orgId)
  if (!saved) return null
  const { key, uploadId } = saved
  const { data } = await FilesApi.statusLargeUpload(orgId, { key, uploadId, sizeBytes: file.size })
  if (!data?.alive) {
    dropUploadSession(fingerprint, orgId)
    return null
  }
  // The storage's list decides. With parts 1 and 2 noted here and 2 and 3 held there, the result
  // is 2 with our ETag and 3 with the storage's; part 1 is sent again.
  const etags = mergePartEtags(saved.etags, data.uploaded ?? [])
  return {
    session: { ...saved, partSize: data.partSize || saved.partSize, etags },
    addresses: data.parts ?? [],
  }
}

async function newUpload(
  orgId: string,
  file: File,
  target: UploadOptions,
): Promise<ReadyUpload | UploadResult> {
  const answer = await FilesApi.initiateLargeUpload(orgId, { ...placeOf(file, target), sizeBytes: file.size })
  if (!answer.data) return refusedUpload(answer)
  const { key, uploadId, partSize, parts } = answer.data
  const session: UploadSession = {
    fingerprint: uploadFingerprint(file),
    orgId,
    key,
    uploadId,
    partSize,
    etags: [],
    sizeBytes: file.size,
    displayName: file.name,
    createdAtMs: Date.now(),
  }
  return { session, addresses: parts }
}

async function complete(
  session: UploadSession,
  file: File,
  target: UploadOptions,
  finished: UploadedPart[],
): Promise<UploadResult> {
  const { orgId, key, uploadId, fingerprint } = session
  const parts = finished.toSorted((a, b) => a.partNumber - b.partNumber) // storages refuse any other order
  // Only this request creates the file, so it alone is noted. If its answer is lost, the next
  // uploadOrgFile call looks for the file before it sends anything.
  const answer = await sendNoted(orgId, file, () =>
    FilesApi.completeLargeUpload(orgId, { ...placeOf(file, target), key, uploadId, parts }),
  )
  const result = uploadResultOf(answer)
  // The session stays stored, so the next try can find the parts in place and has only the
  // completion left to do.
  if (!result.success && result.retryable) return result
  if (!result.success) await FilesApi.abortLargeUpload(orgId, { key, uploadId })
  dropUploadSession(fingerprint, orgId)
  return result
}

/**
 * Starting and completing both describe the file through this, so the two requests agree on its
 * place and name.
 */
function placeOf(file: File, target: UploadOptions) {
  const { scope, scopeId, folderId, folderPath, category } = target
  return {
    scope,
    scopeId: scopeId ?? undefined,
    folderId: folderId ?? undefined,
    folderPath: folderPath ?? undefined,
    category: category ?? undefined,
    displayName: file.name,
    mimeType: file.type,
  }
}
