/*
 * Lets the assistant pick a source, start filming and later fetch the take as a workspace file.
 * Starting returns while the recording goes on, and the state between the calls lives in the
 * screen recorder, not here. A take is let go only after its upload succeeded, when it is
 * discarded or when finishing it failed; until then another start is refused and another stop
 * tries the upload again. Each refusal goes through `refuseTool`, which ends the call, so the code
 * after it can rely on what was checked.
 */
import { capturesFolderPath } from '../host/services/mediaServices'
import { blobOf } from '../media-tools/recording/recordedMedia'
import { timecode } from '../model/time'
import { currentEditorShell } from '../services/editorShell'
import { useEditorSession } from '../services/project/useEditorSession'
import { uploadOrgFile } from '../services/project/uploads/uploadOrgFile'
import { optionalBoolean, optionalNumber, optionalString } from './arguments'
import { quoted, requireWorkspace } from './openProject'
import { flag, number, oneOf, record, text } from './schema'
import {
  canRecordScreen,
  discardScreenRecording,
  screenRecordingActive,
  screenRecordingLabel,
  startScreenRecording,
  stopScreenRecording,
} from './screenRecorder'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'

const KINDS = ['screen', 'window'] as const

/** Null where only the browser's own picker knows what can be recorded. */
function sourceLister() {
  // The shell must both declare the capability and bring the function. Callers treat null
  // differently: the listing tool refuses, while the check before a recording is skipped.
  const { capabilities, listCaptureSources: list } = currentEditorShell() ?? {}
  return capabilities?.captureSources && list ? list : null
}

export const listCaptureSources: ToolRecord = {
  name: 'list_capture_sources',
  title: 'What can be recorded on this machine',
  description:
    'The screens and windows that can be recorded, with the id that `start_screen_recording` takes. Call it first when you are asked to record: one window, chosen by its name, is better than the whole desktop.',
  inputSchema: record({ kind: oneOf([...KINDS, 'any'], 'Default any.') }),
  readOnly: true,
  async run(args) {
    const list =
      sourceLister() ??
      refuseTool('This build cannot list capture sources — record from the app’s own Record dialog instead.')
    // "any", a missing kind and an unknown one all match nothing here, and then both kinds are
    // listed.
    const kind = KINDS.find(known => known === args.kind)
    const sources = await list({ types: kind ? [kind] : [...KINDS] })
    return toolOk(`${sources.length} capturable source(s).`, {
      sources: sources.map(({ id, name, kind: of }) => ({ id, name, kind: of })),
    })
  },
}

export const startRecording: ToolRecord = {
  name: 'start_screen_recording',
  title: 'Start recording the screen',
  description:
    "Begins a recording and returns while it goes on, so that your next calls are in it. To show the editor in action, record the editor's own window and then edit the timeline. It returns only when frames are being encoded, so the first edit is not missed. Always call `stop_screen_recording` afterwards: until then the screen is being filmed.",
  inputSchema: record({
    source_id: text('From `list_capture_sources`. Omit to let the machine choose.'),
    fps: number('Capture frame rate. Default 30.'),
    system_audio: flag('Also record what the machine plays. Not available everywhere.'),
    label: text('Names the file afterwards, e.g. "transition".'),
    expect_name: text(
      'Record only if the name of the source still contains this, e.g. "Tovu-Mallo". Pass it whenever you record a window: ids of closed windows go to other applications, and this notices before a stranger is filmed.',
    ),
  }),
  async run(args) {
    const sourceId = optionalString(args, 'source_id') ?? null
    // The id is looked up again right before the start, because a window may have closed since it
    // was listed. The expected name is compared only when an id comes with it.
    if (sourceId) await checkSource(sourceId, optionalString(args, 'expect_name'))
    if (!canRecordScreen()) refuseTool('This build cannot record the screen.')
    // This turns true only once the capture is open. Two starts that overlap while the person is
    // still choosing are caught by `startScreenRecording` itself, which throws.
    if (screenRecordingActive.value) {
      refuseTool('A recording is already running — call `stop_screen_recording` first.')
    }
    // Waits at least 250 ms, and further until frames are encoded, but no longer than 3000 ms once
    // the capture is open.
    await startScreenRecording({
      sourceId,
      fps: optionalNumber(args, 'fps'),
      systemAudio: optionalBoolean(args, 'system_audio'),
      label: optionalString(args, 'label'),
    })
    return toolOk(
      'Recording. Everything that happens on screen from now until `stop_screen_recording` is in the take.',
      { recording: true, label: screenRecordingLabel.value },
    )
  },
}

async function checkSource(id: string, expected: string | undefined): Promise<void> {
  const sources = await sourceLister()?.({ types: [...KINDS] })
  // Where sources cannot be listed there is nothing to compare with, so the recording goes ahead
  // unchecked.
  if (!sources) return
  const source =
    sources.find(known => known.id === id) ??
    refuseTool(
      `Source ${id} no longer exists — windows close and their ids are reused by OTHER applications. Call \`list_capture_sources\` again and pick the window by its current id.`,
    )
  // Part of the name is enough and case does not matter: "notes" accepts "Notes.txt - Editor" but
  // refuses "Mail". A window title may therefore change around the expected words.
  if (expected && !source.name.toLowerCase().includes(expected.toLowerCase())) {
    refuseTool(
      `Source ${id} is now ${quoted(source.name)}, not ${quoted(expected)} — its window id was recycled to a different application, and recording it would capture someone else's window. Call \`list_capture_sources\` again.`,
    )
  }
}

export const stopRecording: ToolRecord = {
  name: 'stop_screen_recording',
  title: 'Stop recording and keep the take',
  description:
    'Ends the recording, uploads it to the workspace and gives the id that `add_media_to_timeline` takes. Call it as soon as everything worth filming is done. From then on the take is a file like any other.',
  inputSchema: record({ discard: flag('Throw the take away, when it went wrong.') }),
  async run(args, context) {
    if (!screenRecordingActive.value) refuseTool('No recording is running.')
    // Comes before the workspace is asked for, so a take can be thrown away without one.
    if (optionalBoolean(args, 'discard')) {
      discardScreenRecording()
      return toolOk('Recording discarded.', { kept: false })
    }
    // Settled before the recording is stopped, so a refusal here leaves it running.
    const orgId = requireWorkspace(context)
    const folderPath = capturesFolderPath(context.comp ? useEditorSession().projectName.value : '')
    // A take that failed to finish would fail in the same way at each later stop. It is dropped so
    // that a new start is possible.
    const take = await stopScreenRecording().catch((failure: Error) => {
      discardScreenRecording()
      return refuseTool(`${failure.message} Start it again.`)
    })
    const { filename, mimeType, durationMs } = take
    const file = new File([await blobOf(take.bytes)], filename, { type: mimeType })
    const uploaded = await uploadOrgFile(orgId, file, {
      scope: 'org',
      category: 'document',
      folderPath,
    })
    // The recording is still set here, so the next stop passes its first check and gets the same
    // finished take again.
    if (!uploaded.success) {
      return refuseTool(
        `The recording finished but could not be uploaded (${uploaded.error}). It is kept: call \`stop_screen_recording\` again to try once more, or pass \`discard: true\`.`,
      )
    }
    // Must stay behind the upload check, since this drops the take that another try would need.
    discardScreenRecording()
    return toolOk(`Recorded ${timecode(durationMs)} and saved it as ${quoted(filename)}.`, {
      orgFileId: uploaded.fileId,
      filename,
      durationMs,
      mimeType,
    })
  },
}
