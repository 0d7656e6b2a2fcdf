import { join } from 'node:path'
import { KeyValueStore } from '../keyValueStore'
import { ProjectVault } from '../projectVault'

/** A process of its own, which writes until it is killed and says what it has finished. */
const [folder = '', from = '0'] = process.argv.slice(2)
const store = await KeyValueStore.open(join(folder, 'store.json'))
const vault = new ProjectVault(folder)

for (let count = Number(from) + 1; ; count++) {
  const filling = 'x'.repeat(50_000 + (count % 7) * 100_000)
  store.set('count', String(count))
  store.set('filling', filling)
  await store.flush()
  const json = JSON.stringify({ count, filling })
  if (!(await vault.write({ key: 'trip', json, projectName: 'Trip' }))) throw new Error('not written')
  process.stdout.write(`${count}\n`)
}
