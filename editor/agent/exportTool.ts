/*
 * Renders the open timeline to a video file for the agent and reports where it ended up. Options
 * and destination are checked first, then renderForAgent does the work and answers with a result
 * whose `mode` is local or cloud. That mode decides the rest: only a cloud render is saved to the
 * library here, and a requested copy is made from a local path or from a stream address. Notes
 * about shape, left out clips and fallback are gathered along the way and go into both the summary
 * and the data.
 */
import type { SaveOutputRequest } from '../../bridge/agent'
import { ASPECT_PRESETS } from '../model/aspects'
import { sizeText, type FrameSize } from '../host/export/exportSettings'
import { currentEditorShell } from '../services/editorShell'
import { useEditorSession } from '../services/project/useEditorSession'
import { apiUrl, authHeadersFor } from '../services/requestHeaders'
import { optionalBoolean, optionalNumber, optionalString } from './arguments'
import { requireProject, requireWorkspace } from './openProject'
import { renderForAgent, saveRenderToLibrary, type AgentRenderResult } from './renderForAgent'
import { flag, keysOf, number, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolRecord } from './toolRecord'

/**
 * Offered by the schema and checked again in optionsFrom.
 */
const RESOLUTIONS = ['720p', '1080p', '1440p', '2160p']
const QUALITIES = ['low', 'balanced', 'high']
const ASPECT_KEYS = keysOf(ASPECT_PRESETS)
/** What players open an MP4 by. */
const MP4_NAMES = /\.(mp4|m4v|mov)$/i

const MIN_FPS = 1
const MAX_FPS = 120

export const exportVideo: ToolRecord = {
  name: 'export_video',
  title: 'Render the video to a file',
  description:
    'Makes a finished video of the timeline: on this machine where the build and the project allow it, else in the queue of the cloud renderer. The answer tells which it was, and gives the id of the finished workspace file, with one more for each further shape that the project is built for. `destination_path` writes the file to a place of your choice: that is how a video is handed to another project. `save_to_library` keeps it in the workspace as well. Save the project first.',
  inputSchema: record({
    destination_path: text(
      'Absolute path of the MP4 file to write, such as /Users/you/site/public/hero.mp4. Needs a build that can write files.',
    ),
    save_to_library: flag(
      'Also keep it among the workspace files. A cloud render is kept unless this is false.',
    ),
    aspect: oneOf(
      ASPECT_KEYS,
      'Default: the shape of the project; with `resolution` alone 16:9, whatever the project has.',
    ),
    resolution: oneOf(
      RESOLUTIONS,
      'The shorter side. Name the `aspect` with it, unless the film is to be 16:9.',
    ),
    fps: number('Default: that of the project.'),
    quality: oneOf(QUALITIES, 'Default balanced.'),
    exclude_audio: flag(),
    prefer: oneOf(['local', 'cloud'], 'Default local.'),
  }),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    if (comp.composition.clips.length === 0) {
      refuseTool('The timeline is empty — there is nothing to render.')
    }
    const wanted = optionsFrom(args)
    const destination = optionalString(args, 'destination_path')
    if (destination) await checkDestination(destination)

    // Names the render and, with .mp4 added, the file in the library; a project without a name
    // becomes `export`.
    const name = useEditorSession().projectName.value || 'export'
    const canvas = { width: comp.composition.width, height: comp.composition.height }
    const rendered = await renderForAgent(comp, orgId, { ...wanted, outputName: name })
    const isLocal = rendered.mode === 'local'
    // Has three states: left out keeps a cloud render, false does not, and true matters only to a
    // local render, where it brings a note that nothing was uploaded.
    const keeps = optionalBoolean(args, 'save_to_library')
    const notes = [...shapeNotes(rendered, canvas, wanted.aspectKey), ...notesOn(rendered, keeps)]
    // Null for a local render or when keeping was declined. The answer then falls back to the id
    // of the cloud job's own file, or to null for a local one.
    const kept =
      !isLocal && keeps !== false
        ? await saveRenderToLibrary(orgId, rendered.orgFileId, { fileName: `${name}.mp4` })
        : null
    // Stays falsy when no destination was asked for, and the summary and `path` then name the
    // default place.
    const written = destination && (await writeTo(destination, rendered))

    const { width, height, fps } = rendered
    const place = isLocal ? `on this machine at ${rendered.path}` : 'in the workspace library'
    const how = isLocal ? '(locally, free)' : '(in the cloud)'
    const where = written ? `written to ${written}` : place
    return toolOk([`Rendered ${width}×${height} at ${fps}fps ${how} — ${where}.`, ...notes].join(' '), {
      mode: rendered.mode,
      width,
      height,
      fps,
      path: written || (isLocal ? rendered.path : null),
      sizeBytes: isLocal ? rendered.sizeBytes : null,
      orgFileId: kept?.orgFileId ?? (isLocal ? null : rendered.orgFileId),
      ...(!isLocal && { jobId: rendered.jobId, variants: rendered.variants ?? [] }),
      notes,
    })
  },
}

/**
 * Turns the arguments into render options and refuses values outside the known lists. Whatever was
 * left out stays undefined, so the renderer's defaults apply.
 */
function optionsFrom(args: ToolArguments) {
  const oneIn = (key: string, known: readonly string[]) => {
    const value = optionalString(args, key)
    if (value && !known.includes(value)) refuseTool(`\`${key}\` must be one of: ${known.join(', ')}.`)
    return value
  }
  const fps = optionalNumber(args, 'fps')
  // Both limits are allowed themselves. The comparison with undefined lets an explicit 0 reach the
  // check and be refused and not pass as missing.
  if (fps !== undefined && (fps < MIN_FPS || fps > MAX_FPS)) {
    refuseTool(`\`fps\` must lie between ${MIN_FPS} and ${MAX_FPS}.`)
  }
  return {
    aspectKey: oneIn('aspect', ASPECT_KEYS),
    resolution: oneIn('resolution', RESOLUTIONS),
    fps,
    quality: oneIn('quality', QUALITIES),
    excludeAudio: optionalBoolean(args, 'exclude_audio'),
    prefer: optionalString(args, 'prefer'),
  }
}

/** Before anything is rendered: a render takes minutes, and a wrong path is known at once. */
async function checkDestination(destinationPath: string): Promise<void> {
  // Without a shell both names are undefined, and the call is refused just as in a build that
  // cannot write.
  const { capabilities, saveOutputTo } = currentEditorShell() ?? {}
  if (!capabilities?.writeFiles || !saveOutputTo) {
    return refuseTool(
      'This build cannot write files to a path. Omit `destination_path` and the render is kept in the workspace instead.',
    )
  }
  if (!MP4_NAMES.test(destinationPath)) {
    refuseTool('Videos are rendered as MP4. Give `destination_path` a name that ends in .mp4.')
  }
  // `checkOnly` has the shell judge the path without a render to write. Its rejection becomes a
  // refusal with the same message.
  await saveOutputTo({ destinationPath, checkOnly: true }).catch((error: Error) => refuseTool(error.message))
}

/** What counts as one shape; sides are rounded to even numbers. */
const SAME_SHAPE = 0.02

/**
 * Compares the two ratios relative to each other and not pixel by pixel. 854×480 against 1920×1080
 * differs by less than 0.1 percent, which is rounding, so there is no note. 1280×720 against
 * 1080×1920 is about 3.16 times as wide in proportion and gets one.
 */
function shapeNotes(film: FrameSize, canvas: FrameSize, askedAspect: string | undefined): string[] {
  const ratio = ({ width, height }: FrameSize) => width / height
  if (Math.abs(ratio(film) / ratio(canvas) - 1) < SAME_SHAPE) return []
  // The hint is left out when an aspect was named, because the other shape was then chosen on
  // purpose.
  const hint = askedAspect ? '' : ' To keep that, name `aspect` or leave out `resolution`.'
  return [`This is another shape than that of the project (${sizeText(canvas)}).${hint}`]
}

/**
 * Puts clips that were left out first, as that holds for both modes. The local branch returns
 * early; reasons for falling back and further shapes exist on cloud results only.
 */
function notesOn(rendered: AgentRenderResult, keeps: boolean | undefined): string[] {
  const notes = rendered.leftOut ? [rendered.leftOut] : []
  if (rendered.mode === 'local') {
    if (keeps) notes.push('A locally rendered file stays on this machine; it was not uploaded.')
    return notes
  }
  const { fellBackBecause = [], variants } = rendered
  if (fellBackBecause.length > 0) {
    notes.push(`Rendered in the cloud because the local renderer could not: ${fellBackBecause.join('; ')}.`)
  }
  const shapes = (variants ?? []).map(variant => variant.aspectKey).join(', ')
  if (shapes) notes.push(`Also rendered for ${shapes} — each is its own file (see variants).`)
  return notes
}

/** Answers the path that was written. */
async function writeTo(destinationPath: string, rendered: AgentRenderResult): Promise<string> {
  const { saveOutputTo, acknowledgeLocalRender } = currentEditorShell() ?? {}
  if (!saveOutputTo) throw new Error('This build cannot write files to a path.')
  const request: SaveOutputRequest = { destinationPath }
  // A local render is handed over as a path on this machine, a cloud render as an address with the
  // headers to fetch it.
  if (rendered.mode === 'local') request.sourcePath = rendered.path
  else if (rendered.streamPath) {
    const url = apiUrl(rendered.streamPath)
    // The headers are worked out for the finished address, so that the session goes only to hosts
    // it belongs to.
    request.source = { url, headers: await authHeadersFor(url) }
  }
  const { path } = await saveOutputTo(request)
  // Runs after the write has succeeded, so a failed write leaves the render unsettled. An error
  // here is swallowed because the file is already in place.
  if (rendered.mode === 'local' && rendered.id) {
    // Nobody needs to be asked any more what should become of the render.
    await acknowledgeLocalRender?.(rendered.id).catch(() => {})
  }
  return path
}
