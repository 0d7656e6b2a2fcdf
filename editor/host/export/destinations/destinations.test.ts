/*
 * Checks the choices made before an export: which folders are offered, what is selected at first
 * and how the summary words it, and how ticking accounts changes the list. The functions are
 * called directly on plain objects, with no server or editor shell.
 */
import { expect, test } from 'vitest'
import type { OrgFolder } from '../../../services/filesApi'
import {
  destinationsFor,
  initialDestinations,
  isAnythingChosen,
  sendSummary,
  toggleSocial,
} from '../exportDestinations'
import { locationRows } from './locationRows'
import { destinationPlatform } from './publishPlatforms'

const folder = (id: string, parentFolderId?: string, kind?: string): OrgFolder => ({
  id,
  name: id,
  parentFolderId,
  kind,
})

test('a video can go into any folder but those of projects, which are deleted with them', () => {
  const folders = [
    folder('Video Projects'),
    folder('Trip', 'Video Projects', 'video_project'),
    folder('media', 'Trip'),
    folder('Cuts', 'Video Projects'),
    folder('Beta'),
    folder('Alpha', 'Beta'),
  ]
  // "media" is left out because a project lies above it. The hidden "Video Projects" still counts
  // towards the depth of "Cuts", and the order is by name, so "Alpha" precedes its parent.
  expect(locationRows(folders)).toEqual([
    { id: 'Alpha', name: 'Alpha', depth: 1 },
    { id: 'Beta', name: 'Beta', depth: 0 },
    { id: 'Cuts', name: 'Cuts', depth: 1 },
  ])
  // Two folders that contain each other would be climbed for ever; the limit of 12 ends the walk.
  const circle = [folder('A', 'B'), folder('B', 'A')]
  expect(locationRows(circle).map(({ depth }) => depth)).toEqual([12, 12])
})

const sourceFile = { fileName: 'Source.mp4' }

test.each([
  { target: 'local', source: null, says: 'Export will save it to this computer.' },
  { target: 'cloud', source: null, says: 'Export will save a new file.' },
  { target: 'cloud', source: sourceFile, says: 'Export will replace “Source.mp4”.' },
  { target: 'cloud', source: { ...sourceFile, readonly: true }, says: 'Export will save a new file.' },
] as const)('at first, from $target with $source: $says', ({ target, source, says }) => {
  expect(sendSummary(initialDestinations({ target, sourceFile: source }), target, source)).toBe(says)
})

test('an account that is ticked again has its texts back, wherever the video is made', () => {
  const start = initialDestinations({ target: 'cloud', defaultFileName: 'Trip' })
  const ticked = toggleSocial(start.socials, 'a', 'Trip')
  const written = ticked.map(choice => ({ ...choice, description: 'Three days' }))
  const unticked = toggleSocial(written, 'a', 'Trip')
  // Unticking keeps the entry with its texts, so the title "Other" is not used when the account
  // returns.
  const chosen = { ...start, socials: toggleSocial(unticked, 'a', 'Other') }
  const here = destinationsFor('local', chosen)
  expect(here.socials).toEqual([{ accountId: 'a', selected: true, title: 'Trip', description: 'Three days' }])
  expect(sendSummary(here, 'local')).toBe('Export will save it to this computer and post to 1 destination.')
  expect(isAnythingChosen({ ...here, device: { enabled: false }, socials: unticked })).toBe(false)
})

test('a platform that nobody knows goes by its own name', () => {
  // Every plain object inherits "constructor", so a lookup without the own-key check would find a
  // function.
  expect(destinationPlatform('constructor')).toMatchObject({ label: 'constructor', icon: 'mdi-web' })
})
