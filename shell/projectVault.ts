import { copyFile, link, mkdir, open, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises'
import { join, resolve, sep } from 'node:path'
import type {
  DurabilityCalls,
  UncleanProject,
  VaultCopy,
  VaultMeta,
  VaultRevision,
  VaultSyncMark,
  VaultWrite,
} from '../bridge/durability'
import { moveFile } from '../media/moveFile'
import type { AppWindow } from '../platform/types'
import { fieldsOf, isRecord, messageOf, textOr, type Answers } from './calls'
import { isDiskFull } from './dataFolder'
import { writeDurably } from './replaceFile'

const revisionsKept = 20

/**
 * A copy on this device of every project that is edited, written before the cloud is trusted with it. Each
 * project has a folder: `current.json`, `meta.json`, what changed since in `added.jsonl`, earlier copies in
 * `revisions/`, and `open.marker` while a window edits it. No operation throws: a failure is an answer, and
 * `trouble` tells its reason.
 */
export class ProjectVault {
  readonly #folder: string
  /** The last write of each folder; the next one waits for it. */
  readonly #writes = new Map<string, Promise<unknown>>()
  /** Why the last write failed, as the end of a sentence for people; null when it did not. */
  trouble: string | null = null

  constructor(dataDir: string) {
    this.#folder = join(dataDir, 'project-vault')
  }

  async write({ key, json, projectName, sync }: VaultWrite): Promise<boolean> {
    const folder = this.#folderOf(key)
    if (!folder) return false
    return this.#inTurn(folder, () => writeCopy(folder, json, projectName, sync))
  }

  /** Puts a line behind the current copy; the next copy takes the lines away. */
  async add(key: string, line: string): Promise<boolean> {
    const folder = this.#folderOf(key)
    return folder !== null && this.#inTurn(folder, () => addLine(folder, line))
  }

  /** Puts a copy among the earlier ones; the current one stays. */
  async setAside(key: string, json: string): Promise<boolean> {
    const folder = this.#folderOf(key)
    return folder !== null && this.#inTurn(folder, () => addRevision(join(folder, 'revisions'), json))
  }

  async read(key: string): Promise<VaultCopy | null> {
    const folder = this.#folderOf(key)
    if (!folder) return null
    const current = await readDocument(join(folder, 'current.json'))
    if (!current) return newestRevision(folder)
    const added = await readFile(join(folder, 'added.jsonl'), 'utf8').catch(() => '')
    const meta = (await readMeta(folder)) ?? (await metaWithoutMarks(folder, current.savedAtMs))
    return { json: current.json, meta, ...(added && { added }) }
  }

  async revisions(key: string): Promise<VaultRevision[]> {
    const folder = join(this.#folderOf(key) ?? '', 'revisions')
    const found: VaultRevision[] = []
    for (const name of await namesOfRevisions(folder)) {
      const file = await stat(join(folder, name)).catch(() => null)
      if (file) found.push({ savedAtMs: Number(name.slice(0, -5)) || file.mtimeMs, bytes: file.size })
    }
    return found.sort((a, b) => b.savedAtMs - a.savedAtMs)
  }

  async mark(key: string, open: boolean, projectName = ''): Promise<void> {
    const folder = this.#folderOf(key)
    if (!folder) return
    const marker = join(folder, 'open.marker')
    if (!open) return rm(marker, { force: true }).catch(() => {})
    await mkdir(folder, { recursive: true })
      .then(() => writeFile(marker, JSON.stringify({ projectName, at: Date.now() })))
      .catch(() => {})
  }

  /** Projects that still count as open. */
  async unclean(): Promise<UncleanProject[]> {
    return this.#describe(await this.#marked())
  }

  /** Every project that this device has a copy of. */
  async kept(): Promise<UncleanProject[]> {
    const projects = await this.#describe(await readdir(this.#folder).catch(() => []))
    return projects.filter(({ savedAtMs }) => savedAtMs > 0)
  }

  async forget(key: string): Promise<void> {
    const folder = this.#folderOf(key)
    if (!folder) return
    await this.#writes.get(folder)
    await rm(folder, { recursive: true, force: true }).catch(() => {})
  }

  /** For a clean quit. */
  async clearMarkers(): Promise<void> {
    for (const project of await this.#marked()) await this.mark(project, false)
  }

  /** Settles when everything handed over so far is on the disk. */
  async settled(): Promise<void> {
    await Promise.all(this.#writes.values())
  }

  /** The name of the folder that keeps this key's project. */
  static folderName(key: string): string {
    return key.replace(/[^A-Za-z\d._-]/g, '_').slice(0, 120) || 'project'
  }

  async #inTurn(folder: string, work: () => Promise<void>): Promise<boolean> {
    const turn = Promise.resolve(this.#writes.get(folder))
      .then(work)
      .then(
        () => this.#note(null),
        (error: unknown) => this.#note(error),
      )
    this.#writes.set(folder, turn)
    const isWritten = await turn
    if (this.#writes.get(folder) === turn) this.#writes.delete(folder)
    return isWritten
  }

  /** Whether there was no error. */
  #note(error: unknown): boolean {
    if (error) console.error('A copy of a project could not be written:', error)
    this.trouble = error ? troubleOf(error, this.#folder) : null
    return !error
  }

  /** Null for the names that would lead out of the vault. */
  #folderOf(key: string): string | null {
    const folder = resolve(this.#folder, ProjectVault.folderName(key))
    return folder.startsWith(resolve(this.#folder) + sep) ? folder : null
  }

  async #describe(projectKeys: string[]): Promise<UncleanProject[]> {
    const projects: UncleanProject[] = []
    for (const projectKey of projectKeys) {
      const folder = join(this.#folder, projectKey)
      const meta = (await readMeta(folder)) ?? (await this.read(projectKey))?.meta
      const added = await stat(join(folder, 'added.jsonl')).catch(() => null)
      projects.push({
        projectKey,
        projectName: meta?.projectName || projectKey,
        savedAtMs: Math.max(meta?.savedAtMs || 0, added?.mtimeMs ?? 0),
      })
    }
    return projects
  }

  async #marked(): Promise<string[]> {
    const marked: string[] = []
    for (const name of await readdir(this.#folder).catch(() => [])) {
      if (await stat(join(this.#folder, name, 'open.marker')).catch(() => null)) marked.push(name)
    }
    return marked
  }
}

/** The old copy stays in place until the new one is complete, so a crash at any point leaves one to read. */
async function writeCopy(
  folder: string,
  json: string,
  projectName: string,
  sync?: VaultSyncMark,
): Promise<void> {
  const current = join(folder, 'current.json')
  const meta = join(folder, 'meta.json')
  const [next, nextMeta] = [`${current}.tmp`, `${meta}.tmp`]
  const facts: VaultMeta = { projectName, savedAtMs: Date.now(), ...(sync && { sync }) }
  try {
    await mkdir(join(folder, 'revisions'), { recursive: true })
    await Promise.all([writeDurably(next, json), writeDurably(nextMeta, JSON.stringify(facts))])
    await keepAsRevision(folder, current)
    await moveFile(next, current)
    await moveFile(nextMeta, meta)
    await rm(join(folder, 'added.jsonl'), { force: true })
  } catch (error) {
    for (const unfinished of [next, nextMeta]) await rm(unfinished, { force: true }).catch(() => {})
    throw error
  }
  void pruneRevisions(join(folder, 'revisions'))
}

function troubleOf(error: unknown, folder: string): string {
  if (isDiskFull(error)) return 'this device is out of space'
  const { code = '' } = error as NodeJS.ErrnoException
  if (['EACCES', 'EPERM', 'EROFS'].includes(code)) return `Tovu-Mallo may not write to ${folder}`
  return `the system reports “${messageOf(error)}”`
}

async function addLine(folder: string, line: string): Promise<void> {
  const file = await open(join(folder, 'added.jsonl'), 'a')
  try {
    await file.appendFile(`${line}\n`)
    await file.datasync()
  } finally {
    await file.close()
  }
}

async function addRevision(revisions: string, json: string) {
  await mkdir(revisions, { recursive: true })
  await writeDurably(join(revisions, `${Date.now()}.json`), json)
  void pruneRevisions(revisions)
}

async function keepAsRevision(folder: string, current: string) {
  const file = await stat(current).catch(() => null)
  if (!file) return
  const revisions = join(folder, 'revisions')
  const kept = new Set(await namesOfRevisions(revisions))
  const changedAtMs = Math.round(file.mtimeMs)
  let savedAtMs = (await readMeta(folder))?.savedAtMs || changedAtMs
  // A crash may have left the meta of an older copy, whose time that copy's revision already has.
  while (kept.has(`${savedAtMs}.json`)) savedAtMs = Math.max(savedAtMs + 1, changedAtMs)
  const revision = join(revisions, `${savedAtMs}.json`)
  await link(current, revision).catch(() => copyFile(current, revision))
}

async function readRecord(path: string): Promise<{ projectName?: unknown } | null> {
  try {
    const record: unknown = JSON.parse(await readFile(path, 'utf8'))
    return isRecord(record) ? record : null
  } catch {
    return null
  }
}

async function readMeta(folder: string): Promise<VaultMeta | null> {
  return (await readRecord(join(folder, 'meta.json'))) as VaultMeta | null
}

/** Null when the file is missing or damaged. */
async function readDocument(path: string): Promise<{ json: string; savedAtMs: number } | null> {
  try {
    const json = await readFile(path, 'utf8')
    JSON.parse(json)
    return { json, savedAtMs: Math.round((await stat(path)).mtimeMs) }
  } catch {
    return null
  }
}

/** In place of a damaged copy. What the cloud confirmed belongs to that one, and is left out. */
async function newestRevision(folder: string): Promise<VaultCopy | null> {
  const revisions = join(folder, 'revisions')
  for (const name of (await namesOfRevisions(revisions)).reverse()) {
    const found = await readDocument(join(revisions, name))
    if (!found) continue
    const savedAtMs = Number(name.slice(0, -5)) || found.savedAtMs
    return { json: found.json, meta: await metaWithoutMarks(folder, savedAtMs), isRevision: true }
  }
  return null
}

async function metaWithoutMarks(folder: string, savedAtMs: number): Promise<VaultMeta> {
  const known = (await readMeta(folder)) ?? (await readRecord(join(folder, 'open.marker')))
  return { projectName: textOr(known?.projectName, ''), savedAtMs }
}

/** Oldest first: the names are times of equal length. */
async function namesOfRevisions(folder: string): Promise<string[]> {
  const names = await readdir(folder).catch(() => [])
  return names.filter(name => name.endsWith('.json')).sort()
}

async function pruneRevisions(folder: string) {
  const names = await namesOfRevisions(folder)
  await Promise.allSettled(
    names.slice(0, -revisionsKept).map(name => rm(join(folder, name), { force: true })),
  )
}

type VaultCalls = Omit<
  DurabilityCalls,
  'tovu:stash-media' | 'tovu:release-stash' | 'tovu:stash-list' | 'tovu:regrant-stash'
>

/** @param storeWritten what a project names, its media above all, must be on the disk before the project is */
export function vaultAnswers(vault: ProjectVault, storeWritten: () => Promise<void>): Answers<VaultCalls> {
  const editedBy = new Map<string, AppWindow>()
  const isOpenElsewhere = (folder: string, asking: AppWindow) => {
    const window = editedBy.get(folder)
    return window !== undefined && window !== asking && !window.closed
  }
  return {
    'tovu:vault-write': async (_from, copy) => {
      const { key, json, projectName, sync } = fieldsOf(copy)
      if (typeof key !== 'string' || key === '' || typeof json !== 'string') return false
      const mark = isRecord(sync) ? (sync as unknown as VaultSyncMark) : undefined
      await storeWritten()
      return vault.write({ key, json, projectName: textOr(projectName, ''), sync: mark })
    },
    'tovu:vault-add': async (_from, addition) => {
      const { key, line } = fieldsOf(addition)
      if (typeof key !== 'string' || key === '' || typeof line !== 'string' || line.includes('\n'))
        return false
      await storeWritten()
      return vault.add(key, line)
    },
    'tovu:vault-set-aside': async (_from, copy) => {
      const { key, json } = fieldsOf(copy)
      return typeof key === 'string' && key !== '' && typeof json === 'string' && vault.setAside(key, json)
    },
    'tovu:vault-read': (_from, key) => vault.read(textOr(key, '')),
    'tovu:vault-revisions': (_from, key) => vault.revisions(textOr(key, '')),
    'tovu:vault-marker': async (from, marker) => {
      const { key, open, projectName } = fieldsOf(marker)
      if (typeof key !== 'string' || key === '') return
      if (open) editedBy.set(ProjectVault.folderName(key), from)
      else editedBy.delete(ProjectVault.folderName(key))
      await vault.mark(key, Boolean(open), textOr(projectName, ''))
    },
    // A project that another window is editing right now was not left behind.
    'tovu:vault-unclean': async from => {
      const projects = await vault.unclean()
      return projects.filter(({ projectKey }) => !isOpenElsewhere(projectKey, from))
    },
    'tovu:vault-kept': () => vault.kept(),
    'tovu:vault-forget': (_from, key) => vault.forget(textOr(key, '')),
    'tovu:vault-trouble': () => vault.trouble,
  }
}
