import type { UncleanProject } from '../../../../bridge/durability'
import { untitled } from '../openProject'
import type { OrgFile, OrgFolder } from '../../filesApi'
import { isProjectFile } from '../../fileKinds'
import { projectNameOf } from '../projectFiles'

/** One line of a folder's listing. */
export interface LibraryEntry {
  kind: 'folder' | 'project'
  /** The folder's id, or the project's file id. */
  id: string
  name: string
  updatedAt: number
  /** The cloud doesn't have this project, or not any more; `id` is its key on this device. */
  isDraft?: true
  /** For a project that lies in a folder of its own, with its media. */
  bundleId?: string
  sizeBytes?: number
  /** For a project that is a single file. */
  fileName?: string
}

export interface FolderCrumb {
  id: string
  name: string
}

export function libraryItemKey({ kind, id }: Pick<LibraryEntry, 'kind' | 'id'>): string {
  return `${kind}:${id}`
}

/** Folders by name, then projects, newest first. */
export function listingOf(folders: OrgFolder[], files: OrgFile[]): LibraryEntry[] {
  const plain = folders.filter(folder => folder.kind !== 'video_project')
  const bundles = folders.filter(folder => folder.kind === 'video_project' && folder.projectFileId)
  const projects = [
    ...bundles.map(bundleEntry),
    ...files.filter(file => isProjectFile(file.displayName)).map(fileEntry),
  ]
  return [
    ...plain.map(folderEntry).sort((a, b) => a.name.localeCompare(b.name)),
    ...projects.sort((a, b) => b.updatedAt - a.updatedAt),
  ]
}

/** A project that only this device has. */
export function draftEntry({ projectKey, projectName, savedAtMs }: UncleanProject): LibraryEntry {
  return {
    kind: 'project',
    id: projectKey,
    isDraft: true,
    name: projectName || untitled,
    updatedAt: savedAtMs,
  }
}

function folderEntry(folder: OrgFolder): LibraryEntry {
  return { kind: 'folder', id: folder.id, name: folder.name || 'Untitled folder', updatedAt: timeOf(folder) }
}

function bundleEntry(folder: OrgFolder): LibraryEntry {
  const { id, name, projectFileId, bundleSizeBytes } = folder
  return {
    kind: 'project',
    id: projectFileId ?? '',
    bundleId: id,
    name: name || untitled,
    updatedAt: timeOf(folder),
    ...(bundleSizeBytes && { sizeBytes: bundleSizeBytes }),
  }
}

function fileEntry(file: OrgFile): LibraryEntry {
  const { id, displayName } = file
  return {
    kind: 'project',
    id,
    fileName: displayName,
    name: projectNameOf(displayName),
    updatedAt: timeOf(file),
  }
}

function timeOf({ updatedAt, createdAt }: { updatedAt?: string; createdAt?: string }): number {
  return Date.parse(updatedAt ?? createdAt ?? '') || 0
}
