/*
 * Turns whatever a request handler throws into an answer. Code elsewhere throws a `Refusal`;
 * `answerError` passes other errors through `refusalOf`, which translates those a person can do
 * something about. The rest is logged and answered with a general 500, so its message stays on
 * this side.
 */
import type { FastifyError, FastifyReply, FastifyRequest } from 'fastify'

/** A request turned down, with a sentence for the person and, where the client needs them, further fields. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    sentence: string,
    readonly details: Record<string, unknown> = {},
  ) {
    super(sentence)
  }
}

/** The client knows this code and offers to make room. */
export function storageFull(sentence: string): Refusal {
  return new Refusal(413, sentence, { code: 'STORAGE_QUOTA_EXCEEDED' })
}

export function answerError(
  error: FastifyError | Refusal,
  request: FastifyRequest,
  reply: FastifyReply,
): void {
  const refusal = refusalOf(error)
  if (refusal) {
    // The details lie beside `error` at the top level, so a client reads `code` directly from the
    // body.
    void reply.status(refusal.status).send({ error: refusal.message, ...refusal.details })
    return
  }
  // Logs the pattern of the route, not the address with its ids.
  console.error(`${request.method} ${request.routeOptions.url ?? 'unknown address'} failed:`, error)
  void reply.status(500).send({ error: 'Something went wrong in the local cloud. Please try again.' })
}

function refusalOf(error: FastifyError | Refusal): Refusal | null {
  if (error instanceof Refusal) return error
  if (error.code === 'ENOSPC' || error.code === 'SQLITE_FULL')
    return storageFull('The disk of this computer is full. Free some space and try again.')
  if (error.code === 'ECONNRESET' || error.code === 'ERR_STREAM_PREMATURE_CLOSE')
    return new Refusal(400, 'The request broke off.') // nobody is left to read this
  // Picked out before the general case to name the limit: a `maxLength` of 500 reads 'That is too
  // long: 500 characters at most.'
  const tooLong = error.validation?.find(({ keyword }) => keyword === 'maxLength')
  if (tooLong)
    return new Refusal(400, `That is too long: ${String(tooLong.params.limit)} characters at most.`)
  if (error.validation) return new Refusal(400, `That request is not complete: ${error.message}.`)
  // An error without a status counts as 500 and gives null; a 404 or 415 keeps its status and
  // message.
  const status = error.statusCode ?? 500
  return status >= 400 && status < 500 ? new Refusal(status, error.message) : null
}
