/*
 * Draws a small SVG preview of a composition and returns it as a data URL. For a project, the
 * cloud is first searched for a picture of its footage; `drawPoster` then chooses a moment and
 * lays the words visible at that moment over the picture. Without a picture it needs no cloud and
 * doesn't wait, so posters can also be drawn while modules load.
 */
import type { Cloud } from '../cloud'
import { findFile } from '../files/records'
import { thumbnail } from '../media/pictures'
import { clipsOf, factsOfTemplate, type TemplateClip } from './holes'

const pictureHeight = 270

export type Tint = readonly [from: string, to: string]
const NIGHT: Tint = ['#3d4470', '#15162a']

/** A still of the edit: a frame of its footage under the words that stand over it. */
export async function posterOf(
  cloud: Cloud,
  workspaceId: string,
  composition: Record<string, unknown>,
): Promise<string> {
  return drawPoster(composition, NIGHT, await firstPicture(cloud, workspaceId, inOrder(composition)))
}

/** With no picture, a tint stands for the footage. */
export function drawPoster(
  composition: Record<string, unknown>,
  [from, to]: Tint,
  footage: Footage | null = null,
): string {
  const { width, height } = factsOfTemplate(composition)
  // The width follows the shape of the edit: 1920 × 1080 gives 480 × 270, and 1080 × 1920 gives
  // 152 × 270.
  const frame = { width: Math.round((pictureHeight * width) / height), height: pictureHeight }
  const clips = inOrder(composition)
  const shown = footage?.clip ?? clips.find(({ text }) => text)
  // The middle of the clip with the picture, or else of the first text: one from 3000 that lasts
  // 4000 ms gives 5000. Words that begin right then are drawn, those that end right then are not.
  const atMs = shown ? shown.startMs + shown.durationMs / 2 : 0
  const words = clips.filter(
    ({ text, startMs, durationMs }) => text && startMs <= atMs && startMs + durationMs > atMs,
  )
  // The order is that of painting: tint, picture, words. A missing picture leaves a null, which is
  // filtered out before joining.
  const svg = [
    `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${frame.width} ${frame.height}">`,
    `<linearGradient id="tint" x2="0.4" y2="1"><stop stop-color="${from}"/><stop offset="1" stop-color="${to}"/></linearGradient>`,
    '<rect width="100%" height="100%" fill="url(#tint)"/>',
    footage &&
      `<image href="data:image/jpeg;base64,${footage.picture}" width="100%" height="100%" preserveAspectRatio="xMidYMid slice"/>`,
    ...words.map(clip => drawnWords(clip, frame)),
    '</svg>',
  ]
  return `data:image/svg+xml;base64,${Buffer.from(svg.filter(Boolean).join('')).toString('base64')}`
}

/**
 * `clipsOf` answers a new array, so sorting leaves the order in the composition alone.
 */
const inOrder = (composition: Record<string, unknown>) =>
  clipsOf(composition).sort((a, b) => a.startMs - b.startMs)

interface Footage {
  clip: TemplateClip
  /** As base64. */
  picture: string
}

/** Of the first clip whose footage the cloud has and can show. */
async function firstPicture(
  cloud: Cloud,
  workspaceId: string,
  clips: readonly TemplateClip[],
): Promise<Footage | null> {
  for (const clip of clips) {
    const file = clip.orgFileId && findFile(cloud, workspaceId, clip.orgFileId)
    if (!file || !/^(image|video)\//.test(file.mimeType)) continue
    // A picture that can't be made is no reason to fail: the search goes on with the next clip,
    // and in the end the tint is left.
    const picture = await thumbnail(cloud, file).catch(() => null)
    if (picture) return { clip, picture: picture.toString('base64') }
  }
  return null
}

const anchors: Record<string, string> = { left: 'start', right: 'end' }

function drawnWords({ text = {} }: TemplateClip, frame: { width: number; height: number }): string {
  const share = (value: unknown, whole: number) => ((Number(value) || 0) / 100) * whole
  const size = share(text.fontSizePct ?? 6, frame.height)
  const x = share(text.xPct ?? 50, frame.width)
  // Each character is allowed 0.58 of the font size. In a frame 480 wide, a size of 27 gives lines
  // of at most 30 characters; huge letters still get 4.
  const lines = linesOf(String(text.content ?? ''), Math.max(4, Math.floor(frame.width / (size * 0.58))))
  // The y of the first line, set so that the whole block is centred on `yPct`. Three lines of size
  // 27 begin 32.4 above it.
  const top = share(text.yPct ?? 50, frame.height) - ((lines.length - 1) * size * 1.2) / 2
  const spans = lines.map((line, i) => `<tspan x="${x}" y="${top + i * size * 1.2}">${escaped(line)}</tspan>`)
  const look = [
    `font-size="${size}"`,
    `font-weight="${text.bold ? 700 : 500}"`,
    `fill="${escaped(String(text.color ?? '#fff'))}"`,
    `text-anchor="${anchors[String(text.align)] ?? 'middle'}"`,
  ]
  return `<text font-family="Inter, sans-serif" dominant-baseline="central" ${look.join(' ')}>${spans.join('')}</text>`
}

function linesOf(content: string, longest: number): string[] {
  return content.split('\n').flatMap(paragraph => {
    const lines = ['']
    for (const word of paragraph.split(' ')) {
      const joined = `${lines.at(-1)} ${word}`.trim()
      // With at most 10 characters, “Save the date” becomes “Save the” and “date”. A single word
      // that is longer stays whole on its line, and an empty paragraph keeps an empty line.
      if (joined.length > longest && lines.at(-1)) lines.push(word)
      else lines[lines.length - 1] = joined
    }
    return lines
  })
}

const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' }
/**
 * Words and colours end up inside markup, the colour within quotes, so the quote has to be
 * replaced too. One pass over the text keeps the new `&` from being replaced again.
 */
const escaped = (text: string) => text.replace(/[&<>"]/g, character => entities[character] ?? '')
