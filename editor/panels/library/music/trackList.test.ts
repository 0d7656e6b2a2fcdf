/*
 * Checks the mood ranking and the filtering of a plain track list.
 */
import { expect, test } from 'vitest'
import { filterTracks, topMusicMoods } from './trackList'

/**
 * The tag is the same everywhere, to prove that a search ignores tags.
 */
const track = (name: string, moods: string[] = []) => ({ trackId: name, name, moods, tags: ['hidden'] })
const tracks = [
  track('One', ['calm']),
  track('Two', ['calm']),
  track('Three', ['happy']),
  track('Four', ['epic']),
  track('Five', ['calm', 'epic']),
]

test('the moods that most tracks have come first, ten at most', () => {
  // Calm occurs three times, epic twice and happy once.
  expect(topMusicMoods(tracks)).toEqual(['calm', 'epic', 'happy'])
  expect(topMusicMoods([track('All', 'abcdefghijkl'.split(''))])).toHaveLength(10)
})

// Search and mood must both match: "Four" contains an "o" but isn't calm.
test.each([
  { search: ' EPIC', mood: '', found: ['Four', 'Five'] },
  { search: 'o', mood: 'calm', found: ['One', 'Two'] },
  { search: 'hidden', mood: '', found: [] },
])('"$search" with the mood "$mood"', ({ search, mood, found }) => {
  expect(filterTracks(tracks, search, mood).map(({ name }) => name)).toEqual(found)
})
