/*
 * Gives an agent the tools to build and render AI Animate blocks on the timeline. Each tool first
 * passes `requireAnimate`, which yields the composition store, and the tools that work on an
 * existing block then find it with `requireAnimateClip`. The block in the store is the state they
 * share: assets are attached to it, its html is checked against those assets, and preview and
 * render are given its clip id. A block therefore has to be created before it is filled, and its
 * assets attached before html that names them. Refusals go through `refuseTool`, which does not
 * return, so the code after one can rely on the value it guarded.
 */
import { countText } from '../model/countText'
import { DEFAULT_ANIMATE_MS, MAX_ANIMATE_ASSETS, MAX_ANIMATE_MS, MIN_ANIMATE_MS } from '../model/limits'
import { trackForBlock } from '../model/blockTrack'
import { isAnimateClip } from '../model/clipKinds'
import { NO_LENGTH_LIMIT } from '../model/media'
import type { CompositionStore } from '../model/store'
import { timecode } from '../model/time'
import type { AnimateBlock, EditorClip } from '../model/types'
import { animateBrain } from '../render/animate/animateBrain'
import { ASSET_TOKENS } from '../render/animate/animateDocument'
import { addAnimateEvent, deliverAnimateReply } from '../render/animate/animateTurns'
import { checkAnimateHtml } from '../render/animate/checkAnimateHtml'
import { previewAnimateFrame, renderAnimateBlock } from '../render/animate/renderBlock'
import { currentEditorShell } from '../services/editorShell'
import { optionalNumber, optionalString, requireString } from './arguments'
import { describeAnimateBlock } from './describe'
import { quoted, requireClip, requireProject, revealClip } from './openProject'
import { number, record, text } from './schema'
import { refuseTool, toolOk, type ToolContext, type ToolRecord } from './toolRecord'

/**
 * A reply longer than this is refused, whereas a label over the limit below is cut. Both count
 * UTF-16 units, so an emoji takes at least two.
 */
const LONGEST_REPLY = 4000
const LONGEST_LABEL = 80

const CLIP_ID = text('The block, from `animate_list`.')

/**
 * Looks for the project first and for the ability to animate second, so without an open project
 * the complaint is about that. A missing shell is refused like one that lacks the ability. Listing
 * goes through here too, although it renders nothing.
 */
function requireAnimate(context: ToolContext): CompositionStore {
  const comp = requireProject(context)
  if (!currentEditorShell()?.capabilities.animate)
    refuseTool('AI Animate needs the Tovu-Mallo desktop app: this build cannot render animations.')
  return comp
}

/**
 * Both tests are needed: the clip must carry animate data and count as an animate clip. Testing
 * the property does not narrow the type of the clip as a whole, hence the cast, which lets callers
 * read `animate` without asking again.
 */
function requireAnimateClip(context: ToolContext, clipId: string): EditorClip & { animate: AnimateBlock } {
  const clip = requireClip(context, clipId)
  if (clip.animate && isAnimateClip(clip)) return clip as EditorClip & { animate: AnimateBlock }
  return refuseTool(
    `Clip ${clipId} is not an AI Animate block. Call \`animate_list\` for the blocks in this project, or \`animate_create\` to add one.`,
  )
}

/**
 * One decimal and no unit, so 2500 becomes "2.5" and callers add the "s".
 */
const secondsOf = (ms: number) => (ms / 1000).toFixed(1)
/**
 * Has to give the same text that `ASSET_TOKENS` matches in html, since `animate_set_html` compares
 * the two as whole strings. The token "logo" becomes "asset:logo".
 */
const useOf = ({ token }: { token: string }) => `asset:${token}`

const animateList: ToolRecord = {
  name: 'animate_list',
  title: 'List the AI Animate blocks',
  description:
    'Every AI Animate block of the open project: its size, length and assets with the `asset:<token>` names to use, the conversation, and the html as it stands. Call it first when a chat message names a `clip_id`, and after `animate_set_html` to read a block again.',
  inputSchema: record({ clip_id: text('Only this block.') }),
  readOnly: true,
  run(args, context) {
    const comp = requireAnimate(context)
    // An empty `clip_id` counts as not given and lists all blocks.
    const wanted = optionalString(args, 'clip_id')
    const blocks = comp.composition.clips
      .filter(clip => isAnimateClip(clip) && (!wanted || clip.id === wanted))
      .map(clip => ({
        clipId: clip.id,
        label: clip.label,
        startMs: Math.round(clip.startMs),
        trackId: clip.trackId,
        ...describeAnimateBlock(clip),
      }))
    // An unknown id is a refusal, but a project without blocks is a normal answer with an empty
    // list. This test has to come first, or a wrong id would be answered as if the project had no
    // blocks.
    if (wanted && blocks.length === 0) refuseTool(`No AI Animate block with id ${wanted}.`)
    if (blocks.length === 0)
      return toolOk('No AI Animate blocks yet. `animate_create` adds one at the playhead.', { blocks })
    const count = countText(blocks.length, 'AI Animate block')
    return toolOk(`${count}. Brain: ${animateBrain.value}.`, { blocks })
  },
}

const animateCreate: ToolRecord = {
  name: 'animate_create',
  title: 'Add an AI Animate block',
  description:
    'Puts an empty block on the timeline: a transparent canvas of the size of the project, to be filled with `animate_set_html`. For animated titles, lower thirds, logo stings, charts and other motion graphics where no block exists yet. Answers its clip id.',
  inputSchema: record({
    at_ms: number('Default: the playhead.'),
    duration_ms: number(`Length, ${MIN_ANIMATE_MS}–${MAX_ANIMATE_MS}. Defaults to ${DEFAULT_ANIMATE_MS}.`),
    label: text('Its name on the timeline, such as "Lower third: Noor Vale".'),
  }),
  run(args, context) {
    const comp = requireAnimate(context)
    // The given time wins, then the playhead, then 0 when there is no playback. `??` keeps a given
    // 0 instead of falling through to the playhead, and a negative time such as -500 becomes 0.
    const startMs = Math.max(0, optionalNumber(args, 'at_ms') ?? context.playback?.playheadMs.value ?? 0)
    // The layer is settled before anything is added, so this refusal leaves the timeline as it
    // was.
    const track = trackForBlock(comp) ?? refuseTool('The project has no video layer to put the block on.')
    const clip =
      comp.addAnimateBlock(track.id, startMs, optionalNumber(args, 'duration_ms')) ??
      refuseTool('Could not add the block.')
    const label = optionalString(args, 'label')
    // The name is set in a second step, after the block exists. Without a label the block keeps
    // the one the store gave it.
    if (label) comp.updateClip(clip.id, { label: label.slice(0, LONGEST_LABEL) })
    revealClip(context, clip)
    const { width, height } = comp.composition
    return toolOk(
      `Added an AI Animate block (${clip.id}) at ${timecode(clip.startMs)} for ${secondsOf(clip.durationMs)} s, ${width}×${height}. Write it with \`animate_set_html\`.`,
      { clipId: clip.id, ...describeAnimateBlock(clip) },
    )
  },
}

const animateAttachAsset: ToolRecord = {
  name: 'animate_attach_asset',
  title: 'Give an animation a picture or footage to draw with',
  description:
    'Attaches something that is in the project already (a photo, a screenshot, a clip) to a block, so that its html can draw it as `asset:<token>`. Call it before `animate_set_html`, which refuses html with assets that the block does not have. Answers the token.',
  inputSchema: record(
    {
      clip_id: CLIP_ID,
      media_id: text(
        'From `list_media`, or the `orgFileId` of a clip in `describe_project`. Files of the user’s own disk have ids that begin with "local:".',
      ),
      token: text('Lower-case letters, digits, "-" and "_". Default: made from the name of the file.'),
    },
    ['clip_id', 'media_id'],
  ),
  run(args, context) {
    const comp = requireAnimate(context)
    const clip = requireAnimateClip(context, requireString(args, 'clip_id'))
    const mediaId = requireString(args, 'media_id')
    const { clips, shelf = [] } = comp.composition
    // Looks on the timeline first and on the shelf second. A clip counts here if its source is a
    // file, and when several clips share the id the first one is taken.
    const used = clips.find(({ orgFileId, sourceType }) => orgFileId === mediaId && sourceType === 'file')
    const kept = shelf.find(({ orgFileId }) => orgFileId === mediaId)
    const source =
      used ??
      kept ??
      refuseTool(
        `Nothing in this project has the id ${mediaId}. Call \`list_media\` for the workspace's files, or \`describe_project\` for what is on the timeline — footage from the user's own disk has an id beginning \`local:\`.`,
      )
    const { mimeType = '', srcUrl = '', label } = source
    // The slash belongs to the test, so that the whole family name has to match: "video/mp4" gives
    // "video", while "audio/mpeg" and a missing type give undefined and are refused below.
    const kind = (['image', 'video'] as const).find(family => mimeType.startsWith(`${family}/`))
    if (!kind) return refuseTool(`${mediaId} is not a picture or footage — an animation can only draw those.`)
    // The two sources keep the length under different names. For a clip it is `srcDurationMs`, not
    // the `durationMs` that the clip has on the timeline.
    const lengthMs = used ? used.srcDurationMs : kept?.durationMs
    // A length of 0, or one at or above `NO_LENGTH_LIMIT`, is passed on as undefined, so a picture
    // without a real length does not get a huge one. A nullish answer from the store is reported
    // as a full block.
    const asset =
      comp.attachAnimateAsset(clip.id, {
        mediaId,
        name: label || 'Asset',
        kind,
        mimeType,
        url: srcUrl,
        durationMs: lengthMs && lengthMs < NO_LENGTH_LIMIT ? lengthMs : undefined,
        token: optionalString(args, 'token'),
      }) ??
      refuseTool(`That block already holds ${MAX_ANIMATE_ASSETS} assets — detach one before adding another.`)
    // Read from the asset that came back, because the `token` argument may have been left out.
    const use = useOf(asset)
    return toolOk(
      `Attached ${quoted(asset.name)} to ${clip.id}. Draw it in the html as \`${use}\` — for a picture that is \`<img src="${use}">\`.`,
      { clipId: clip.id, token: asset.token, use },
    )
  },
}

const animateSetHtml: ToolRecord = {
  name: 'animate_set_html',
  title: 'Write (or rewrite) an animation',
  description:
    'Sets the html of a block: what goes inside the body, with its own <style> and <script> elements. It replaces what was there, so send the whole text each time. The stage shows it at once; then look at it with `animate_preview` and make footage of it with `animate_render`. No external scripts or stylesheets; assets are named `asset:<token>`.',
  inputSchema: record(
    { clip_id: CLIP_ID, html: text(), duration_ms: number('Also changes the length of the block.') },
    ['clip_id', 'html'],
  ),
  // All checks come before the first write, so refused html leaves the block's html, length and
  // status untouched.
  run(args, context) {
    const comp = requireAnimate(context)
    const { id, animate } = requireAnimateClip(context, requireString(args, 'clip_id'))
    const html = requireString(args, 'html')
    const problem = checkAnimateHtml(html)
    if (problem) refuseTool(problem)
    const attached = animate.assets.map(useOf)
    // Collects whole matches, once each however often they occur. `matchAll` throws unless the
    // pattern has the global flag, and it works on a copy, so the shared `ASSET_TOKENS` keeps its
    // own position. With "logo" attached and html that names asset:logo twice and asset:photo
    // once, `missing` is just asset:photo.
    const named = new Set([...html.matchAll(ASSET_TOKENS)].map(([use]) => use))
    const missing = [...named].filter(use => !attached.includes(use))
    if (missing.length > 0) {
      refuseTool(
        `The html uses ${missing.join(', ')} but the block has no such asset. Attached: ${attached.join(', ') || 'none'}.`,
      )
    }
    // Still before the first write, since a number out of range is refused here.
    const durationMs = optionalNumber(args, 'duration_ms')
    if (durationMs !== undefined) comp.setAnimateDuration(id, durationMs)
    // A block in the middle of a turn stays "thinking", because new html does not end the turn.
    // From any other status it becomes "ready", and an earlier error is cleared along with it.
    const status = animate.status === 'thinking' ? 'thinking' : 'ready'
    comp.updateAnimate(id, { html, error: null, status })
    // Counts UTF-8 bytes, not characters: an "é" counts as two. 1536 bytes are shown as 1.5 KB.
    const { length } = new TextEncoder().encode(html)
    addAnimateEvent(comp, id, `Animation updated (${(length / 1024).toFixed(1)} KB).`)
    // Fetched again so that the answer gives the length after `setAnimateDuration`, not the one
    // from before.
    const clip = requireClip(context, id)
    revealClip(context, clip, { seek: false })
    return toolOk(
      `Set the animation on ${id} (${secondsOf(clip.durationMs)} s). Look at it with \`animate_preview\` before rendering.`,
      { clipId: id, durationMs: Math.round(clip.durationMs), assets: attached },
    )
  },
}

const animatePreview: ToolRecord = {
  name: 'animate_preview',
  title: 'Look at one frame of an animation',
  description:
    'Draws one moment of a block exactly as the footage will show it, and answers the picture. Look at the start, the middle and the end before you render.',
  inputSchema: record(
    { clip_id: CLIP_ID, at_ms: number('From the start of the block. Default: its middle.') },
    ['clip_id'],
  ),
  readOnly: true,
  async run(args, context) {
    const comp = requireAnimate(context)
    const { id, durationMs } = requireAnimateClip(context, requireString(args, 'clip_id'))
    // Counted from the start of the block, not of the timeline: a block of 5000 ms is shown at
    // 2500 by default, wherever it stands. A given 0 is kept and means the first frame.
    const atMs = optionalNumber(args, 'at_ms') ?? durationMs / 2
    const frame = await previewAnimateFrame(comp, id, atMs)
    // A failed drawing comes back as a result with `ok` false, and its error text becomes the
    // refusal.
    if (!frame.ok) return refuseTool(frame.error)
    return toolOk(
      `Frame of ${id} at ${timecode(atMs)} (clip-local), over a checkerboard where it is transparent.`,
      { mimeType: 'image/png', dataUrl: frame.dataUrl, atMs: Math.round(atMs) },
    )
  },
}

const animateRender: ToolRecord = {
  name: 'animate_render',
  title: 'Render an animation to footage',
  description:
    'Makes a video file with transparency of a block and puts it in its place on the timeline: same position, length and clip id. It takes about a second for each second of animation. Call it again after every change, and render only what you have looked at.',
  inputSchema: record({ clip_id: CLIP_ID }, ['clip_id']),
  async run(args, context) {
    const comp = requireAnimate(context)
    const { id } = requireAnimateClip(context, requireString(args, 'clip_id'))
    const rendered = await renderAnimateBlock(comp, id)
    if (!rendered.ok) return refuseTool(rendered.error)
    // The clip is looked up by id after the wait, since the timeline may have changed while the
    // render ran.
    revealClip(context, comp.clipById(id))
    const { durationMs, frames, alpha } = rendered
    // `alpha` tells whether this render kept its transparency. The agent has to learn of an opaque
    // result, as the block then covers what lies beneath it.
    const opacity = alpha ? ', with transparency' : ' (opaque — this build cannot encode alpha)'
    return toolOk(
      `Rendered ${id}: ${secondsOf(durationMs)} s, ${frames} frames${opacity}. It is footage on the timeline now; check it with \`capture_frame\`.`,
      { clipId: id, durationMs: Math.round(durationMs), frames, alpha },
    )
  },
}

const animateReply: ToolRecord = {
  name: 'animate_reply',
  title: 'Answer the user in the AI Animate chat',
  description:
    'Sends your answer to the person in the AI Animate panel, who sees nothing else of what you say. End every turn with it, also when all you have is a question. Two or three sentences: what you made, and what they could ask you to change.',
  inputSchema: record({ clip_id: CLIP_ID, text: text() }, ['clip_id', 'text']),
  run(args, context) {
    const comp = requireAnimate(context)
    const { id } = requireAnimateClip(context, requireString(args, 'clip_id'))
    // `requireString` turns away a missing or empty text, but one of blanks alone passes it and is
    // caught after trimming. The length is measured on the trimmed text too, and exactly
    // `LONGEST_REPLY` characters are still accepted.
    const reply = requireString(args, 'text').trim()
    if (!reply) refuseTool('Say something.')
    if (reply.length > LONGEST_REPLY) refuseTool(`Keep the reply under ${LONGEST_REPLY} characters.`)
    deliverAnimateReply(comp, id, reply)
    return toolOk('Delivered.', { clipId: id })
  },
}

/**
 * The records above are not exported one by one, so a new tool has to be added here to be
 * reachable from other modules.
 */
export const ANIMATE_TOOLS: readonly ToolRecord[] = [
  animateList,
  animateCreate,
  animateAttachAsset,
  animateSetHtml,
  animatePreview,
  animateRender,
  animateReply,
]
