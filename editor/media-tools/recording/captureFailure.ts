/*
 * Turns the errors of opening a capture into sentences for people. The choice goes by the error's
 * name and the recording mode, and falls back to the error's own message. A refusal is handled
 * before other reasons, since its sentence stands without the "Could not start" opening.
 */
import { messageOf } from '../../services/messageOf'
import type { RecordingMode } from './recordingModes'

export const reasonOf = (error: unknown): string => messageOf(error, 'unknown error')

const isOfScreen = (mode: RecordingMode) => mode === 'screen' || mode === 'device'

/** The browser's own words for these say little to a person. */
function startReason(error: unknown, mode: RecordingMode): string {
  const name = error instanceof Error ? error.name : ''
  // Screen modes leave here, so the advice about cameras and microphones below can't reach them.
  if (isOfScreen(mode))
    return name === 'NotReadableError' ? 'this computer did not share its screen.' : reasonOf(error)
  const devices = mode === 'camera' ? 'a camera and a microphone' : 'a microphone'
  if (name === 'NotFoundError' || name === 'OverconstrainedError')
    return `this needs ${devices}. Connect what is missing, then try again.`
  if (name === 'NotReadableError') return 'another program is using the camera or microphone.'
  return reasonOf(error)
}

const MICROPHONE_REASONS: Record<string, string> = {
  NotAllowedError: 'the microphone is not allowed',
  NotFoundError: 'no microphone is connected',
  OverconstrainedError: 'no microphone is connected',
  NotReadableError: 'another program is using the microphone',
}

/** What to tell about a screen whose microphone did not open. */
export function noVoiceSentence(error: unknown): string {
  // A name outside the table gives undefined, and anything that is not an Error gives false; both
  // fall through to reasonOf.
  const reason = (error instanceof Error && MICROPHONE_REASONS[error.name]) || reasonOf(error)
  // A message may bring its own full stop; it is cut so that the sentence ends with just one.
  return `Your voice won’t be heard: ${reason.replace(/\.$/, '')}.`
}

/** What to tell about a capture that did not open. */
export function failureSentence(error: unknown, mode: RecordingMode): string {
  const isRefused = error instanceof Error && error.name === 'NotAllowedError'
  if (!isRefused) return `Could not start: ${startReason(error, mode)}`
  return isOfScreen(mode)
    ? 'Screen recording was declined. On macOS, allow it in System Settings → Privacy & Security → Screen & System Audio Recording.'
    : 'Enable camera / microphone to record.'
}
