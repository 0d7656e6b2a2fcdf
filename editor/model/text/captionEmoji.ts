/**
 * Finds an emoji to go with a caption by looking up its words in a keyword table. The table is
 * written emoji first, for easy editing, and turned round once into a map from keyword to emoji; a
 * keyword listed twice would keep the later emoji. The index that comes out is meant for
 * triggerIndex in layoutCaptionWords, which leaves out blank words in the same way.
 */
const wordsOf: Record<string, string> = {
  '💰': 'money cash price paid pay dollars',
  '🔥': 'fire hot burn',
  '❤️': 'love heart',
  '🤯': 'wow amazing insane crazy unbelievable',
  '🚀': 'launch rocket blast ship',
  '⏰': 'time clock deadline hurry',
  '⚡': 'fast quick instant',
  '⚠️': 'warning careful danger',
  '✅': 'done check ready complete yes',
  '🚫': 'stop never no',
  '💡': 'idea tip trick',
  '🤫': 'secret',
  '📈': 'grow growth profit sales up',
  '📉': 'down',
  '⭐': 'star best top',
  '🎉': 'party celebrate',
  '🏆': 'win winner won',
  '💼': 'work business',
  '📞': 'call phone',
  '📧': 'email',
  '🎬': 'video camera',
  '🎵': 'music',
  '🍕': 'food',
  '☕': 'coffee',
  '🌍': 'world global',
  '👀': 'look watch see eyes',
  '💪': 'strong power',
  '✨': 'magic new shine',
  '🧠': 'brain think smart',
  '🎁': 'free gift bonus',
  '❓': 'question why',
  '💯': 'hundred perfect',
}

/** Keyword to emoji. */
export const CAPTION_EMOJI: ReadonlyMap<string, string> = new Map(
  Object.entries(wordsOf).flatMap(([emoji, words]) => words.split(' ').map(word => [word, emoji] as const)),
)

/** The emoji for the first keyword of a caption, with the word's place among those that are not blank. */
export function pickCaptionEmoji(
  words: readonly { text: string }[],
): { index: number; emoji: string } | null {
  const spoken = words.filter(word => word.text.trim())
  for (const [index, { text }] of spoken.entries()) {
    // Case and punctuation are dropped and the whole rest must match: "FIRE!!" finds "fire", but
    // "Day-one" becomes "dayone" and finds nothing.
    const emoji = CAPTION_EMOJI.get(text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, ''))
    if (emoji) return { index, emoji }
  }
  return null
}
