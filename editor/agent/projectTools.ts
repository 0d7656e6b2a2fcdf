/*
 * These tools handle the project as a whole: they report on it, create, open, save, rename, resize
 * and copy it. Facts about the file, such as its name, id and save state, come from the editor
 * session, while the timeline comes from the composition in the tool context. Tools that switch
 * projects do so inside `openInTurn` and ask the context for the composition only afterwards,
 * because the one from before the switch is no longer the one being edited. Saving is judged by
 * whether the session's `savedAt` has moved, not merely by the absence of an error.
 */
import { ASPECT_PRESETS } from '../model/aspects'
import { currentEditorShell } from '../services/editorShell'
import { homeFolder } from '../services/project/folderFallback'
import { useProjectLibrary } from '../services/project/library/useProjectLibrary'
import { useEditorSession } from '../services/project/useEditorSession'
import { VideoEditorApi } from '../services/videoEditorApi'
import type { ProjectMedia } from '../services/videoEditorRecords'
import { optionalBoolean, optionalNumber, optionalString, requireString, stringsIn } from './arguments'
import { because } from './cloudReasons'
import { describeClip, describeComposition, type CompositionView } from './describe'
import {
  keepOpenProject,
  openInTurn,
  OPENING_WITH_MEDIA_MS,
  saveOpenProject,
  waitForEditor,
  waitForEditorClosed,
} from './editorWaits'
import { projectTotals, quoted, requireProject, requireWorkspace } from './openProject'
import { flag, keysOf, listOf, number, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolContext, type ToolRecord } from './toolRecord'

const ASPECT_KEYS = keysOf(ASPECT_PRESETS)
/**
 * Used only for a new project; `set_canvas` leaves the frame rate alone when none is given.
 */
const DEFAULT_FPS = 30

/**
 * Gives undefined for a missing and for an unknown key alike, and the callers differ in what
 * follows: `create_project` falls back to the first preset, `set_canvas` refuses an unknown key.
 */
const presetOf = (key: string | undefined) => ASPECT_PRESETS.find(preset => preset.key === key)

export const getEditorState: ToolRecord = {
  name: 'get_editor_state',
  title: 'What is Tovu-Mallo doing right now',
  description:
    'Tells whether somebody is signed in, whether a project is open, and what this build can do: render on this machine, use files from its disk, write files. Call it first in every conversation — the editing tools fail while no project is open.',
  inputSchema: record({}),
  readOnly: true,
  // Does without `requireProject` and `requireWorkspace`, since this tool has to answer precisely
  // when nobody is signed in or nothing is open.
  run(_args, context) {
    const { comp, playback, orgId } = context
    const { projectName, projectFileId, saveState, savedAt, visibility } = useEditorSession()
    // The defaults cover having no shell at all as well as a shell that leaves these fields out.
    // The platform then reads 'unknown', and each capability below comes out false because it is
    // compared with true.
    const { platform = 'unknown', capabilities = {} } = currentEditorShell() ?? {}
    // Built once, ahead of the early returns, so that all three answers have the same shape.
    // `project` is null while no composition is open.
    const data = {
      signedIn: orgId !== null,
      orgId,
      projectOpen: comp !== null,
      project: comp && {
        name: projectName.value,
        fileId: projectFileId.value,
        saved: saveState.value,
        savedAt: savedAt.value,
        visibility: visibility.value,
      },
      platform,
      capabilities: {
        localRender: capabilities.localRender === true,
        deviceFootage: capabilities.pickLocalMedia === true,
        writeFiles: capabilities.writeFiles === true,
        record: capabilities.record === true,
      },
      playheadMs: playback && Math.round(playback.playheadMs.value),
    }
    // Being signed out is reported first, even with a project open; the data still shows that
    // project.
    if (!orgId) return toolOk('Tovu-Mallo is running but nobody is signed in.', data)
    if (!comp) return toolOk('Signed in, no project open.', data)
    // Has to stay below the check for `comp`, as the totals describe an open project.
    const { clipCount, duration } = projectTotals(context)
    return toolOk(`Editing ${quoted(projectName.value)} — ${clipCount} clip(s), ${duration} long.`, data)
  },
}

/**
 * Warnings go into the sentence itself as well as the data, so they are seen by a reader of the
 * text alone. Without warnings the summary comes back unchanged.
 */
const withWarnings = (summary: string, { warnings }: CompositionView) => [summary, ...warnings].join(' ')

export const describeProject: ToolRecord = {
  name: 'describe_project',
  title: 'Read the current timeline',
  description:
    'Gives the whole composition to reason from: the canvas, the tracks, every clip with its id, place and settings, and warnings about gaps, missing media and AI blocks that were never generated. Call it before edits that depend on what is there, and after a batch of edits.',
  inputSchema: record({ include_clips: flag('Also list every clip. Default true.') }),
  readOnly: true,
  run(args, context) {
    const comp = requireProject(context)
    // An omitted flag is passed on as undefined, which leaves the default to
    // `describeComposition`.
    const view = describeComposition(comp, { clips: optionalBoolean(args, 'include_clips') })
    const { projectName, projectFileId } = useEditorSession()
    const { clipCount, trackCount, duration, canvas } = view
    const summary = `${quoted(projectName.value)} — ${clipCount} clip(s) across ${trackCount} track(s), ${duration}, ${canvas.aspect} at ${canvas.fps}fps.`
    return toolOk(withWarnings(summary, view), {
      name: projectName.value,
      fileId: projectFileId.value,
      ...view,
    })
  },
}

export const describeClipTool: ToolRecord = {
  name: 'describe_clip',
  title: 'Read one clip in full',
  description:
    'Everything about one clip: its trim, transform, keyframes, grade, EQ, effects and text style. For when `describe_project` shows something worth a closer look.',
  inputSchema: record({ clip_id: text() }, ['clip_id']),
  readOnly: true,
  run(args, context) {
    const comp = requireProject(context)
    const clipId = requireString(args, 'clip_id')
    // `describeClip` gives nothing for an id it does not find, and that becomes a refusal naming
    // the id. The view found is returned whole as the data.
    const view = describeClip(comp, clipId) ?? refuseTool(`No clip with id ${clipId}.`)
    return toolOk(`${view.label} — ${view.source}, ${view.at}.`, view)
  },
}

export const listProjects: ToolRecord = {
  name: 'list_projects',
  title: 'List saved video projects',
  description:
    "The workspace's video projects, newest first, with the id that `open_project` takes. `search` filters by name; upper and lower case are the same.",
  inputSchema: record({ search: text() }),
  readOnly: true,
  async run(args, context) {
    requireWorkspace(context)
    const library = useProjectLibrary()
    // Both steps are awaited in this order before `projects` is read, so the answer reflects the
    // refreshed list and not whatever an earlier call left there.
    await library.ensureRoot()
    await library.refresh()
    // An omitted search becomes the empty string, which every name contains, so the filter then
    // lets all projects through. Both sides are lowercased to make the match ignore case.
    const wanted = optionalString(args, 'search')?.toLowerCase() ?? ''
    // The library's own order is kept, and each project is cut down to the three fields a caller
    // needs to choose one.
    const projects = library.projects.value
      .filter(({ name }) => name.toLowerCase().includes(wanted))
      .map(({ id, name, updatedAt }) => ({ id, name, updatedAt }))
    const summary = projects.length
      ? `${projects.length} project(s).`
      : 'No saved video projects in this workspace yet.'
    return toolOk(summary, { projects })
  },
}

export const createProject: ToolRecord = {
  name: 'create_project',
  title: 'Start a new video',
  description:
    'Opens a new, empty project, on which every editing tool then works. A project that is open is saved and closed first. The name is also the default name of the exported file. Choose `aspect` by where the video will be shown: 16:9 for the web, 9:16 for vertical feeds, 1:1 for square posts; `width` and `height` set an exact canvas instead.',
  inputSchema: record(
    {
      name: text(),
      aspect: oneOf(ASPECT_KEYS),
      width: number(),
      height: number(),
      fps: number('Default 30.'),
    },
    ['name'],
  ),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const name = requireString(args, 'name')
    const preset = presetOf(optionalString(args, 'aspect')) ?? ASPECT_PRESETS[0]
    // Each side falls back by itself: the argument, then the preset, then a fixed number. A width
    // of 720 with a preset of 1080×1920 gives 720×1920; the shape is not kept.
    const width = optionalNumber(args, 'width') ?? preset?.width ?? 1920
    const height = optionalNumber(args, 'height') ?? preset?.height ?? 1080
    const fps = optionalNumber(args, 'fps') ?? DEFAULT_FPS
    // Runs before anything is closed or opened, so a bad size costs the user nothing.
    checkCanvas(width, height)

    const folderId = await homeFolder(orgId)
    // The steps depend on their order: the previous editor has to be gone before the blank project
    // opens, and the new editor has to be up before the code below asks for its composition.
    await openInTurn(context, async () => {
      await waitForEditorClosed(context)
      useEditorSession().openBlank({ projectName: name, width, height, fps, folderId })
      await waitForEditor(context)
    })
    // The answer quotes the canvas the editor really has, not the numbers that were asked for.
    const { canvas, tracks } = describeComposition(requireProject(context), { clips: false })
    return toolOk(
      `Created ${quoted(name)} — ${canvas.width}×${canvas.height} at ${canvas.fps}fps, empty timeline.`,
      { name, width: canvas.width, height: canvas.height, fps: canvas.fps, tracks },
    )
  },
}

/**
 * Both limits are allowed values: 16 and 8192 pass, 15 and 8193 are refused.
 */
const SMALLEST_SIDE = 16
const LARGEST_SIDE = 8192

/** No film has such a frame, and the preview could not draw it. */
function checkCanvas(...sides: number[]): void {
  // `Number.isInteger` does more than reject fractions such as 1080.5. NaN is neither below the
  // one limit nor above the other, so the range tests alone would let it through.
  if (sides.some(side => !Number.isInteger(side) || side < SMALLEST_SIDE || side > LARGEST_SIDE)) {
    refuseTool(
      `\`width\` and \`height\` must be whole numbers of pixels between ${SMALLEST_SIDE} and ${LARGEST_SIDE}.`,
    )
  }
}

export const openProjectTool: ToolRecord = {
  name: 'open_project',
  title: 'Open a saved project',
  description:
    'Loads a saved project by its id from `list_projects` and makes it the one that is edited. Fetching its media can take a few seconds.',
  inputSchema: record({ project_id: text() }, ['project_id']),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const fileId = requireString(args, 'project_id')
    // Anything that stops the opening is thrown out of here as a refusal, so the lines below run
    // only once the requested project is in the editor.
    await openInTurn(context, () => replaceProject(orgId, fileId, context))
    const view = describeComposition(requireProject(context))
    const { projectName, projectFileId } = useEditorSession()
    const summary = `Opened ${quoted(projectName.value)} — ${view.clipCount} clip(s), ${view.duration}.`
    return toolOk(withWarnings(summary, view), {
      name: projectName.value,
      fileId: projectFileId.value,
      ...view,
    })
  },
}

/** The project that is open stays until the other one has arrived. */
async function replaceProject(
  orgId: string,
  fileId: string,
  context: ToolContext,
  prefix = '',
): Promise<void> {
  // Comes before the session is asked for the other project, so a failure at this step means that
  // no switch has begun.
  await keepOpenProject(context)
  const session = useEditorSession()
  const { projectFileId, restoredProject, heldElsewhere } = session
  // Remembered to tell afterwards whether anything was opened. A missing error is not proof: when
  // the project is held on another device, `openProject` reports none and the old project stays.
  // Success shows as the requested id, or as a restored project different from this one.
  const before = restoredProject.value
  const error = await session.openProject(orgId, fileId)
  // The prefix lets `duplicate_project` say that its copy exists although opening it failed; for
  // `open_project` it is empty.
  if (error) refuseTool(prefix + error)
  // One of another workspace comes without an id.
  if (projectFileId.value === fileId || restoredProject.value !== before)
    return waitForEditor(context, OPENING_WITH_MEDIA_MS)
  // The id is compared because the note may concern a different project. Only a holder of the
  // requested one is named; otherwise the refusal says that another project got in between.
  const holder = heldElsewhere.value?.fileId === fileId ? heldElsewhere.value.holder : null
  refuseTool(
    holder
      ? `${prefix}That project is being edited on ${holder.deviceLabel ?? 'another device'}. Ask the user to take it over in Tovu-Mallo, or to close it there.`
      : `${prefix}Another project was opened meanwhile.`,
  )
}

/** What the workspace lacks of the open project, and why. */
const whyUnsaved = (context: ToolContext) =>
  useEditorSession().whyUnsaved(requireProject(context).snapshotForSave().composition)

export const saveProject: ToolRecord = {
  name: 'save_project',
  title: 'Write the project down now',
  description:
    'Saves the open project at once, where it would otherwise be saved a few seconds after the last edit. Call it before an export, and before you tell the user that the work is done.',
  inputSchema: record({}),
  async run(_args, context) {
    requireWorkspace(context)
    requireProject(context)
    const { savedAt, saveError, projectName, projectFileId, uploadsInFlight } = useEditorSession()
    // Has to be read before the save, since a changed `savedAt` is the only sign used here that
    // something was written.
    const before = savedAt.value
    await saveOpenProject(context)
    // Asked after the save, so it tells what is still lacking now. The outcomes below are then
    // tested in order: a save error, a write, media still uploading, any other reason, and finally
    // nothing to save.
    const trouble = whyUnsaved(context)
    if (saveError.value) refuseTool(`The save failed — ${saveError.value}`)
    const wrote = savedAt.value !== before
    const name = quoted(projectName.value)
    const data = { fileId: projectFileId.value, savedAt: savedAt.value, wrote }
    if (wrote) return toolOk(`Saved ${name}.`, data)
    // Must come before the test of `trouble`: edits waiting for an upload are expected to arrive
    // later, so this is an answer with `wrote` false and not a refusal.
    if (uploadsInFlight.value.length > 0) {
      const summary = `${name} is safe on this device. It reaches the workspace once its media has been uploaded.`
      return toolOk(summary, data)
    }
    // Reached when nothing was written and no upload explains it, yet the workspace still differs.
    // Answering "nothing to save" here would be false.
    if (trouble) refuseTool(`${name} is not saved yet — ${trouble}.`)
    return toolOk(
      `Nothing to save — ${name} has no unsaved changes (last written ${savedAt.value ?? 'never'}).`,
      data,
    )
  },
}

export const renameProject: ToolRecord = {
  name: 'rename_project',
  title: 'Rename the open project',
  description: 'Changes the name of the project, which is also the default name of its exported file.',
  inputSchema: record({ name: text() }, ['name']),
  async run(args, context) {
    const comp = requireProject(context)
    const name = requireString(args, 'name')
    const session = useEditorSession()
    // The name changes on screen first, whatever becomes of the save, which is why the messages
    // below keep the two apart.
    session.rename(name)
    const before = session.savedAt.value
    if (context.orgId) {
      // Taken once, outside the callback, so the queued save writes the composition as it stands
      // now even if the callback runs later.
      const snapshot = comp.snapshotForSave()
      session.queueSave(context.orgId, () => snapshot)
      // Flushing right after queueing makes the write happen within this call, so its outcome can
      // be reported.
      await session.flushSave(context.orgId)
      // The project may have been closed during the wait; its result is not needed, only the
      // refusal.
      requireProject(context)
    }
    if (session.saveError.value)
      refuseTool(`Renamed on screen, but the save failed — ${session.saveError.value}`)
    // True only if a workspace was there to write to and `savedAt` moved. A flush that ends
    // without an error but writes nothing counts as not saved.
    const saved = context.orgId !== null && session.savedAt.value !== before
    const outcome = saved
      ? ' and saved.'
      : ' on screen only — it is NOT saved yet, so the stored name is unchanged. Make an edit, or call `save_project`.'
    return toolOk(`Renamed to ${quoted(name)}${outcome}`, {
      name,
      saved,
      fileId: session.projectFileId.value,
    })
  },
}

export const setCanvas: ToolRecord = {
  name: 'set_canvas',
  title: 'Change the canvas shape or frame rate',
  description:
    'Resizes the composition or changes its frame rate, for when the video goes somewhere else than planned. Clips keep their positions, so look at a frame afterwards. `also_build_for` names further shapes to export: each becomes a delivery of its own.',
  inputSchema: record({
    aspect: oneOf(ASPECT_KEYS),
    width: number(),
    height: number(),
    fps: number(),
    also_build_for: listOf(oneOf(ASPECT_KEYS)),
  }),
  run(args, context) {
    const comp = requireProject(context)
    const aspect = optionalString(args, 'aspect')
    const preset = presetOf(aspect)
    // Refused rather than ignored, as the canvas would otherwise keep its shape while the answer
    // sounded like success.
    if (aspect && !preset) refuseTool(`Unknown aspect ${quoted(aspect)}.`)
    // Unlike in `create_project` there is no last fallback: without an argument or a preset the
    // side stays undefined, and the canvas is not resized.
    const width = optionalNumber(args, 'width') ?? preset?.width
    const height = optionalNumber(args, 'height') ?? preset?.height
    const fps = optionalNumber(args, 'fps')
    // Both sides must be known. `aspect` with a `width` works because the preset supplies the
    // height, but a lone `width` changes nothing.
    if (width && height) {
      checkCanvas(width, height)
      comp.setProjectSize(width, height)
    }
    if (fps) comp.setProjectFps(fps)
    // Tells an omitted list from an empty one: omitting it keeps the extra shapes as they are,
    // while an empty list is still handed to `setExtraAspects`.
    if (Array.isArray(args.also_build_for)) {
      const wanted = stringsIn(args, 'also_build_for')
      const unknown = wanted.find(key => !presetOf(key))
      if (unknown) refuseTool(`Unknown aspect ${quoted(unknown)}.`)
      // The keys were checked just above, so the empty array is there for the types: `flatMap`
      // turns plain strings into preset keys without a cast.
      comp.setExtraAspects(wanted.flatMap(key => presetOf(key)?.key ?? []))
    }
    // Read back from the composition, so a call that changed only the frame rate still reports the
    // full canvas.
    const { extraAspects, ...canvas } = describeComposition(comp, { clips: false }).canvas
    return toolOk(`Canvas is now ${canvas.width}×${canvas.height} at ${canvas.fps}fps.`, {
      width: canvas.width,
      height: canvas.height,
      fps: canvas.fps,
      extraAspects,
    })
  },
}

export const duplicateProject: ToolRecord = {
  name: 'duplicate_project',
  title: 'Make a copy to work on',
  description:
    'Copies a project under a new name and opens the copy. Do this before you rework anything that exists: the copy has its own list of media, and changing it never reaches the original.',
  inputSchema: record({
    project_id: text('Default: the open project.'),
    name: text('Default: the name of the original, followed by " copy".'),
    open: flag('Default true.'),
  }),
  async run(args, context) {
    const orgId = requireWorkspace(context)
    const session = useEditorSession()
    // An explicit id comes first, then that of the open project. An open project that has no file
    // id yet falls through to the refusal, since there is nothing stored to copy.
    const sourceId =
      optionalString(args, 'project_id') ??
      (context.comp && session.projectFileId.value) ??
      refuseTool('No project id given and none is open. Call `list_projects` and name one.')
    // The copy is made from what the workspace holds.
    if (context.comp && sourceId === session.projectFileId.value) {
      // Needed only when the source is the project being edited: its latest edits may exist in the
      // editor alone, and the copy would lack them without a word.
      await saveOpenProject(context)
      const trouble = whyUnsaved(context)
      // Stops before anything is created, so a refusal here leaves no half-finished copy behind.
      if (trouble) refuseTool(`Nothing was copied: the last edits are not saved yet — ${trouble}.`)
    }

    const source = await VideoEditorApi.openProject(orgId, sourceId)
    const project = source.data
    if (!project?.composition) return refuseTool(because('Could not read that project', source.error))
    const sourceName = project.projectName ?? 'Untitled video'
    const name = optionalString(args, 'name') ?? `${sourceName} copy`
    // Media whose files are gone are left out of the new project's references but kept aside for
    // the warning.
    const { kept, missing } = sortedMedia(project.media ?? [])
    // The composition is passed on just as it was stored, including clips whose media is missing.
    // The copy keeps the visibility of the original but goes to the home folder.
    const created = await VideoEditorApi.createProject(orgId, {
      projectName: name,
      scopeType: 'org',
      scopeId: null,
      folderId: await homeFolder(orgId),
      visibility: project.visibility,
      composition: project.composition,
      exportSettings: project.exportSettings ?? {},
      mediaRefs: kept,
    })
    const fileId = created.data?.fileId
    // The id is what proves that the copy exists, and opening it needs that id too.
    if (!fileId) return refuseTool(because('The copy could not be written', created.error))

    const warnings = missing.length > 0 ? [missingWarning(missing)] : []
    // Compared with false so that leaving the flag out opens the copy.
    const opens = optionalBoolean(args, 'open') !== false
    if (opens) {
      const prefix = 'The copy was made but would not open: '
      // Runs after the copy is written, so a failure from here on does not undo it; the prefix
      // tells the caller not to copy again.
      await openInTurn(context, () => replaceProject(orgId, fileId, context, prefix))
    }
    const summary = `Copied ${quoted(sourceName)} to ${quoted(name)}${opens ? ' and opened the copy' : ''}. The original is untouched.`
    return toolOk([summary, ...warnings].join(' '), {
      fileId,
      name,
      copiedFrom: sourceId,
      mediaCount: kept.length,
      ...(warnings.length > 0 && { warnings }),
      ...(opens && describeComposition(requireProject(context))),
    })
  },
}

/**
 * Kept items are rebuilt with just the four fields a media reference carries, with blanks or 0
 * where the record has none. Missing ones stay whole, because the warning needs their names.
 */
function sortedMedia(media: readonly ProjectMedia[]) {
  const kept = media
    .filter(item => !item.missing)
    .map(({ orgFileId, displayName = '', mimeType = '', sizeBytes = 0 }) => ({
      orgFileId,
      displayName,
      mimeType,
      sizeBytes,
    }))
  return { kept, missing: media.filter(item => item.missing) }
}

/**
 * Expects at least one item, which the caller checks. At most three names are listed: five missing
 * files give the count 5, three names and an ellipsis, while exactly three give no ellipsis.
 */
function missingWarning(missing: readonly ProjectMedia[]): string {
  const names = missing.slice(0, 3).map(({ displayName }) => displayName)
  const more = missing.length > 3 ? '…' : ''
  return `${missing.length} of the original's media file(s) no longer exist and were not carried over (${names.join(', ')}${more}). Those clips will show as broken in the copy too.`
}
