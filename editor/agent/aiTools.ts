/*
 * Gives the agent two billed tools that call on generating services: one makes a video or picture,
 * the other grades a clip from a description. Both check the project, workspace and arguments
 * first, wait for the service, then reveal the clip and answer with its description and the
 * project's totals. Generating also places a block on the timeline before the wait, which marks
 * the spot and shows which neighbours touch it. Failures of the service are turned into refusals
 * that the agent can read.
 */
import { closestAspectKey } from '../model/aspects'
import { generateMedia, uploadSeed } from '../host/services/mediaServices'
import { timecode } from '../model/time'
import { askForLook } from '../panels/colour/askForLook'
import { missingServicesOf } from '../services/missingServices'
import { useEditorSession } from '../services/project/useEditorSession'
import { askForPicture, NO_MEDIA } from '../workspace/ai/askForPicture'
import { grabSeedFrame } from '../workspace/media/seedFrame'
import { optionalNumber, optionalString, requireString } from './arguments'
import { clipWithResult, refusedBecause } from './clipWithResult'
import { because } from './cloudReasons'
import { describeClip } from './describe'
import {
  projectTotals,
  quoted,
  requireClip,
  requireProject,
  requireWorkspace,
  revealClip,
} from './openProject'
import { number, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'
import { resolveToolTrack } from './tracks'

/**
 * Shared by the text of the schema and the request, so the default that is told is the one that is
 * used.
 */
const DEFAULT_SECONDS = 5

export const generateAiClip: ToolRecord = {
  name: 'generate_ai_clip',
  title: 'Generate footage from a prompt',
  description:
    'Makes a video or a picture from words and puts it on the timeline; it takes up to a couple of minutes. With `continue_from` the new clip starts on the exact frame of its neighbour (the last one of the clip before, the first one of the clip after), so that subject, framing, palette and light carry over; the neighbour has to be footage or a still that touches it on the same track. Write plainly and in this order: the subject, what it does (a verb of real movement), how the camera moves, then the look, light first, lens and mood after. Without such a verb the picture hardly moves. When continuing, name only what changes. When the look must be exact, generate a picture first, check it with `capture_frame`, refine it, and then make the video from it with `continue_from` "previous". Start short and add one instruction at a time.',
  inputSchema: record(
    {
      prompt: text(
        'The subject, what it does, how the camera moves, then light and mood. When continuing: only what changes from that frame.',
      ),
      kind: oneOf(['video', 'image']),
      duration_seconds: number(`Video only: 2 to 15. Default ${DEFAULT_SECONDS}.`),
      at_ms: number('Start position. Default: after the last clip.'),
      quality: oneOf(['standard', 'high'], 'Default standard; "high" is worth it for a still in full view.'),
      resolution: text('Video: 480p, 720p or 1080p, default 720p. Picture: 1k or 2k, default 1k.'),
      aspect_ratio: text(
        'Shape of the media, such as 16:9 or 9:16. Default: that of the canvas. Set it only when the shot should have another shape than the timeline.',
      ),
      continue_from: oneOf(
        ['previous', 'next'],
        'Video only: start on the frame where the touching neighbour ends ("previous") or lead into the one that follows ("next"). Omit for an unrelated shot.',
      ),
      track_id: text(),
    },
    ['prompt', 'kind'],
  ),
  billed: true,
  async run(args, context) {
    // Only a check at this point; the project itself is fetched after the wait below.
    requireProject(context)
    const orgId = requireWorkspace(context)
    const kind = requireString(args, 'kind')
    if (kind !== 'video' && kind !== 'image') return refuseTool('`kind` must be video or image.')
    const prompt = requireString(args, 'prompt')
    const from = optionalString(args, 'continue_from')
    // There is no return here because refuseTool does not come back; the `??` fallbacks further
    // down rely on the same.
    if (from && kind === 'image') refuseTool('`continue_from` only applies to video.')
    // Asked before a block is placed, so a service that is not available leaves the timeline as it
    // was.
    const obstacle = (await missingServicesOf(orgId))['POST /video-editor/ai-generate']
    if (obstacle) refuseTool(obstacle)

    // Fetched after the await, since another project may have been opened in the meantime. No wait
    // lies between this and placeBlock, so both work on the same one.
    const comp = requireProject(context)
    const { id, neighbour } = placeBlock(context, args, kind, prompt, from)
    // Null for an unrelated shot. The frame can only be taken now, because the neighbour is known
    // once the block has its place.
    const seedOrgFileId = neighbour && (await storeSeed(orgId, neighbour, from))
    const { width, height } = comp.composition
    // Left-out arguments get their defaults here, except the resolution, which is passed on as
    // undefined. A picture carries the default duration as well.
    const request = {
      kind,
      prompt,
      durationSeconds: optionalNumber(args, 'duration_seconds') ?? DEFAULT_SECONDS,
      aspectRatio: optionalString(args, 'aspect_ratio') ?? closestAspectKey(width, height),
      quality: optionalString(args, 'quality') ?? 'standard',
      resolution: optionalString(args, 'resolution'),
      seedOrgFileId,
    } as const
    // NO_MEDIA marks an answer without media and is no reason in itself, so it is passed on as
    // null; other reasons are kept.
    await askForPicture({ comp, orgId, clipId: id }, request, wanted => generateMedia(orgId, wanted)).catch(
      refusedBecause(context, reason =>
        because('The generator returned no media', reason === NO_MEDIA ? null : reason),
      ),
    )
    const clip = await clipWithResult(context, { clipId: id, kind })
    revealClip(context, clip)
    const seeded = neighbour ? ` continuing from the ${from} clip's frame` : ''
    // The position is left out when no clip came back, rather than failing after the work is done.
    const place = clip ? ` and placed it at ${timecode(clip.startMs)}` : ''
    // The prompt is cut to 60 characters in this sentence only; the generator received all of it.
    return toolOk(`Generated a ${kind}${seeded} for ${quoted(prompt.slice(0, 60))}${place}.`, {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}

/** The block that shows the person what is being made, and the clip that it goes on from. */
function placeBlock(
  context: ToolContext,
  args: ToolArguments,
  kind: 'video' | 'image',
  prompt: string,
  from: string | undefined,
) {
  const comp = requireProject(context)
  // Choosing the track, adding the block and giving it its prompt belong to one step of the
  // project.
  return comp.asOneStep(() => {
    const track = resolveToolTrack(context, args, 'video')
    const { id } =
      comp.addAiBlock(track.id, kind, optionalNumber(args, 'at_ms')) ??
      refuseTool('AI blocks can only go on a video track.')
    // Neighbours depend on where the block landed, so they can be asked for only after it has been
    // added.
    const { left, right } = comp.aiNeighbors(id)
    // Three outcomes: undefined when no continuation was asked for, null when nothing touches that
    // side, otherwise the clip. Only null is refused below, hence the strict comparison.
    const neighbour = from && (from === 'previous' ? left : right)
    if (neighbour === null) {
      refuseTool(
        from === 'previous'
          ? 'Nothing to continue from — there is no clip touching the start of this one.'
          : 'Nothing to run into — there is no clip touching the end of this one.',
      )
    }
    comp.setAiState(id, { prompt, ...(from && { mode: 'continuous' }) })
    revealClip(context, comp.clipById(id))
    // Folds "not asked for" into null, so the caller has two cases left.
    return { id, neighbour: neighbour || null }
  })
}

/**
 * Derived from grabSeedFrame, so it follows that function's own parameter.
 */
type Neighbour = Parameters<typeof grabSeedFrame>[0]

/**
 * Takes a frame from the neighbour and uploads it, returning the id that the request names as its
 * seed. Either step may yield nothing, and each has its own refusal.
 */
async function storeSeed(orgId: string, neighbour: Neighbour, from: string | undefined): Promise<string> {
  // The side is where the neighbour lies as seen from the new block: "previous" is on its left,
  // "next" on its right.
  const frame =
    (await grabSeedFrame(neighbour, from === 'previous' ? 'left' : 'right')) ??
    refuseTool('Could not read a frame from the neighbouring clip to continue from.')
  return (
    (await uploadSeed(orgId, frame, useEditorSession().projectName.value)) ??
    refuseTool('Could not store the frame to continue from.')
  )
}

export const describeLook: ToolRecord = {
  name: 'describe_look',
  title: 'Grade a clip by describing it',
  description:
    'Say what a shot should feel like: "a bleached camcorder", "a cold clinical morning", "warm film". The server works out the grade and the effects and they are put on the clip. It beats guessing at the numbers of `set_clip_color`. Look at a frame with `capture_frame` afterwards.',
  inputSchema: record({ clip_id: text(), prompt: text('The look, in words.') }, ['clip_id', 'prompt']),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    // The label is read before the grading and used for the answer afterwards.
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    const prompt = requireString(args, 'prompt')
    const { note } = await askForLook(orgId, id, prompt).catch(refusedBecause(context))
    revealClip(context, await clipWithResult(context, { clipId: id, kind: 'look' }))
    const summary = `Graded ${quoted(label)} for ${quoted(prompt)}.`
    // The service may add a note; filtering drops a missing one, so no stray space ends the
    // sentence.
    return toolOk([summary, note].filter(Boolean).join(' '), {
      clip: describeClip(comp, id),
      ...projectTotals(context),
    })
  },
}
