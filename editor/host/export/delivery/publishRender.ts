/*
 * Sends one request for all chosen accounts and turns the reply into one report row for each
 * answer. A failure of the whole request gives a single row under a shared key instead. The video
 * must have its cloud id by then, so uploading and filing come first.
 */
import { postVideo } from '../../../services/postVideo'
import { scrubErrorMessage } from '../../../services/scrubErrorMessage'
import type { PublishDestination, PublishRequest } from '../../../services/videoEditorRecords'
import type { PostCover, SocialChoice } from '../exportDestinations'
import type { DeliveryOrder } from './order'
import type { Report } from './report'

const LABEL = 'Social destinations'

/** Posts the video to the accounts, each with its own outcome. */
export async function publishRender(
  { orgId, rendered, destinations, onStage }: DeliveryOrder,
  socials: readonly SocialChoice[],
  report: Report,
): Promise<void> {
  if (!orgId || !rendered.fileId) {
    const error = 'This video was rendered on your device, so there is nothing in the cloud to publish'
    return report.add({ key: 'social', ok: false, label: LABEL, error })
  }
  onStage(socials.length === 1 ? 'Publishing…' : `Publishing to ${socials.length} destinations…`)
  const { data, error } = await postVideo(orgId, {
    orgFileId: rendered.fileId,
    destinations: socials.map(postOf),
    cover: coverOf(destinations.cover),
  })
  // No account has a row of its own in this case, so a later try sends all of them again.
  if (!data) {
    const reason = scrubErrorMessage(error) ?? 'Publishing failed'
    return report.add({ key: 'social', ok: false, label: LABEL, error: reason })
  }
  for (const answer of data) {
    const name = answer.displayName ?? LABEL
    const warning = answer.warning ? ` — ${answer.warning}` : ''
    report.add({
      key: socialKey(answer.socialAccountId),
      ok: answer.ok === true,
      label: answer.ok ? `Published to ${name}${warning}` : name,
      error: answer.error ?? undefined,
      url: answer.externalUrl ?? null,
    })
  }
}

/**
 * deliver uses the same key to leave out accounts whose row was kept from an earlier try: account
 * "a" is found as "social-a".
 */
export const socialKey = (accountId: string) => `social-${accountId}`

function postOf({ accountId, title, description, privacy, tags = '' }: SocialChoice): PublishDestination {
  // Splitting an empty text still gives one empty piece; the filter removes it, and the tags are
  // then left undefined.
  const words = tags
    .split(',')
    .map(tag => tag.trim())
    .filter(Boolean)
  return {
    socialAccountId: accountId,
    title,
    description,
    privacy: privacy || undefined,
    tags: words.length > 0 ? words : undefined,
  }
}

function coverOf({ mode, dataBase64, mimeType, timestampMs }: PostCover): PublishRequest['cover'] {
  // Compared with undefined because 0 is a valid time, the very first frame. In auto mode, picture
  // data still present is ignored.
  if (mode === 'auto' || (!dataBase64 && timestampMs === undefined)) return undefined
  return { dataBase64, mimeType: dataBase64 ? mimeType : undefined, timestampMs }
}
