import { scrubErrorMessage } from '../services/scrubErrorMessage'

/** A sentence with the reason that the cloud gave, if it is fit to be read. */
export function because(sentence: string, error: string | null): string {
  const reason = scrubErrorMessage(error)
  return reason ? `${sentence}: ${reason}` : `${sentence}.`
}

/** Why the cloud gave nothing: in its own words where it has some. */
export const reasonOr = (error: string | null, otherwise: string) => scrubErrorMessage(error) ?? otherwise
