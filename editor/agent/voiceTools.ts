/*
 * Gives the assistant narration: listing voices, drafting a script, speaking it onto the timeline
 * and cleaning up recorded speech. The work is done by server requests, so input is checked before
 * a request goes out, and a failed one is turned into a refusal. Speaking is the longest path: a
 * placeholder block is laid on an audio track, the request fills it, and the history steps are
 * then folded into one. Drafting leaves the timeline alone; its lines are meant to be passed on to
 * the narration tool.
 */
import { askForCleanVoice } from '../media-tools/voices/askForCleanVoice'
import { EMPTY_VOICEOVER, requestVoiceover } from '../media-tools/voices/voiceoverRequests'
import { isAudioMime, isWorkspaceFile } from '../model/media'
import { speechDurationMs } from '../model/sound/speechLength'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import type {
  EditorClip,
  VoiceBlock,
  VoiceCastMember,
  VoiceCleanup,
  VoiceMode,
  VoiceScriptLine,
} from '../model/types'
import { fieldsOf } from '../services/fieldsOf'
import { VideoEditorApi } from '../services/videoEditorApi'
import type { GeneratedMedia } from '../services/videoEditorRecords'
import { optionalNumber, optionalString, requireString } from './arguments'
import { clipWithResult, refusedBecause } from './clipWithResult'
import { reasonOr } from './cloudReasons'
import { describeClip } from './describe'
import {
  projectTotals,
  quoted,
  requireClip,
  requireProject,
  requireWorkspace,
  revealClip,
} from './openProject'
import { listOf, number, oneOf, record, text } from './schema'
import { refuseTool, toolOk, type ToolArguments, type ToolContext, type ToolRecord } from './toolRecord'
import { resolveSoundTrack } from './tracks'

/**
 * Keeps a very short line from producing a sliver of a block.
 */
const SHORTEST_BLOCK_MS = 1000
/**
 * The id ties cast and script together: each script line names its speaker by it, so both sides
 * must take it from here.
 */
const NARRATOR = { id: 'narrator', name: 'Narrator' }

export const listVoices: ToolRecord = {
  name: 'list_voices',
  title: 'What narrator voices are available',
  description:
    'The voices that the workspace can narrate with, and the ways in which they can speak. Call it before `add_voiceover`, so that the voice is chosen and not guessed.',
  inputSchema: record({}),
  readOnly: true,
  async run(_args, context) {
    const orgId = requireWorkspace(context)
    const { data, error } = await VideoEditorApi.listVoices(orgId)
    const voices = data?.voices ?? []
    // A failed request and an empty list both end here; the reason the server gave is preferred to
    // the general sentence.
    if (voices.length === 0) refuseTool(reasonOr(error, 'The server listed no voices for this workspace.'))
    // The id goes out as `voiceId`, since it is what `add_voiceover` expects as `voice_id`.
    return toolOk(`${voices.length} voice(s) available.`, {
      voices: voices.map(({ id, name, gender, accent, language, tone }) => ({
        voiceId: id,
        name,
        gender,
        accent,
        language,
        tone,
      })),
      modes: data?.modes ?? [],
      speedRange: data?.speedRange ?? null,
    })
  },
}

export const addVoiceover: ToolRecord = {
  name: 'add_voiceover',
  title: 'Narrate the video',
  description:
    'Speaks a script in a chosen voice and lays it on an audio track. Keep scripts short: speech runs at about 150 words a minute, so a film of 30 seconds wants some 40 words, not 75.',
  inputSchema: record(
    {
      lines: listOf({
        type: 'object',
        properties: {
          text: text(),
          start_ms: number(
            'When the line begins, on the timeline. The server puts the pauses between lines into one audio file, so leave `at_ms` at 0 for the voice to line up with the picture: with both set, every line moves by `at_ms`.',
          ),
        },
        required: ['text'],
      }),
      voice_id: text('From `list_voices`.'),
      speed: number("0.5 to 2.0; 1 is the voice's own pace."),
      mode: text('How it speaks, from `list_voices`.'),
      at_ms: number('Where the narration starts. Default 0.'),
      track_id: text(),
      label: text(),
    },
    ['lines', 'voice_id'],
  ),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const voiceId = requireString(args, 'voice_id')
    const mode = optionalString(args, 'mode') as VoiceMode | undefined
    // One narrator speaks everything. The provider is what stands before the first colon of the
    // voice id: "x:y" gives "x", and an id without a colon is used whole. Pace defaults to 1 and
    // mode to neutral.
    const cast: VoiceCastMember[] = [
      {
        ...NARRATOR,
        voiceId,
        voiceName: voiceId,
        provider: voiceId.split(':')[0] ?? voiceId,
        mode: mode ?? 'neutral',
        speed: optionalNumber(args, 'speed') ?? 1,
      },
    ]
    // Taken before the first edit, because `foldSteps` counts from here how many steps were added.
    const before = comp.historyDepth
    // The script is read before the block is placed, so a bad line refuses with the timeline
    // untouched. The block goes in ahead of the request, which needs a clip to speak for.
    const block = placeVoiceBlock(context, args, { cast, script: scriptFrom(args, mode) })
    // On failure the block is taken out again. Placing and removing are two steps, which fold like
    // the two of a success, so the failed attempt does not stay behind as separate undo steps. The
    // handler then refuses, with a plain sentence in place of the internal marker for an empty
    // result.
    const made = await requestVoiceover({ comp, clip: block, orgId, keepsOwnVoice: false }).catch(failure => {
      comp.removeClip(block.id)
      foldSteps(comp, before)
      return refusedBecause(context, reason =>
        reason === EMPTY_VOICEOVER ? 'The narration could not be generated.' : reason,
      )(failure)
    })
    // The clip may be gone by the time the result is there; the summary then leaves out where it
    // was placed.
    const clip = await clipWithResult(context, { clipId: block.id, kind: 'voiceover' })
    foldSteps(comp, before)
    revealClip(context, clip)
    const { orgFileId, durationMs, lines, mock } = made as GeneratedMedia & {
      lines?: unknown
      mock?: boolean
    }
    const place = clip ? ` and placed at ${timecode(clip.startMs)}` : ''
    // Without a duration from the server, the estimated length of the block is reported.
    const summary = `Narration recorded (${timecode(durationMs ?? block.durationMs)})${place}.`
    const note = mock ? ' NOTE: the server returned a placeholder, not real speech.' : ''
    return toolOk(summary + note, {
      clip: describeClip(comp, block.id),
      orgFileId,
      lines,
      ...projectTotals(context),
    })
  },
}

/** One undo takes back the block and what became of it, unless somebody edited meanwhile. */
function foldSteps(comp: CompositionStore, before: number): void {
  const { historyDepth: now } = comp
  // Placing the block is one step and its result another. From a depth of 5, exactly 7 means
  // nobody else edited, and the steps after 5 are folded. At 8 there is a foreign edit in between,
  // so folding starts at 8 and leaves those steps separate.
  comp.coalesceHistory(now === before + 2 ? before : now)
}

/** The block that becomes the narration. It is about as long, so that it finds room where that will. */
function placeVoiceBlock(
  context: ToolContext,
  args: ToolArguments,
  voice: Pick<VoiceBlock, 'cast' | 'script'>,
): EditorClip {
  const comp = requireProject(context)
  // Adding the block and giving it its voice must be a single step, because `foldSteps` expects
  // exactly two in total.
  return comp.asOneStep(() => {
    const atMs = optionalNumber(args, 'at_ms') ?? 0
    // Lines without a start count as 0. The script is never empty here, since `scriptFrom` refuses
    // that; the maximum of nothing would be -Infinity.
    const lastStartMs = Math.max(...voice.script.map(({ startMs = 0 }) => startMs))
    // The largest of three wins. Speech estimated at 2400 ms whose last line starts at 8000 gives
    // 8000; speech of 600 ms with no starts gives 1000.
    const lengthMs = Math.max(speechDurationMs(voice.script, voice.cast), lastStartMs, SHORTEST_BLOCK_MS)
    // The length is needed before the track is chosen, because the search for a free track has to
    // know how much room to look for.
    const track = resolveSoundTrack(context, optionalString(args, 'track_id'), atMs, lengthMs)
    const { id } =
      comp.addVoiceBlock(track.id, atMs, { lengthMs, label: optionalString(args, 'label') ?? 'Narration' }) ??
      refuseTool('A narration can only go on an audio track.')
    comp.setVoiceState(id, voice)
    // Read again, so that the caller gets the block with cast and script already set.
    return requireClip(context, id)
  })
}

function scriptFrom(args: ToolArguments, mode: VoiceMode | undefined): VoiceScriptLine[] {
  const { lines } = args
  if (!Array.isArray(lines)) return refuseTool('`lines` must be an array.')
  // Refused here because both the length estimate and the request need at least one line.
  if (lines.length === 0) refuseTool('`lines` is empty — there is nothing to say.')
  return lines.map((item, index) => {
    const line = fieldsOf(item)
    // Compared with `undefined` below, so that a start of 0 is kept as a real start.
    const startMs = optionalNumber(line, 'start_ms')
    // Ids count from 1, like the numbers in the refusals. The one mode of the call is written to
    // every line, or left out when none was given.
    return {
      id: `line-${index + 1}`,
      characterId: NARRATOR.id,
      text: optionalString(line, 'text') ?? refuseTool(`Line ${index + 1} has no text.`),
      ...(mode && { mode }),
      ...(startMs !== undefined && { startMs }),
    }
  })
}

export const writeVoiceoverScript: ToolRecord = {
  name: 'write_voiceover_script',
  title: 'Draft narration for this video',
  description:
    'Has the server write lines of narration, from a brief ("prompt") or by watching a clip and telling what is on screen ("video", better where the footage should lead). It returns lines only: nothing is spoken or placed until you pass them to `add_voiceover`.',
  inputSchema: record({
    source: oneOf(['prompt', 'video'], 'Default prompt.'),
    prompt: text(),
    instruction: text('Notes on tone and style.'),
    clip_id: text('Required when `source` is "video".'),
    target_ms: number('How long it should take to speak. Default: the length of the project.'),
  }),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const source = optionalString(args, 'source') ?? 'prompt'
    const prompt = optionalString(args, 'prompt') ?? ''
    // `clip_id` is demanded only for "video". Any other source is handled as a brief and needs a
    // prompt.
    const watched = source === 'video' ? requireClip(context, requireString(args, 'clip_id')) : null
    if (watched && !isWorkspaceFile(watched.orgFileId)) {
      refuseTool('That clip has no workspace file behind it, so there is nothing to watch.')
    }
    if (!watched && !prompt) refuseTool('`prompt` is required when writing from a brief.')
    // Without `target_ms` the script is written to the length of the project, rounded to whole
    // milliseconds.
    const { data, error } = await VideoEditorApi.voiceoverScript(orgId, {
      source,
      prompt,
      instruction: optionalString(args, 'instruction') ?? '',
      ...(watched && { orgFileId: watched.orgFileId }),
      cast: [{ ...NARRATOR, voiceId: '', mode: 'natural' }],
      targetMs: optionalNumber(args, 'target_ms') ?? Math.round(comp.durationMs),
    })
    const lines = data?.lines ?? []
    if (lines.length === 0) refuseTool(reasonOr(error, 'The writer returned no lines.'))
    // The lines come back twice: one by one with their mode, and as a single text with a line
    // break between them.
    return toolOk(
      `Drafted ${lines.length} line(s). Read them, adjust the words if needed, then call \`add_voiceover\` with the text.`,
      {
        lines: lines.map(line => ({ text: line.text, mode: line.mode ?? null })),
        script: lines.map(line => line.text).join('\n'),
      },
    )
  },
}

/**
 * Used both for the published schema and for reading the argument, so the two cannot drift apart.
 */
const STRENGTHS: readonly VoiceCleanup['strength'][] = ['light', 'standard', 'strong']

export const cleanUpVoice: ToolRecord = {
  name: 'clean_up_voice',
  title: 'Take the room noise out of a recording',
  description:
    'Takes hiss, hum and roominess out of a spoken clip on the server and puts the cleaned sound in its place; the words stay. For anything recorded with a laptop. The original is kept, so it can be brought back. Leave the strength at "standard" unless the room is bad: "strong" can thin out a voice.',
  inputSchema: record({ clip_id: text(), strength: oneOf(STRENGTHS) }, ['clip_id']),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const clip = requireClip(context, requireString(args, 'clip_id'))
    // Comes before the metered request, so that an unsuitable clip costs nothing.
    checkVoice(comp, clip)
    const strength = STRENGTHS.find(known => known === args.strength) ?? 'standard'
    // A failure is turned into a refusal here, so the code below only deals with a finished
    // cleanup.
    const cleaned = await askForCleanVoice(orgId, clip, strength).catch(refusedBecause(context))
    revealClip(context, await clipWithResult(context, { clipId: clip.id, kind: 'cleanup' }))
    const { noiseFloorBeforeDb: before, noiseFloorAfterDb: after } = cleaned
    // The sentence on noise appears only when both levels are numbers. From -42 before to -60
    // after, the difference is 18, reported as 18dB.
    const isMeasured = typeof before === 'number' && typeof after === 'number'
    const drop = isMeasured ? ` Noise floor dropped ${Math.round(before - after)}dB.` : ''
    return toolOk(`Cleaned ${quoted(clip.label)} (${strength}).${drop}`, {
      clip: describeClip(comp, clip.id),
      ...projectTotals(context),
    })
  },
}

/** The cleaned file is sound alone: in the place of a film it would take the picture away. */
function checkVoice(comp: CompositionStore, clip: EditorClip): void {
  const { orgFileId, mimeType, trackId } = clip
  if (!orgFileId || !isWorkspaceFile(orgFileId)) {
    refuseTool('That clip has no workspace file behind it, so there is nothing to clean.')
  }
  // Either sign is enough. A clip on an audio track passes whatever its file type, which lets
  // through the audio clip that `detach_audio` makes from a film.
  if (comp.trackKindOf(trackId) !== 'audio' && !isAudioMime(mimeType)) {
    refuseTool(
      `${quoted(clip.label)} is a video, and only sound can be cleaned. Call \`detach_audio\` first, then clean the audio clip.`,
    )
  }
}
