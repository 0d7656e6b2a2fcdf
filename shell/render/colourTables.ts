import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { RenderLut } from '../../bridge/renderPlan'
import { tableName } from './graphText'

/**
 * Writes the tables that a graph names into a folder and answers the graph with their file names. These are bare
 * names, so FFmpeg has to run in that folder; a path would have to be escaped for the graph's syntax.
 */
export async function materialiseLuts(
  luts: readonly RenderLut[] | undefined,
  graph: string,
  dir: string,
): Promise<string> {
  const named = new Set(Array.from(graph.matchAll(tableName), ([, id]) => id))
  if (named.size === 0) return graph
  if (!luts) throw new Error('the graph names a colour table that was not supplied')
  let written = graph
  for (const { id, cube } of luts) {
    if (!/^[A-Za-z\d-]{1,40}$/.test(id)) throw new Error(`bad lut id: ${id}`)
    if (!named.delete(id)) continue
    checkTable(id, cube)
    const file = `lut-${id}.cube`
    await writeFile(join(dir, file), cube)
    written = written.replaceAll(`{{lut:${id}}}`, file)
  }
  if (named.size > 0)
    throw new Error(`the graph names colour tables that were not supplied: ${[...named].join(', ')}`)
  return written
}

function checkTable(id: string, cube: string) {
  if (cube.length > 200_000) throw new Error(`lut ${id} is absurdly large`)
  if (!/^LUT_1D_SIZE\s+\d+/m.test(cube)) throw new Error(`lut ${id} is not a 1D cube`)
  if (!/^[\d\s.eE+\-A-Z_#]*$/.test(cube)) throw new Error(`lut ${id} has unexpected characters`)
}
