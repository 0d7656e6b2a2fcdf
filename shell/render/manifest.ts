import { existsSync } from 'node:fs'
import { readdir, readFile, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { RenderResult, RenderVariant } from '../../bridge/localRender'
import type { RenderPlan } from '../../bridge/renderPlan'
import { isRecord } from '../calls'
import { replaceFile } from '../replaceFile'

/** What a job folder remembers, so that a render cut short goes on where it stopped. */
export interface RenderJobManifest {
  version: 2
  id: string
  /** Who ordered it; absent where nobody signs in, and in what earlier versions kept. */
  person?: string
  createdAt: number
  state: 'running' | 'paused' | 'done' | 'failed' | 'cancelled'
  /** 0 to 100; only ever rises. */
  percent: number
  stage?: string
  /** Its pictures lie in the folder as files, and request headers are left out. */
  plan: RenderPlan
  /** The local file of each source, once it has one. */
  sourcePaths: (string | null)[]
  /** How each of those files was when the work with it began. */
  sourceStamps?: (SourceStamp | null)[]
  chunksDone: boolean[]
  audioDone: boolean
  /** The encoder that made the finished chunks; they can be joined only with others of its kind. */
  videoEncoder?: string
  /** The finished main file; set before its parts are deleted. */
  outPath?: string
  /** Extra versions that are finished. */
  variants?: RenderVariant[]
  result?: RenderResult
  /** The person has seen the finished file. */
  acknowledged?: boolean
  /** The person has the file elsewhere. */
  saved?: boolean
}

export interface SourceStamp {
  sizeBytes: number
  changedAtMs: number
}

export interface JobOnDisk {
  dir: string
  manifest: RenderJobManifest
}

const fileName = 'manifest.json'
const lastWrites = new Map<string, Promise<void>>()

/** Writes the manifest as it is when its turn comes; writes to one folder never overlap. */
export function persist(dir: string, manifest: RenderJobManifest): Promise<void> {
  const write = manifestWritten(dir).then(() => replaceFile(join(dir, fileName), storedText(manifest)))
  lastWrites.set(dir, write)
  const forget = () => {
    if (lastWrites.get(dir) === write) lastWrites.delete(dir)
  }
  write.then(forget, forget)
  return write
}

/** Settles when no write to this folder is under way. */
async function manifestWritten(dir: string): Promise<void> {
  await lastWrites.get(dir)?.catch(() => {})
}

function storedText(manifest: RenderJobManifest): string {
  const sources = manifest.plan.sources.map(source => ({ ...source, headers: undefined }))
  return JSON.stringify({ ...manifest, plan: { ...manifest.plan, sources } })
}

export async function readManifest(dir: string): Promise<RenderJobManifest | null> {
  try {
    const manifest: unknown = JSON.parse(await readFile(join(dir, fileName), 'utf8'))
    const isOurs = isRecord(manifest) && manifest.version === 2 && isRecord(manifest.plan)
    return isOurs ? (manifest as unknown as RenderJobManifest) : null
  } catch {
    return null
  }
}

/** What a crash left of jobs that were still being written down; no manifest leads to them. */
export async function deleteUnfinishedBeginnings(rendersDir: string): Promise<void> {
  const names = await readdir(rendersDir).catch(() => [])
  for (const name of names) {
    const dir = join(rendersDir, name)
    if (/^r[\da-z]+$/.test(name) && !existsSync(join(dir, fileName))) await deleteJob(dir)
  }
}

/** The jobs of the renders folder, newest first. */
export async function listManifests(rendersDir: string): Promise<JobOnDisk[]> {
  const names = await readdir(rendersDir).catch(() => [])
  const jobs: JobOnDisk[] = []
  for (const name of names) {
    const dir = join(rendersDir, name)
    const manifest = await readManifest(dir)
    if (manifest) jobs.push({ dir, manifest })
  }
  return jobs.sort((a, b) => b.manifest.createdAt - a.manifest.createdAt)
}

export async function deleteJob(dir: string): Promise<void> {
  await manifestWritten(dir)
  await rm(dir, { recursive: true, force: true, maxRetries: 3 }).catch(() => {})
}
