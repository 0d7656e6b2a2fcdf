import { fork } from 'node:child_process'
import { once } from 'node:events'
import { fileURLToPath } from 'node:url'
import type { Bench, Figure } from './bench'

/**
 * Runs every benchmark of this folder, or those named on the command line, and prints one table. Each has a
 * process of its own, so that none pays for what another left behind.
 */
const modules = import.meta.glob<{ benches?: Bench[] }>(['./*.ts', '!./bench.ts', '!./run.ts'])
const benches = (await Promise.all(Object.values(modules).map(load => load()))).flatMap(
  module => module.benches ?? [],
)

if (process.send) {
  const own = benches.find(bench => bench.name === process.argv[2])
  process.send((await own?.run()) ?? [], () => process.exit())
} else {
  const wanted = process.argv.slice(2).filter(arg => !arg.startsWith('-'))
  const rows: Record<string, string>[] = []
  for (const { name } of benches) {
    if (wanted.length > 0 && !wanted.some(word => name.includes(word))) continue
    const start = performance.now()
    const figures = await measureApart(name)
    const seconds = rounded((performance.now() - start) / 1000)
    console.log(figures ? `${name}: ${seconds} s` : `${name}: FAILED, see above`)
    if (figures) rows.push(...figures.map(row))
    else {
      rows.push({ figure: name, measured: 'FAILED', budget: '', ratio: '' })
      process.exitCode = 1 // the others are measured all the same
    }
  }
  console.table(rows)
}

/** Undefined when it failed; its error has been printed. */
async function measureApart(name: string): Promise<Figure[] | undefined> {
  const child = fork(fileURLToPath(import.meta.url), [name])
  let figures: Figure[] | undefined
  child.on('message', message => (figures = message as Figure[]))
  await once(child, 'close')
  return figures
}

function row(figure: Figure): Record<string, string> {
  const { value, unit, budget, atLeast, comparedWith } = figure
  const kept = budget === undefined || (atLeast ? value >= budget : value <= budget)
  return {
    figure: figure.name,
    measured: `${rounded(value)} ${unit}`,
    budget:
      budget === undefined
        ? ''
        : `${atLeast ? '≥' : '≤'} ${rounded(budget)} ${unit}${kept ? '' : '  MISSED'}`,
    ratio: comparedWith ? `${rounded(value / comparedWith.value)} × ${comparedWith.name}` : '',
  }
}

function rounded(value: number): string {
  return value >= 100 ? value.toFixed(0) : String(Number(value.toPrecision(3)))
}
