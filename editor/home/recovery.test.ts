/*
 * Checks which projects are reported as left open and what the notice says about them. Each test
 * installs a shell whose vault has only the methods it needs, then goes through the real
 * functions. The tests share the list `left`, whose entries are chosen to meet the filter and the
 * limit of three names.
 */
import { expect, test } from 'vitest'
import { installEditorShell, type ProjectVault } from '../services/editorShell'
import { useProjectLibrary } from '../services/project/library/useProjectLibrary'
import { useEditorSession } from '../services/project/useEditorSession'
import { projectsLeftOpen, recoveryNotice } from './recovery'
import { useProjectOpening } from './useProjectOpening'

const composition = { width: 1080, height: 1920, fps: 30, tracks: [], clips: [] }
/**
 * Two of the six drop out: draft-2 has no time of saving and f3 has no name. Of the four that
 * remain, Teaser is the one beyond the limit.
 */
const left = [
  { projectKey: 'draft-1', projectName: 'Morning run', savedAtMs: 5 },
  { projectKey: 'draft-2', projectName: 'draft-2', savedAtMs: 0 }, // opened, never edited
  { projectKey: 'f3', projectName: '', savedAtMs: 5 },
  { projectKey: 'f4', projectName: 'Interview', savedAtMs: 5 },
  { projectKey: 'f5', projectName: 'Trailer', savedAtMs: 5 },
  { projectKey: 'f6', projectName: 'Teaser', savedAtMs: 5 },
]

function install(vault: Partial<ProjectVault>) {
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase: 'http://localhost:1', orgId: 'w1' },
    projectVault: vault as ProjectVault,
  })
}

test('projects left behind are named, a draft is opened from this device, and then no longer counts', async () => {
  const meta = { projectName: 'Morning run', savedAtMs: 5 }
  install({
    unclean: () => Promise.resolve(left),
    read: key => Promise.resolve(key === 'draft-1' ? { json: JSON.stringify({ composition }), meta } : null),
  })
  const names = async () => (await projectsLeftOpen()).map(project => project.projectName)
  expect(await names()).toEqual(['Morning run', 'Interview', 'Trailer'])

  const library = useProjectLibrary()
  await useProjectOpening(library).openKept('draft-1', 'Morning run')
  const session = useEditorSession()
  expect([library.error.value, session.open.value, session.projectName.value]).toEqual([
    '',
    true,
    'Morning run',
  ])
  // The session now counts draft-1 as its own, so it is filtered out. Teaser moves into the third
  // place, which shows that the filter runs before the list is cut.
  expect(await names()).toEqual(['Interview', 'Trailer', 'Teaser'])
})

// The rejection must end as an empty list, not reach the caller.
test('a vault that fails shows no notice', async () => {
  install({ unclean: () => Promise.reject(new Error('no disk')) })
  expect(await projectsLeftOpen()).toEqual([])
})

test('a damaged copy is not called safe', async () => {
  const meta = { projectName: '', savedAtMs: 5 }
  const json = JSON.stringify({ composition })
  // One copy that reads well, one marked as a revision and one that can't be had; the last two
  // count as damaged.
  const copies = { 'draft-1': { json, meta }, f4: { json, meta, isRevision: true }, f5: null }
  install({
    unclean: () => Promise.resolve(left.filter(({ projectKey }) => projectKey in copies)),
    read: key => Promise.resolve(copies[key as keyof typeof copies]),
  })
  const projects = await projectsLeftOpen()
  const damaged = projects.filter(({ isDamaged }) => isDamaged)
  expect(damaged.map(({ projectName }) => projectName)).toEqual(['Interview', 'Trailer'])
  expect(recoveryNotice(projects)).toContain('copy of “Interview”, “Trailer” is damaged')
  // With Trailer alone in the list, its name already stands in the first sentence, so the second
  // says “it”.
  expect(recoveryNotice(damaged.slice(1))).toContain('copy of it is damaged')
  expect(recoveryNotice([])).toBeNull()
})
