/*
 * Lets an assistant create, restyle, translate, read and export captions, and cut pauses with the
 * same speech service. The tools that use the cloud share one pattern: refuse early what cannot
 * work, remember the state of the timeline, wait for the service, then check that the timeline
 * still fits the answer before changing it. Captions are kept as one list of segments per
 * language, one of them active, and the tools read or replace these lists. Changes follow the last
 * wait, so nothing can move between the check and the change.
 */
import { CAPTION_FORMATS, writeCaptions } from '../media-tools/captions/captionFiles'
import { captionFontReady } from '../media-tools/captions/captionFont'
import { captionLanguageLabel, TRANSLATION_LANGUAGES } from '../media-tools/captions/captionLanguages'
import { shortfallOf, translated } from '../media-tools/captions/exportedCaptions'
import { planTidyCuts, TIDY_DEFAULTS } from '../media-tools/tidy/tidyCuts'
import { lengthOf } from '../media-tools/tidy/useTidyReview'
import { rememberSound } from '../model/sound/heardSound'
import { ORIGINAL, type CaptionSegment } from '../model/store/captionSegments'
import { CAPTION_LOOKS, captionLookByKey } from '../model/text/captionLooks'
import { lengthLabel, timecode } from '../model/time'
import { useEditorSession } from '../services/project/useEditorSession'
import { VideoEditorApi } from '../services/videoEditorApi'
import { optionalBoolean, optionalNumber, optionalString, requireString } from './arguments'
import { reasonOr } from './cloudReasons'
import { fileNameOf } from './fileName'
import { projectTotals, quoted, requireProject, requireWorkspace } from './openProject'
import { flag, keysOf, listOf, number, oneOf, record, text } from './schema'
import { showMoment } from './stageTurns'
import { refuseTool, toolOk, type ToolRecord } from './toolRecord'

/**
 * Each of these lists serves twice, as the choices in a schema and for a check or message at run
 * time, so the two cannot drift apart.
 */
const LOOK_KEYS = keysOf(CAPTION_LOOKS)
const FORMAT_KEYS = keysOf(CAPTION_FORMATS)
const LANGUAGE_CODES = TRANSLATION_LANGUAGES.map(({ code }) => code)

/**
 * Shared by the two tools that rely on times heard in the sound. `refuseTool` ends the call, so
 * nothing after it runs.
 */
const refuseMoved = (tool: string) =>
  refuseTool(
    `The timeline changed while its sound was listened to, so the times that were found are wrong by now. Nothing was done. Call \`${tool}\` again, and leave the clips where they are until it answers.`,
  )

export const setCaptionStyle: ToolRecord = {
  name: 'set_caption_style',
  title: 'Restyle the captions',
  description: `Gives the captions on the timeline another look without listening to the sound again, for when the words are right and the styling is not. Looks: ${CAPTION_LOOKS.map(({ key, label }) => `${key} (${label})`).join(', ')}.`,
  inputSchema: record({ look: oneOf(LOOK_KEYS) }, ['look']),
  async run(args, context) {
    const comp = requireProject(context)
    const key = requireString(args, 'look')
    // Checked here as well as in the schema, so that a wrong key is answered with the list of
    // looks.
    if (!LOOK_KEYS.includes(key)) refuseTool(`Unknown look. Use one of: ${LOOK_KEYS.join(', ')}.`)
    const look = captionLookByKey(key)
    await captionFontReady(look)
    const lines = comp.setCaptionStyle(look)
    if (lines === 0) {
      refuseTool('There are no captions on this timeline yet — run `generate_captions` first.')
    }
    return toolOk(`Restyled ${lines} caption line(s) as ${quoted(look.label)}.`, { lines })
  },
}

export const generateCaptions: ToolRecord = {
  name: 'generate_captions',
  title: 'Transcribe the audio into subtitles',
  description:
    'Listens to the timeline and lays timed captions over it in the look you choose. They take the place of the captions that are there. A long film takes minutes; when clips are moved or cut meanwhile, nothing is added and the answer says so.',
  inputSchema: record({ look: oneOf(LOOK_KEYS, '"classic" is the safe subtitle look.') }),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    // Asked before the service is called, as that call is billed and an empty timeline has nothing
    // to hear.
    if (comp.composition.clips.length === 0) {
      refuseTool('The timeline is empty — there is nothing to listen to.')
    }
    const look = captionLookByKey(optionalString(args, 'look'))
    // Taken before the wait; afterwards `isKept` holds it against the timeline and the lines that
    // were found.
    const sound = rememberSound(comp)
    const { data, error } = await VideoEditorApi.generateCaptions(orgId, comp.exportPayload())
    const segments = data?.segments ?? []
    // No lines counts as a failure. The reason given by the service comes first, and the error of
    // the request or the general sentence stands in when there is none.
    if (segments.length === 0)
      refuseTool(data?.reason || reasonOr(error, 'No speech was found in this project.'))
    await captionFontReady(look)
    // Checked after the font has loaded, since clips can move during either wait. From here to the
    // end there is no further one.
    if (!sound.isKept(segments)) refuseMoved('generate_captions')
    const { active, languages } = comp.captionState
    // Names the list that the new lines replace: the original one if the project has it, otherwise
    // that of the language the service heard, and `en` when it names none.
    const spoken = languages.includes(ORIGINAL) ? ORIGINAL : data?.language || 'en'
    const lines = comp.asOneStep(() => {
      // With an active language the other lists are kept, and the spoken one is replaced and
      // shown. Without one the lines are added as clips; the look is set first because
      // `addCaptionClips` is not given it.
      if (active) {
        const translations = comp.captionSegmentsByLang()
        return comp.setCaptionLanguages({ ...translations, [spoken]: segments }, spoken, look)
      }
      comp.setCaptionStyle(look)
      return comp.addCaptionClips(segments)
    })
    const note = data?.unheard ? ` ${data.unheard}` : ''
    return toolOk(`Added ${lines} caption line(s) in the ${quoted(look.label)} look.${note}`, {
      lines,
      language: data?.language ?? null,
      ...projectTotals(context),
    })
  },
}

export const getTranscript: ToolRecord = {
  name: 'get_transcript',
  title: 'Read the words in this video',
  description:
    'The spoken words with their times, from the captions on the timeline: find a moment by what is said, then trim or split there. Without captions, `generate_captions` comes first.',
  inputSchema: record({}),
  readOnly: true,
  run(_args, context) {
    const comp = requireProject(context)
    const segments = comp.getCaptionSegments()
    if (segments.length === 0) {
      refuseTool(
        'This project has no captions, so there is no transcript to read. Call `generate_captions` to transcribe the audio first.',
      )
    }
    // Joined into one text so that a phrase running over two lines can be found; the segments
    // below carry the times.
    const words = segments.map(segment => segment.text).join(' ')
    // Splitting an empty text yields one empty string, which the filter drops, so captions without
    // words count as 0.
    const count = words.split(/\s+/).filter(Boolean).length
    const { active, languages } = comp.captionState
    return toolOk(`${segments.length} line(s), ${count} words.`, {
      language: active || null,
      languages,
      text: words,
      segments: segments.map(segment => ({
        startMs: Math.round(segment.startMs),
        endMs: Math.round(segment.endMs),
        start: timecode(segment.startMs),
        text: segment.text,
      })),
    })
  },
}

export const findDeadAir: ToolRecord = {
  name: 'find_dead_air',
  title: 'Find the pauses and the ums',
  description:
    'Listens to the timeline and lists every silence and filler word worth cutting. With `apply` true it removes them in one step: the video gets shorter, and titles, music and voice stay in sync with what comes after each cut. The fastest way to tighten a talking head.',
  inputSchema: record({
    min_silence_ms: number(`Shorter silences stay. Default ${TIDY_DEFAULTS.minSilenceMs}.`),
    pad_ms: number(
      `What stays of a pause beside speech; cutting hard against a word sounds clipped. Default ${TIDY_DEFAULTS.padMs}.`,
    ),
    remove_fillers: flag('Also words such as "um" and "uh". Default true.'),
    apply: flag('Really remove them. Default false: report only.'),
  }),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    // No payload means no audible sound, which is refused before the billed call.
    const payload =
      comp.tidyAnalysisPayload() ??
      refuseTool('Nothing on this timeline has audible sound, so there is no dead air to find.')
    // Read before the wait, so that the default end belongs to the timeline that was analysed.
    const { durationMs } = comp
    const sound = rememberSound(comp)
    const { data, error } = await VideoEditorApi.generateCaptions(orgId, { ...payload, purpose: 'tidy' })
    // The cuts are planned from single words and their times, so an answer without words is
    // refused whatever else it holds.
    if (!data?.words?.length) {
      return refuseTool(data?.reason || reasonOr(error, 'No speech was found, so nothing was analysed.'))
    }
    const { words, analyzedStartMs = 0, analyzedEndMs = durationMs } = data
    // `??` keeps the values that were really given: 0 ms and `false` count, and a missing argument
    // takes the default.
    const cuts = planTidyCuts(words, analyzedStartMs, analyzedEndMs, {
      minSilenceMs: optionalNumber(args, 'min_silence_ms') ?? TIDY_DEFAULTS.minSilenceMs,
      padMs: optionalNumber(args, 'pad_ms') ?? TIDY_DEFAULTS.padMs,
      removeFillers: optionalBoolean(args, 'remove_fillers') ?? TIDY_DEFAULTS.removeFillers,
    })
    // Needed for a mere report too, as its times would lead to wrong cuts later. There is no wait
    // after this line, so with `apply` the cuts meet the timeline that was checked.
    if (!sound.isUnchanged(cuts)) refuseMoved('find_dead_air')
    const removableMs = lengthOf(cuts)
    const report = {
      cuts: cuts.map(({ kind, startMs, endMs, label }) => ({
        kind,
        startMs,
        endMs,
        start: timecode(startMs),
        label,
      })),
      totalRemovableMs: Math.round(removableMs),
      silences: cuts.filter(({ kind }) => kind === 'silence').length,
      fillers: cuts.filter(({ kind }) => kind === 'filler').length,
    }
    const note = [data.unheard, data.reason].map(text => (text ? ` ${text}` : '')).join('')
    if (cuts.length === 0) {
      // When the service gives a reason, that goes into the note and nothing is claimed about
      // filler words.
      const fillers = data.reason ? '.' : ' and no filler words.'
      return toolOk(`Nothing worth cutting — no long pauses${fillers}${note}`, report)
    }
    if (optionalBoolean(args, 'apply') !== true) {
      const found = `Found ${cuts.length} cut(s) worth ${lengthLabel(removableMs)}`
      return toolOk(`${found}. Call again with \`apply: true\` to remove them.${note}`, report)
    }
    const removed =
      comp.removeRanges(cuts) ??
      refuseTool('Nothing on this timeline has audible sound, so there was nothing to cut from.')
    showMoment(context, 0)
    return toolOk(
      `Removed ${removed.cuts} cut(s) — the video is ${lengthLabel(removed.removedMs)} shorter and everything after each cut moved earlier to close the hole.${note}`,
      { ...report, removedMs: Math.round(removed.removedMs), ...projectTotals(context) },
    )
  },
}

/** Whether captions are the ones from before, though some were moved and others reworded. */
const areSameLines = (before: readonly CaptionSegment[], now: readonly CaptionSegment[]) =>
  before.length === now.length &&
  now.every(({ text, startMs }, i) => text === before[i]?.text || startMs === before[i]?.startMs)

export const translateCaptions: ToolRecord = {
  name: 'translate_captions',
  title: 'Caption this video in other languages',
  description:
    'Adds translations of the captions on the timeline. All languages stay in the project, the original too; `set_caption_language` switches between them.',
  inputSchema: record({ languages: { ...listOf(oneOf(LANGUAGE_CODES)), minItems: 1 } }, ['languages']),
  billed: true,
  async run(args, context) {
    const comp = requireProject(context)
    const orgId = requireWorkspace(context)
    const segments = comp.getCaptionSegments()
    if (segments.length === 0) {
      refuseTool('There are no captions to translate — run `generate_captions` first.')
    }
    // The schema asks for at least one language; this holds for callers that do not keep to it,
    // and names the codes.
    if (!Array.isArray(args.languages) || args.languages.length === 0) {
      return refuseTool(`\`languages\` must be a list of codes: ${LANGUAGE_CODES.join(', ')}.`)
    }
    // One unknown code refuses the whole call before anything is sent.
    const targetLanguages = args.languages.map(
      code =>
        TRANSLATION_LANGUAGES.find(language => language.code === code) ??
        refuseTool(`"${String(code)}" is not a language this build can caption in.`),
    )
    const { data, error } = await VideoEditorApi.translateCaptions(orgId, { segments, targetLanguages })
    const translations = Object.entries(data?.translations ?? {})
    if (translations.length === 0) refuseTool(reasonOr(error, 'The translator returned nothing.'))

    await captionFontReady(comp.captionState.look)
    // Read again after the last wait, because the lines may have been moved or corrected since
    // `segments` was taken.
    const lines = comp.getCaptionSegments()
    // The number of lines must be the same, and each line must have kept its text or its start. A
    // line moved from 1000 to 1400 ms passes, and so does one reworded in place; a line both moved
    // and reworded does not.
    if (!areSameLines(segments, lines)) {
      refuseTool(
        'The captions changed while they were translated, so the translations no longer belong to their lines. Nothing was added. Call `translate_captions` again.',
      )
    }
    const active = comp.captionState.active || 'en'
    // The texts are laid on the current lines rather than on those that were sent, so a line moved
    // meanwhile is translated where it stands now.
    const added = Object.fromEntries(translations.map(([code, texts]) => [code, translated(lines, texts)]))
    const lists = comp.asOneStep(() => {
      // The lists are taken before the restyle, and the shown one once more after it. In the merge
      // later entries win: the refreshed list over the known one, and a new translation over an
      // older one of the same language.
      const known = comp.captionSegmentsByLang()
      comp.setCaptionStyle(comp.captionState.look) // takes up what was corrected meanwhile, with the times of its words
      const shown = comp.captionSegmentsByLang()[comp.captionState.active] ?? lines
      const all = { ...known, [active]: shown, ...added }
      comp.setCaptionLanguages(all, active)
      return all
    })
    const labels = Object.keys(added).map(captionLanguageLabel).join(', ')
    const shown = quoted(captionLanguageLabel(active))
    const summary = `Added captions in ${labels}. ${shown} is still the one showing.`
    return toolOk(
      [summary, shortfallOf(Object.fromEntries(translations), segments.length)].join(' ').trim(),
      {
        languages: Object.keys(lists),
        active,
        ...projectTotals(context),
      },
    )
  },
}

export const setCaptionLanguage: ToolRecord = {
  name: 'set_caption_language',
  title: 'Show captions in a different language',
  description:
    'Switches the language of the captions on screen and in the export, after `translate_captions`. Only to languages that the project has: see `get_transcript`.',
  inputSchema: record({ language: text('A code that is in the project.') }, ['language']),
  async run(args, context) {
    const comp = requireProject(context)
    const language = requireString(args, 'language')
    await captionFontReady(comp.captionState.look)
    // The switch itself tells whether the language exists; the refusal then lists those that do.
    if (!comp.switchCaptionLang(language)) {
      const { languages } = comp.captionState
      refuseTool(
        languages.length > 0
          ? `This project has no "${language}" captions. It has: ${languages.join(', ')}.`
          : 'This project has no captions at all yet.',
      )
    }
    return toolOk(`Captions now show in ${captionLanguageLabel(language)}.`, {
      active: language,
      ...projectTotals(context),
    })
  },
}

export const exportCaptions: ToolRecord = {
  name: 'export_captions',
  title: 'Get the subtitles as a file',
  description:
    'The captions as the text of a subtitle file, for a web page or a platform that wants them apart: SRT or VTT for players, TXT for a transcript. It returns the text itself; write it wherever it is needed.',
  inputSchema: record({
    format: oneOf(FORMAT_KEYS, 'Default srt.'),
    language: text('Default: the one showing.'),
  }),
  readOnly: true,
  run(args, context) {
    const comp = requireProject(context)
    const format = optionalString(args, 'format') ?? 'srt'
    if (!FORMAT_KEYS.includes(format)) {
      refuseTool(`"${format}" is not a subtitle format here. Try: ${FORMAT_KEYS.join(', ')}.`)
    }
    const language = optionalString(args, 'language')
    // A named language is looked up in the lists and need not be the one showing; without a name
    // the shown captions are taken.
    const segments = language ? comp.captionSegmentsByLang()[language] : comp.getCaptionSegments()
    if (!segments?.length) {
      return refuseTool(
        language
          ? `This project has no "${language}" captions.`
          : 'There are no captions to export — run `generate_captions` first.',
      )
    }
    // With `||` an empty project name also gives `captions`.
    const name = useEditorSession().projectName.value || 'captions'
    return toolOk(`${segments.length} line(s) as ${format.toUpperCase()}.`, {
      format,
      language: (language ?? comp.captionState.active) || null,
      filename: `${fileNameOf(name)}.${format}`,
      text: writeCaptions(format, segments),
    })
  },
}
