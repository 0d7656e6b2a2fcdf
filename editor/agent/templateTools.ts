/*
 * Agent tools for starting from a template, filling its holes with workspace footage, swapping the
 * file behind a clip and reading the facts about a file. Those that edit take the open composition
 * and the workspace id first, wait for the cloud, and then change the composition and the media
 * list together. The project can change during that wait, so state read before it is compared or
 * read again where it matters. Answers carry the clip ids and the remaining holes that the next
 * call needs.
 */
import { isImageMime } from '../model/media'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import type { EditorComposition } from '../model/types'
import { fieldsOf } from '../services/fieldsOf'
import { startFromTemplate } from '../services/project/startFromTemplate'
import { useEditorSession } from '../services/project/useEditorSession'
import { VideoEditorApi } from '../services/videoEditorApi'
import type { ProbeAnswer, TemplateUse } from '../services/videoEditorRecords'
import { mediaOf as shelfMedia, shelfOfLoaded } from '../workspace/mediaShelf'
import { optionalString, requireString } from './arguments'
import { because, reasonOr } from './cloudReasons'
import { describeClip } from './describe'
import {
  projectTotals,
  quoted,
  requireClip,
  requireProject,
  requireWorkspace,
  revealClip,
} from './openProject'
import { record, text } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'
import { clipFromWorkspaceFile, type WorkspaceClipSource } from './workspaceMedia'

export const listTemplates: ToolRecord = {
  name: 'list_templates',
  title: 'What ready-made edits exist',
  description:
    'The templates that the workspace can start from: finished edits with holes for your footage. Call it before you build a common shape from nothing, such as a reel, an ad or a title sequence.',
  inputSchema: record({}),
  readOnly: true,
  async run(_args, context) {
    const { data, error } = await VideoEditorApi.listTemplates(requireWorkspace(context))
    // The workspace's own templates come before the catalog, and either list may be missing. The
    // error is used only if both together are empty.
    const templates = [...(data?.org ?? []), ...(data?.catalog ?? [])]
    if (templates.length === 0) {
      refuseTool(reasonOr(error, 'No templates are available to this workspace.'))
    }
    return toolOk(`${templates.length} template(s).`, {
      templates: templates.map(({ id, name, category, width, height, durationMs = 0, slots = [] }) => ({
        templateId: id,
        name,
        category,
        size: `${width}×${height}`,
        durationMs,
        duration: timecode(durationMs),
        slots: slots.map(({ key, kind, label, hint = null }) => ({ key, kind, label, hint })),
      })),
    })
  },
}

/**
 * Describes the holes by clip id, which is what `fillSlot` takes. A hole without its own label or
 * kind falls back to the label of the clip and to `media`. `needsAtLeastMs` is the length of the
 * hole in whole milliseconds, the least that a video must last.
 */
const openSlotsOf = ({ openSlots }: CompositionStore) =>
  openSlots.map(({ id, slot, label, startMs, durationMs }) => ({
    clipId: id,
    label: slot?.label ?? label,
    kind: slot?.kind ?? 'media',
    startMs,
    durationMs,
    needsAtLeastMs: Math.round(durationMs),
  }))

export const applyTemplate: ToolRecord = {
  name: 'apply_template',
  title: 'Start from a ready-made edit',
  description:
    'Replaces everything on the timeline with a template and lists the holes that are left; `fill_slot` fills them. This cannot be undone; what was on the timeline is kept as a project of its own, whose name the answer tells.',
  inputSchema: record(
    {
      template_id: text('From `list_templates`.'),
      fills: {
        type: 'object',
        description: 'A file or a text for a slot, by the key of the slot.',
        additionalProperties: record({ org_file_id: text(), text: text() }),
      },
    },
    ['template_id'],
  ),
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const session = useEditorSession()
    // Remembered before the request, so that it can be compared with the session's file
    // afterwards.
    const intoFileId = session.projectFileId.value
    const templateId = requireString(args, 'template_id')
    const fills: TemplateUse['fills'] = {}
    // Fills are keyed by the slot's key, not by a clip id, because the clips of the template don't
    // exist yet. Either field of a fill may be absent.
    for (const [key, value] of Object.entries(fieldsOf(args.fills))) {
      const fill = fieldsOf(value)
      fills[key] = { orgFileId: optionalString(fill, 'org_file_id'), text: optionalString(fill, 'text') }
    }
    // Taken before the timeline is replaced and sent along with the request, so that the present
    // edit can be kept; `keptAs` in the answer names it.
    const edit = comp.snapshotForSave().composition
    // There are two ways to fail: a rejected request is refused with its own message, and an empty
    // result means that there is no saved file to apply the template to.
    const started =
      (await startFromTemplate(orgId, { templateId, fills, edit }).catch((error: Error) =>
        refuseTool(error.message),
      )) ?? refuseTool('Save this project first — a template is applied into a saved file.')
    // If the session moved on to another file during the request, loading the template now would
    // overwrite the wrong project. The comparison is skipped when `hasLeft` is set.
    if (!context.hasLeft && session.projectFileId.value !== intoFileId) {
      refuseTool('This project was saved as a copy meanwhile, so the template was not applied.')
    }
    // Loading comes first, since the media list, the open slots and the totals below are all read
    // from the new composition.
    comp.loadComposition(started.composition, started.mediaUrls)
    for (const item of shelfOfLoaded(comp)) context.addMedia(shelfMedia(item))
    // Goes to the start of the new edit, unless the stage is taken at that moment.
    showMoment(context, 0)
    const openSlots = openSlotsOf(comp)
    const summary = openSlots.length
      ? `Template applied. ${openSlots.length} hole(s) left to fill — call \`fill_slot\` for each.`
      : 'Template applied and fully filled.'
    const kept = started.keptAs ? ` The edit from before is kept as ${quoted(started.keptAs)}.` : ''
    return toolOk(summary + kept, { openSlots, ...projectTotals(context) })
  },
}

/**
 * Puts a workspace file into the form that both the composition and the media list take. The
 * helper of the same name from the media shelf is imported as `shelfMedia` to keep the two apart.
 */
const mediaOf = ({ file, srcUrl = '', mimeType, durationMs }: WorkspaceClipSource) => ({
  orgFileId: file.id,
  srcUrl,
  mimeType,
  durationMs,
  label: file.displayName,
})

export const fillSlot: ToolRecord = {
  name: 'fill_slot',
  title: 'Put footage into a template hole',
  description:
    'Fills one hole of a template. A video has to be at least as long as its hole, since the timing is the point of the template: one that is too short is refused, and the edit is never stretched.',
  inputSchema: record(
    {
      clip_id: text('The clip of the hole, from `apply_template`.'),
      org_file_id: text('From `list_media`.'),
    },
    ['clip_id', 'org_file_id'],
  ),
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const { id, slot, label } = requireClip(context, requireString(args, 'clip_id'))
    // Read before the fill, because the footage brings its own label and the answer should name
    // the hole.
    const name = slot?.label ?? label
    const source = await clipFromWorkspaceFile(orgId, requireString(args, 'org_file_id'))
    // The fill and what follows it form one step. A refused fill, such as a video that is too
    // short, ends the callback before the file reaches the media list.
    comp.asOneStep(() => {
      const filled = comp.fillSlotClip(id, mediaOf(source))
      if (!filled.ok) refuseTool(filled.reason)
      context.addMedia(mediaOf(source))
      revealClip(context, comp.clipById(id))
    })
    // Counted after the fill, so the hole just filled is no longer among them.
    const left = comp.openSlots.length
    const rest = left > 0 ? `${left} hole(s) still open.` : 'Every hole is filled.'
    return toolOk(`Filled ${quoted(name)}. ${rest}`, {
      openSlots: left,
      warnings: source.warnings,
      ...projectTotals(context),
    })
  },
}

export const replaceClipSource: ToolRecord = {
  name: 'replace_clip_source',
  title: 'Swap the footage behind a clip',
  description:
    'Points a clip at another file and keeps its position, length, trim, grade, movement and effects: to put the real shot in the place of a placeholder, or to mend a clip whose media went missing (`describe_project` tells which). Every other clip of the same file changes with it, such as the second half of a clip that was split; the answer says how many.',
  inputSchema: record({ clip_id: text(), org_file_id: text('The replacement, from `list_media`.') }, [
    'clip_id',
    'org_file_id',
  ]),
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const { id, label } = requireClip(context, requireString(args, 'clip_id'))
    const source = await clipFromWorkspaceFile(orgId, requireString(args, 'org_file_id'))
    const { mimeType, durationMs, warnings, file } = source
    // Looked up again because the clip may have been trimmed or removed while the file was
    // fetched. The length and the file id used below have to be the current ones.
    const clip = requireClip(context, id)
    // Too short is a warning here, where `fillSlot` refuses. A file of 3 seconds behind a clip of
    // 5 is put in, and the answer says that the tail will freeze. Images have no length to run out
    // of, so they are exempt.
    if (!isImageMime(mimeType) && durationMs < clip.durationMs) {
      const lengths = `${timecode(durationMs)} vs ${timecode(clip.durationMs)}`
      warnings.push(
        `The replacement is shorter than the clip (${lengths}), so its tail will freeze. Trim the clip to match.`,
      )
    }
    const { orgFileId } = clip
    // Collected before the swap: the clips that share the old file change with this one, and could
    // no longer be found by the old id afterwards.
    const others = comp.composition.clips.filter(other => other.id !== id && other.orgFileId === orgFileId)
    // Clips without a file id would all match each other here, though they share no file, so none
    // are reported in that case.
    const alike = orgFileId ? others.map(other => other.id) : []
    comp.asOneStep(() => {
      comp.resolveClipSource(id, mediaOf(source))
      context.addMedia(mediaOf(source))
      revealClip(context, comp.clipById(id))
    })
    const rest = alike.length > 0 ? ` So do ${alike.length} other clip(s) of the same file.` : ''
    return toolOk(`${quoted(label)} now plays ${file.displayName}.${rest}`, {
      clip: describeClip(comp, id),
      ...(alike.length > 0 && { alsoChangedClipIds: alike }),
      warnings,
      ...projectTotals(context),
    })
  },
}

export const inspectMedia: ToolRecord = {
  name: 'inspect_media',
  title: 'The facts about a file',
  description:
    'The size in pixels, the frame rate, the length, and whether there is sound. Read it before you build around a file: footage smaller than the canvas is blown up and looks soft, 24 fps in a project of 30 fps judders, and a video without sound needs music or a voice.',
  inputSchema: record({ org_file_id: text('From `list_media`.') }, ['org_file_id']),
  readOnly: true,
  async run(args, context) {
    const orgId = requireWorkspace(context)
    // Copied before the request, so the notes compare the file with the canvas as it was when the
    // call began. Without an open project this stays empty, and the tool still answers the plain
    // facts.
    const canvas = context.comp && { ...context.comp.composition }
    const { data, error } = await VideoEditorApi.probe(orgId, requireString(args, 'org_file_id'))
    if (!data) return refuseTool(because("Could not read that file's details", error))
    const { width, height, fps, durationMs = 0, hasAudio = false } = data
    const notes = notesOn(data, canvas)
    // A size or frame rate that is missing or 0 is left out of the sentence instead of being shown
    // as such.
    const size = width && height ? `${width}×${height}, ` : ''
    const rate = fps ? `${fps}fps, ` : ''
    const summary = `${size}${rate}${timecode(durationMs)}, ${hasAudio ? 'with sound' : 'silent'}.`
    return toolOk([summary, ...notes].join(' '), {
      width,
      height,
      fps,
      durationMs,
      duration: timecode(durationMs),
      hasAudio,
      ...(notes.length > 0 && { notes }),
    })
  },
}

type Canvas = Pick<EditorComposition, 'width' | 'height' | 'fps'>

/** What a file means for the project that is open. */
function notesOn({ width, height, fps, hasAudio }: ProbeAnswer, canvas: Canvas | null): string[] {
  // Without a canvas there are no notes at all, not even the one about missing sound.
  if (!canvas) return []
  // An entry is either a sentence or a falsy leftover of its condition, such as false, 0 or
  // undefined, and the filter keeps the sentences. In a project of 1920 pixels and 30 fps, a file
  // of 1280 at 24 fps gets both notes, while 29.97 fps is within the half frame allowed. An
  // unknown `hasAudio` counts as silent.
  return [
    width &&
      width < canvas.width &&
      `This is ${width}×${height} in a ${canvas.width}×${canvas.height} project, so it will be scaled up and look soft. Use it small on the frame, or find a larger source.`,
    fps &&
      Math.abs(fps - canvas.fps) > 0.5 &&
      `It runs at ${fps}fps in a ${canvas.fps}fps project, so motion may judder slightly.`,
    !hasAudio && 'It has no sound of its own.',
  ].filter(note => typeof note === 'string')
}
