import type { Bench, Figure } from './bench'

/** Runs every benchmark of this folder, or those named on the command line, and prints one table. */
const modules = import.meta.glob<{ benches?: Bench[] }>(['./*.ts', '!./bench.ts', '!./run.ts'])
const wanted = process.argv.slice(2).filter(arg => !arg.startsWith('-'))

const rows: Record<string, string>[] = []
for (const load of Object.values(modules)) {
  for (const bench of (await load()).benches ?? []) {
    if (wanted.length > 0 && !wanted.some(word => bench.name.includes(word))) continue
    console.log(`Measuring ${bench.name}…`)
    try {
      rows.push(...(await bench.run()).map(row))
    } catch (error) {
      console.error(error)
      rows.push({ figure: bench.name, measured: 'FAILED', budget: '', ratio: '' })
      process.exitCode = 1 // the others are measured all the same
    }
  }
}
console.table(rows)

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
