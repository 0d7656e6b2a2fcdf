/** For edits that push an undo step unless told not to, or only when told to. */
export interface StepOption {
  snapshot?: boolean
}
