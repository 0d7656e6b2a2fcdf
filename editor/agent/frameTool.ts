/*
 * Answers a tool call with a PNG of the stage at one moment. The wanted time is first brought to a
 * frame that exists and checked for a scheduled picture; only then does the playhead move and a
 * canvas get filled, either by repainting the stage or by reading the window's pixels. Both ways
 * give a canvas of the same size, on which the crop guides are drawn last. Each failure ends in a
 * refusal whose sentence tells the assistant what happened.
 */
import type { AgentAnswer } from '../../bridge/agent'
import { clipEndMs } from '../model/media'
import { clamp } from '../model/numbers'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import { drawAspectOverlays } from '../render/capture/aspectOverlays'
import { displayFrame, repaintStage, stageRenewed } from '../render/capture/repaintStage'
import { stageReady } from '../render/capture/stageReady'
import { currentEditorShell } from '../services/editorShell'
import { isGiven, optionalNumber } from './arguments'
import { aspectGuidesFor } from './aspectGuides'
import { until } from './editorWaits'
import { requireProject, requireStage } from './openProject'
import { ASPECT_GUIDES_SCHEMA, number, oneOf, record } from './schema'
import { withStage } from './stageTurns'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'

/**
 * Counts only when `max_width` is left out, and it is a ceiling: a narrower composition keeps its
 * own width.
 */
const DEFAULT_WIDTH = 960
/** Media may take this long to come. */
const PATIENCE_MS = 6000
/**
 * Pause between two checks of the stage while a screen capture waits for it.
 */
const LOOK_AGAIN_MS = 30

export const captureFrame: ToolRecord = {
  name: 'capture_frame',
  title: 'Look at the video',
  description:
    'Draws the preview at a time and returns it as a picture: the way to check your work instead of assuming it. `source` "repaint" draws the stage anew at the composition\'s resolution; read the edit from that. "screen" takes the window\'s own pixels with every filter as the person sees it, desktop only, to hold the stage against a rendered file. `aspect_guides` marks where other shapes would crop; without it, the further shapes of the project are marked.',
  inputSchema: record({
    at_ms: number('Default: the playhead.'),
    max_width: number(`Makes the picture smaller. Default ${DEFAULT_WIDTH}.`),
    source: oneOf(['repaint', 'screen'], 'Default repaint.'),
    aspect_guides: ASPECT_GUIDES_SCHEMA,
  }),
  readOnly: true,
  // The whole job, from the seek to the PNG, runs inside one `withStage` call, since it moves the
  // playhead and then depends on the stage staying there.
  run: (args, context) => withStage(() => photograph(args, context)),
}

async function photograph(args: ToolArguments, context: ToolContext): Promise<AgentAnswer> {
  const comp = requireProject(context)
  const stage = requireStage(context, 'there is no frame')
  const { playback } = context
  // An explicit time wins over the playhead, and 0 serves when there is no playback. From here on
  // `atMs` is a whole number within the video, and the seek, the waits and the answer all use it.
  const atMs = shownTime(comp, optionalNumber(args, 'at_ms') ?? playback?.playheadMs.value ?? 0)
  // Checked before the seek, so a refusal here leaves the playhead and playback as they were.
  if (!showsSomething(comp, atMs)) {
    refuseTool(`Nothing is scheduled at ${timecode(atMs)}, so the frame would be empty.`)
  }
  // Without `at_ms` playback isn't paused here, though the seek below still happens.
  if (isGiven(args, 'at_ms')) playback?.pause()
  playback?.seek(atMs)
  const size = pictureSize(comp, optionalNumber(args, 'max_width') ?? DEFAULT_WIDTH)
  const canvas =
    args.source === 'screen'
      ? await photographStage(stage, atMs, size)
      : ((await repaintStage(stage, atMs, size, PATIENCE_MS)) ?? refuseEmptyFrame(context, atMs))
  // Comes after the canvas is filled, because drawing the picture later would cover the guides.
  drawAspectOverlays(canvas, aspectGuidesFor(comp, args.aspect_guides))
  return toolOk(`Frame at ${timecode(atMs)}.`, {
    atMs,
    mimeType: 'image/png',
    dataUrl: canvas.toDataURL('image/png'),
  })
}

function refuseEmptyFrame(context: ToolContext, atMs: number): never {
  // Tells a moved playhead from media that didn't come. The displayed time may have a fraction
  // while `atMs` is already whole, so it is rounded before the two are compared.
  if (context.playback && Math.round(context.playback.displayMs.value) !== atMs) {
    refuseTool(
      `Somebody moved the playhead away from ${timecode(atMs)} before its frame was drawn. Try again.`,
    )
  }
  // The 6s is plain text here and in the screen capture's refusal; change it together with
  // `PATIENCE_MS`.
  return refuseTool(
    `Nothing had rendered at ${timecode(atMs)} after waiting 6s, even though a clip covers it. The media may be missing or still loading — \`describe_project\` reports broken sources.`,
  )
}

/** At its very end a video shows its last frame. */
export function shownTime({ durationMs, composition }: CompositionStore, atMs: number): number {
  // The last frame begins one frame length before the end: 10000 ms at 25 fps gives 9960, so a
  // request for 12000 shows 9960. A video shorter than one frame gives 0 instead of a negative
  // time.
  const lastFrameMs = Math.max(0, Math.floor(durationMs - 1000 / composition.fps))
  return Math.round(clamp(atMs, 0, lastFrameMs))
}

/** Whether any layer has a picture then. */
export function showsSomething({ composition }: CompositionStore, atMs: number): boolean {
  const { tracks, clips } = composition
  const seen = new Set(tracks.filter(track => !track.disabled && track.kind !== 'audio').map(({ id }) => id))
  // The start counts and the end doesn't: a clip from 1000 to 3000 shows at 1000 but no longer at
  // 3000. Clips on disabled or audio tracks never count.
  return clips.some(clip => seen.has(clip.trackId) && clip.startMs <= atMs && clipEndMs(clip) > atMs)
}

interface Size {
  width: number
  height: number
}

function pictureSize({ composition }: CompositionStore, maxWidth: number): Size {
  // One scale for both sides keeps the shape, and the cap of 1 prevents enlarging. 1920×1080 at a
  // maximum of 960 gives 0.5, so 960×540. Zero or negative widths are treated as 1, and each side
  // keeps at least one pixel.
  const scale = Math.min(1, Math.max(1, maxWidth) / composition.width)
  const side = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: side(composition.width), height: side(composition.height) }
}

async function photographStage(
  stage: HTMLElement,
  atMs: number,
  { width, height }: Size,
): Promise<HTMLCanvasElement> {
  const { capturePage } = currentEditorShell() ?? {}
  if (!capturePage) {
    return refuseTool('`source: "screen"` needs the desktop app — this build cannot read its own window.')
  }
  await stageRenewed(stage, PATIENCE_MS)
  if (!(await until(() => stageReady(stage, atMs), PATIENCE_MS, LOOK_AGAIN_MS))) {
    refuseTool(
      `The stage had not reached ${timecode(atMs)} after waiting 6s. The media may be missing or still loading — \`describe_project\` reports broken sources.`,
    )
  }
  // The capture takes whatever the window shows in that rectangle, so an open dialog would end up
  // in the picture.
  if (stage.ownerDocument.querySelector('.v-overlay--active.v-dialog')) {
    refuseTool('A dialog is open over the stage — dismiss it first, or the capture would be of the dialog.')
  }
  stage.classList.add('epv-capturing') // hides handles, guides and outlines
  try {
    // The class has to reach the screen before the pixels are read, hence the wait between adding
    // it and capturing.
    await displayFrame()
    await displayFrame()
    const { x, y, width: w, height: h } = stage.getBoundingClientRect()
    const picture =
      (await capturePage({ x, y, width: w, height: h })) ??
      refuseTool('The window gave back no pixels — is it minimised?')
    const image = new Image()
    image.src = picture.dataUrl
    // `drawImage` needs decoded pixels; drawn too early, the canvas would stay blank.
    await image.decode()
    const canvas = document.createElement('canvas')
    Object.assign(canvas, { width, height })
    // Scales the capture to the asked size, whatever its own pixel dimensions are.
    canvas.getContext('2d')?.drawImage(image, 0, 0, width, height)
    return canvas
  } finally {
    // Runs after a refusal or a failed decode too; otherwise the person's handles and outlines
    // would stay hidden.
    stage.classList.remove('epv-capturing')
  }
}
