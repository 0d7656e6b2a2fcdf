/**
 * Any message that matches either list is replaced as a whole, never trimmed, while other messages
 * pass unchanged.
 */
const providerWords =
  /\b(aws|amazon|s3|bucket|cloudfront|access key|secret key|credential|presigned|ap-southeast|us-east)\b/i
/**
 * Needed besides the words above: `\bbucket\b` finds nothing inside `NoSuchBucket`. Case counts
 * here.
 */
const providerCodes =
  /\b(SignatureDoesNotMatch|InvalidAccessKeyId|InvalidClientTokenId|NoSuchBucket|NoSuchKey|AccessDenied|ExpiredToken|TokenRefreshRequired|RequestTimeTooSkewed|SlowDown|EntityTooLarge|BucketAlreadyExists)\b/

/** Keeps the storage provider's internals out of what people read. */
export function scrubErrorMessage(error: string | Error | null | undefined): string | null {
  const text = error instanceof Error ? error.message : error
  if (!text) return null
  return providerWords.test(text) || providerCodes.test(text)
    ? 'Something went wrong on our side. Please try again.'
    : text
}
