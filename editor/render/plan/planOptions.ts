import type { RenderAudioFormat, RenderContainer, RenderPlan } from '../../../bridge/renderPlan'
import type { OverlayPatch } from '../overlayPatch'

export interface RenderPlanOptions {
  /** "export.mp4" when missing. */
  outputName?: string
  quality?: string
  excludeAudio?: boolean
  audioOnly?: boolean
  container?: RenderContainer
  audioFormat?: RenderAudioFormat
  /** The part of the timeline to render; all of it when missing. */
  range?: { fromMs: number; toMs: number } | null

  // What the page has prepared, by clip id or pattern key.

  /** Wins over the clips' own addresses. */
  sourceUrls?: Readonly<Record<string, SourceAddress>>
  textOverlays?: readonly OverlayPatch[]
  /** Where the pictures of `textOverlays` lie when many share a few files. */
  sheets?: PictureSheets
  /** Pictures as plain base64 PNG. */
  patterns?: Readonly<Record<string, string>>
  sourceDims?: Readonly<Record<string, SourceFacts>>
  /** A check only: cloud files may still lack an address, and no pictures are asked for. */
  assumeAssets?: boolean
  machine?: { memoryMiB: number; vcpus: number }
}

export interface PictureSheets {
  /** As plain base64 PNG. */
  pictures: string[]
  /** By the place of the overlay; those without an entry have a file of their own. */
  places: ({ sheet: number; x: number; y: number } | undefined)[]
}

export interface SourceAddress {
  url: string
  headers?: Record<string, string>
}

/** What the page knows of a medium, as it displays it. */
export interface SourceFacts {
  w: number
  h: number
  /** Of a film, where it is known. One that took the place of another can end before its clip does. */
  durationMs?: number
  /** A film with transparent parts. */
  alpha?: true
  /** A picture that moves, and that FFmpeg can play. */
  animated?: true
  /** Of a picture that FFmpeg can't read, as plain base64 PNG. */
  still?: string
  /** The colours of a photo, where they are not those of ordinary screens. */
  profile?: PhotoProfile
  /** The colour matrix, where it is not BT.709. */
  matrix?: 'bt601' | 'bt2020'
  /** How a film of high dynamic range stores its brightness. */
  hdr?: 'pq' | 'hlg'
}

export interface PhotoProfile {
  /** How much light each stored level stands for, in equal steps; both go from 0 to 1. */
  light: readonly number[]
  /** Makes the light of ordinary screens of the photo's red, green and blue: a row for each colour. */
  matrix: readonly (readonly number[])[]
}

/** A plan, or the reasons why this device can't render the composition. */
export type RenderPlanOutcome = { plan: RenderPlan; reasons: [] } | { plan: null; reasons: string[] }
