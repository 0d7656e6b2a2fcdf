import type { UncleanProject } from '../../../../bridge/durability'
import { filesOfDrafts, keptDrafts } from '../drafts'
import { projectOf } from '../keptKeys'
import { fileOfKept, projectsDeletedUnsaved } from '../keptProjects'
import { draftEntry, type LibraryEntry } from './libraryEntry'

const isSent = ({ id }: LibraryEntry) => fileOfKept(id) !== null

/** The projects of a workspace that only this device has, and how they go with those that the cloud lists. */
export class KeptEntries {
  private drafts: readonly LibraryEntry[] = []
  /** Deleted in the cloud, which never got their last edits. */
  private deleted: readonly LibraryEntry[] = []
  /** What drafts have in the cloud already, by saves that were never answered. */
  private landed: Awaited<ReturnType<typeof filesOfDrafts>> = []

  /** Looks for them anew. Drafts are told of at once, whether or not the cloud answers. */
  async find(orgId: string, tell: (take: () => void) => void): Promise<void> {
    const entriesOf = (projects: UncleanProject[]) => projects.map(draftEntry)
    await Promise.all([
      keptDrafts(orgId).then(found =>
        tell(() => (this.drafts = [...entriesOf(found), ...this.drafts.filter(isSent)])),
      ),
      projectsDeletedUnsaved(orgId).then(found => found && tell(() => (this.deleted = entriesOf(found)))),
    ])
  }

  /** The drafts that a listing has as files when it is asked for now. */
  sentDrafts(): ReadonlySet<string> {
    return new Set(this.drafts.filter(isSent).map(({ id }) => id))
  }

  /** Call it when a listing is there, which may have what reached the cloud since it was asked for. */
  async compare(orgId: string, sentBefore: ReadonlySet<string>): Promise<() => void> {
    const landed = await filesOfDrafts(orgId)
    return () => {
      this.landed = landed
      this.drafts = this.drafts.filter(({ id }) => !sentBefore.has(id))
    }
  }

  /**
   * A draft shows in place of its file, until a listing that was asked for after it was sent. So does what was deleted
   * in place of what is remembered of it.
   */
  among(listed: readonly LibraryEntry[], atRoot: boolean): readonly LibraryEntry[] {
    const hidden = new Set([
      ...this.drafts.map(({ id }) => fileOfKept(id)),
      ...this.landed.filter(({ draftKey }) => !fileOfKept(draftKey)).map(({ fileId }) => fileId),
      ...this.deleted.map(({ id }) => projectOf(id)),
    ])
    const others = listed.filter(({ id }) => !hidden.has(id))
    return atRoot ? [...this.drafts, ...this.deleted, ...others] : others
  }
}
