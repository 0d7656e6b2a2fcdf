import { execFile } from 'node:child_process'
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { promisify } from 'node:util'

/** Plain JavaScript, since the test runner's configuration loads it. */

const run = promisify(execFile)

/**
 * Renders one frame of a plan that a page has prepared, and answers it as a base64 PNG. Media are files of the test
 * server.
 *
 * @param {unknown} _context
 * @param {import('../../../bridge/renderPlan').RenderPlan} plan
 * @param {number} frame
 */
export async function renderFrame(_context, plan, frame) {
  const folder = await mkdtemp(join(tmpdir(), 'tovu-frame-'))
  try {
    const files = plan.sources.map(({ url }, i) => (url ? resolve(`.${url}`) : join(folder, `${i}.png`)))
    for (const [i, { data }] of plan.sources.entries()) {
      if (data) await writeFile(files[i] ?? '', data, 'base64')
    }
    for (const { id, cube } of plan.luts ?? []) await writeFile(join(folder, `${id}.cube`), cube)
    const [chunk] = plan.chunks
    if (!chunk) throw new Error('a plan without a picture')
    const graph = chunk.filterComplex.replace(/\{\{lut:([^}]*)\}\}/g, '$1.cube')
    const only = `select=eq(n\\,${frame}),scale=in_color_matrix=bt709:flags=accurate_rnd+full_chroma_int,format=rgb24`
    await writeFile(join(folder, 'graph'), `${graph};${chunk.out}${only}[shown]`)
    const inputs = chunk.inputs.flatMap(({ source, seekS = 0, durS = 0, loopImage, decoder }) => [
      ...(loopImage ? ['-loop', '1', '-framerate', String(plan.fps)] : ['-ss', String(seekS)]),
      ...(decoder ? ['-c:v', decoder] : []),
      ...['-t', String(durS), '-i', files[source] ?? ''],
    ])
    const output = ['-filter_complex_script', 'graph', '-map', '[shown]', '-frames:v', '1', 'frame.png']
    await run('ffmpeg', ['-v', 'error', ...inputs, ...output], { cwd: folder })
    return await readFile(join(folder, 'frame.png'), 'base64')
  } finally {
    await rm(folder, { recursive: true })
  }
}
