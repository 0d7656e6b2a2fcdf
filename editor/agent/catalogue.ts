/*
 * Gathers the tool records of the agent modules into one ordered list and gives three views of it.
 * A caller that runs a tool looks the full record up by name; a caller that describes the tools
 * gets copies without their functions. The instructions are a separate text that takes the same
 * `animate` option, so both should be asked for with the same value, or the text and the listed
 * tools disagree. The module keeps no state of its own: each answer is worked out from the list
 * when asked.
 */
import type { AgentTool } from '../../bridge/agent'
import { animateChannelPreamble, animateSystemPrompt } from '../render/animate/animatePrompt'
import { describeLook, generateAiClip } from './aiTools'
import { ANIMATE_TOOLS } from './animateTools'
import { addTrack, closeGaps, moveClip, removeClip, setTrack, splitClip, trimClip } from './arrangeTools'
import { analyzeAudio, cutToBeat } from './beatTools'
import {
  exportCaptions,
  findDeadAir,
  generateCaptions,
  getTranscript,
  setCaptionLanguage,
  setCaptionStyle,
  translateCaptions,
} from './captionTools'
import { addEffect, listEffects, removeEffect, searchEffects, setClipFx, updateEffect } from './effectTools'
import { exportVideo } from './exportTool'
import { captureFilmstrip } from './filmstrip'
import { captureFrame } from './frameTool'
import { AGENT_INSTRUCTIONS } from './instructions'
import { clearMotion, listKeyframes, moveKeyframe, removeKeyframe } from './keyframeTools'
import { setClipColor, setClipEffects, setTransition } from './lookTools'
import { addDeviceMedia, addMediaToTimeline, listMedia } from './mediaTools'
import { addMusic, listMusic } from './musicTools'
import { applyMotionPreset, setAnimatedProperty, setClipFrame, setClipTransform } from './placementTools'
import { reverseClip, setClipEq, setClipFade, setClipProperties, setClipSpeedCurve } from './playbackTools'
import {
  createProject,
  describeClipTool,
  describeProject,
  duplicateProject,
  getEditorState,
  listProjects,
  openProjectTool,
  renameProject,
  saveProject,
  setCanvas,
} from './projectTools'
import { listCaptureSources, startRecording, stopRecording } from './recordingTools'
import { addShape, updateShape } from './shapeTools'
import { deleteProject, listPublishDestinations, publishVideo, setProjectVisibility } from './sharingTools'
import { applyTemplate, fillSlot, inspectMedia, listTemplates, replaceClipSource } from './templateTools'
import { addText, updateText } from './textTools'
import {
  detachAudio,
  duplicateClips,
  duplicateTrack,
  moveClipToLayer,
  redo,
  removeRanges,
  removeTrack,
  reorderTrack,
  seek,
  selectClips,
  undo,
} from './timelineTools'
import type { ToolRecord } from './toolRecord'
import { addVoiceover, cleanUpVoice, listVoices, writeVoiceoverScript } from './voiceTools'

/** The order in which assistants see them. */
export const AGENT_TOOLS: readonly ToolRecord[] = [
  getEditorState,
  describeProject,
  describeClipTool,
  captureFrame,
  listProjects,
  createProject,
  openProjectTool,
  saveProject,
  renameProject,
  setCanvas,
  listMedia,
  addDeviceMedia,
  addMediaToTimeline,
  addText,
  updateText,
  addShape,
  updateShape,
  moveClip,
  trimClip,
  splitClip,
  removeClip,
  closeGaps,
  setClipProperties,
  setClipFade,
  setTransition,
  setClipTransform,
  applyMotionPreset,
  setClipEffects,
  addTrack,
  setTrack,
  listCaptureSources,
  startRecording,
  stopRecording,
  reverseClip,
  setClipSpeedCurve,
  setClipColor,
  setClipEq,
  setClipFx,
  listEffects,
  searchEffects,
  addEffect,
  updateEffect,
  removeEffect,
  setClipFrame,
  setAnimatedProperty,
  clearMotion,
  duplicateClips,
  detachAudio,
  removeRanges,
  reorderTrack,
  setCaptionStyle,
  generateAiClip,
  generateCaptions,
  listVoices,
  addVoiceover,
  selectClips,
  seek,
  undo,
  redo,
  exportVideo,
  listKeyframes,
  removeKeyframe,
  moveKeyframe,
  getTranscript,
  findDeadAir,
  translateCaptions,
  setCaptionLanguage,
  exportCaptions,
  writeVoiceoverScript,
  cleanUpVoice,
  describeLook,
  listTemplates,
  applyTemplate,
  fillSlot,
  replaceClipSource,
  moveClipToLayer,
  duplicateTrack,
  setProjectVisibility,
  deleteProject,
  listPublishDestinations,
  publishVideo,
  inspectMedia,
  listMusic,
  addMusic,
  removeTrack,
  captureFilmstrip,
  analyzeAudio,
  cutToBeat,
  duplicateProject,
  ...ANIMATE_TOOLS,
]

/**
 * The listing tells animate tools by this prefix and not by their place in `ANIMATE_TOOLS`. A tool
 * there whose name lacked it would be listed even with `animate: false`.
 */
export const ANIMATE_TOOL_PREFIX = 'animate_'

/**
 * Gives the whole record, with `run` and `prepare`, or undefined for an unknown name. The search
 * covers animate tools too, whichever option the listing was made with. Were two records to share
 * a name, the earlier one in the list would win.
 */
export const findAgentTool = (name: string) => AGENT_TOOLS.find(tool => tool.name === name)

export function listAgentTools(options: { animate: boolean }): AgentTool[] {
  // `run` and `prepare` are taken out by name and the rest is passed on, so a field newly added to
  // a record shows up here unless it is taken out as well. `readOnly` and `billed` may be absent
  // from a record; here they become false, so that a reader finds a value in both.
  return AGENT_TOOLS.filter(({ name }) => options.animate || !name.startsWith(ANIMATE_TOOL_PREFIX)).map(
    ({ run: _, prepare: _prepare, readOnly = false, billed = false, ...tool }) => ({
      ...tool,
      readOnly,
      billed,
    }),
  )
}

export function agentInstructionsFor(options: { animate: boolean }): string {
  // Without animate the general text goes out unchanged, and the two animate prompts are not even
  // built.
  if (!options.animate) return AGENT_INSTRUCTIONS
  return [AGENT_INSTRUCTIONS, animateSystemPrompt(), animateChannelPreamble()].join('\n\n')
}
