/*
 * Presents a workspace's audio files as a music library that can be counted, searched, paged and
 * streamed. The count and the list share one SQL condition, so they agree on what music is. Listed
 * rows and single tracks take their shape from the same function, which needs the facts of the
 * file. Those are stored once read, so the first listing of new files may have to wait for FFmpeg.
 */
import type { Cloud } from '../cloud'
import { type FileRow, liveFile, noSuchFile } from '../files/records'
import { sendFile } from '../files/send'
import { type App, digits, fields, text } from '../shapes'
import { factsOf } from './facts'

const ownFiles = 'workspace'
/**
 * Most comparisons with NULL give NULL, so without coalesce the files that have no category would
 * drop out. Queries that use this must bind workspaceId.
 */
const isMusic = `workspaceId = @workspaceId AND deletedAt IS NULL AND mimeType LIKE 'audio/%'
  AND coalesce(category, '') <> 'voice'`

/** The music library, which here is the workspace's own audio files. */
export function musicRoutes(app: App, cloud: Cloud): void {
  app.get('/content/music-providers', ({ workspaceId }) => {
    const row = cloud.db.get<{ trackCount: number }>(
      `SELECT count(*) AS trackCount FROM files WHERE ${isMusic}`,
      { workspaceId },
    )
    const trackCount = row?.trackCount ?? 0
    return { data: [{ key: ownFiles, label: 'Your audio files', attributionRequired: false, trackCount }] }
  })

  const query = fields({}, { q: text(), mood: text(), provider: text(), limit: digits, cursor: digits })
  app.get('/content/music-tracks', { schema: { querystring: query } }, async ({ workspaceId, query }) => {
    // A limit of 0 becomes 50, and 500 becomes 200.
    const limit = Math.min(Number(query.limit ?? 50) || 50, 200)
    const offset = Number(query.cursor ?? 0)
    // Own files carry no moods and come from one provider, so other filters leave nothing.
    const isOther = Boolean(query.mood) || (query.provider ?? ownFiles) !== ownFiles
    // instr takes % and _ in a search literally, where LIKE would read them as wildcards. The id
    // settles the order of equal names, so pages don't shuffle them. One row more than asked for
    // tells whether another page follows.
    const files = isOther
      ? []
      : cloud.db.all<FileRow>(
          `SELECT * FROM files WHERE ${isMusic} AND instr(lower(displayName), lower(@q)) > 0
           ORDER BY displayName COLLATE NOCASE, id LIMIT @limit + 1 OFFSET @offset`,
          { workspaceId, q: query.q?.trim() ?? '', limit, offset },
        )
    // Promise.all keeps the order of the rows, while the FFmpeg queue limits how many are examined
    // at once.
    const tracks = await Promise.all(files.slice(0, limit).map(file => trackOf(cloud, file)))
    // With limit 50 and offset 100, 51 rows give the cursor “150”; 50 rows or fewer give null.
    const nextCursor = files.length > limit ? String(offset + limit) : null
    return { data: { tracks, nextCursor, serverFiltered: true } }
  })

  const params = fields({ track: text() })
  // A file that isn't audio is answered like one that doesn't exist. The category isn't looked at
  // here, unlike in the list.
  const track = (workspaceId: string, id: string): FileRow => {
    const file = liveFile(cloud, workspaceId, id)
    if (!file.mimeType.startsWith('audio/')) throw noSuchFile()
    return file
  }

  app.get('/content/music-tracks/:track', { schema: { params } }, async ({ workspaceId, params }) => ({
    data: await trackOf(cloud, track(workspaceId, params.track)),
  }))

  app.route({
    method: ['GET', 'HEAD'],
    url: '/content/music-tracks/:track/stream',
    schema: { params },
    handler: (request, reply) =>
      sendFile(cloud, track(request.workspaceId, request.params.track), request, reply),
  })
}

/**
 * Only the last extension goes, so “a.b.wav” is named “a.b”. The loose comparison with null covers
 * both missing facts and an unknown duration; 1500 ms become 1.5 seconds.
 */
async function trackOf(cloud: Cloud, file: FileRow) {
  const facts = await factsOf(cloud, file).catch(() => null) // listed all the same when it can't be read
  return {
    trackId: file.id,
    name: file.displayName.replace(/\.[^.]+$/, ''),
    artist: facts?.artist ?? null,
    moods: [],
    tags: [],
    provider: ownFiles,
    durationSeconds: facts?.durationMs == null ? null : facts.durationMs / 1000,
    bpm: null,
    license: null,
    licenseUrl: null,
    attribution: null,
  }
}
