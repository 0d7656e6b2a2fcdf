/** A file that a person chose; `id` is "local:" and the grant id for footage on this device. */
export interface PickedFile {
  id: string
  name: string
  sizeBytes?: number
  mimeType?: string
  streamUrl: string
  /** It ends before its content does, as a download that broke off. */
  isBrokenOff?: true
}
