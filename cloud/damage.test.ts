/*
 * Checks what remains of the data when the database file or its write-ahead log is damaged. The
 * first tests start a whole cloud on a damaged file and look at the owner and the banner; the last
 * opens the database directly and counts the changes that survived. Each works in temporary
 * folders that are removed when the test ends.
 */
import {
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { copyDatabase, openDatabase } from './openDatabase'
import { startCloud } from './server'

function folder() {
  const made = mkdtempSync(join(tmpdir(), 'tovu-damage-'))
  onTestFinished(() => rmSync(made, { recursive: true }))
  return made
}

async function run(dataFolder: string) {
  // Port 0 lets the system pick a free port, so runs don't collide.
  const cloud = await startCloud({ dataFolder, port: 0, print: () => undefined })
  const banner = async () => (await fetch(`${cloud.baseUrl}/app/banner`)).json() as Promise<{ data: unknown }>
  return { ...cloud, banner }
}

/**
 * SQLite takes an empty file for a valid new database, so the case of nothing can't be noticed by
 * an integrity check alone.
 */
const damages: [string, (path: string) => void][] = [
  ['nonsense', path => writeFileSync(path, 'x'.repeat(9000))],
  ['nothing', path => truncateSync(path, 0)],
  ['half of it', path => truncateSync(path, 20_480)],
]

test.each(damages)(
  'a database that holds %s gives way to its copy, and people are told',
  async (_, damage) => {
    const dataFolder = folder()
    const first = await run(dataFolder)
    const owner = first.signInOwner()
    expect(await first.banner()).toEqual({ data: null })
    await first.close()

    damage(join(dataFolder, 'cloud.db'))
    const second = await run(dataFolder)
    // The same user id proves that the content came from the copy; a cloud that starts empty would
    // make another owner.
    expect(second.signInOwner()?.user.id).toBe(owner?.user.id)
    expect(await second.banner()).toMatchObject({
      data: { message: expect.stringContaining('taken its place') },
    })
    expect(readdirSync(dataFolder)).toContainEqual(expect.stringMatching(/^cloud\.db\.damaged-\d+$/))
    await second.close()
  },
)

test('without a copy the cloud starts empty', async () => {
  const dataFolder = folder()
  writeFileSync(join(dataFolder, 'cloud.db'), 'x'.repeat(9000))
  writeFileSync(join(dataFolder, 'cloud.db.copy'), 'damaged too')
  const cloud = await run(dataFolder)
  expect(cloud.signInOwner()).not.toBeNull()
  expect(await cloud.banner()).toMatchObject({ data: { message: expect.stringContaining('starts empty') } })
  await cloud.close()
  expect(existsSync(join(dataFolder, 'cloud.db.copy'))).toBe(true)
})

type Damaging = (log: Buffer) => Buffer | string
const inTheMiddle: Damaging = log => log.fill('x', log.length / 2, log.length / 2 + 100)
/**
 * The last 100 bytes belong to the last change. SQLite stops replaying at the first frame whose
 * checksum fails, so 19 of 20 remain, and no damage is reported.
 */
const cutOffByTheCrash: Damaging = log => log.fill(0, log.length - 100)

test.each<{ log: string; damage: Damaging; copyAfter: number; kept: number; place?: string }>([
  { log: 'whole', damage: log => log, copyAfter: 5, kept: 20 },
  { log: 'cut off by the crash', damage: cutOffByTheCrash, copyAfter: 5, kept: 19 },
  { log: 'damaged', damage: inTheMiddle, copyAfter: 15, kept: 15, place: 'copy' },
  { log: 'damaged behind the copy', damage: inTheMiddle, copyAfter: 1, kept: 10, place: 'state before' },
  {
    log: 'damaged from its beginning',
    // The first 32 bytes are the header of the log; without it SQLite replays none of the frames.
    damage: log => log.fill('x', 0, 32),
    copyAfter: 15,
    kept: 15,
    place: 'copy',
  },
  { log: 'gone', damage: () => '', copyAfter: 15, kept: 15, place: 'copy' },
])(
  'after a crash with the log $log, $kept of 20 changes are there',
  async ({ damage, copyAfter, kept, place }) => {
    const [before, after] = [folder(), folder()]
    const path = join(before, 'cloud.db')
    const { db } = openDatabase(path, Date.now)
    // This moves the tables into the main file, so that damage to the log can't take them away.
    db.wipeDeleted() // the log begins anew
    for (let i = 1; i <= 20; i++) {
      // Changes of equal size spread evenly over the log, so damage at its middle leaves about 10.
      // A copy made after 15 then wins, while one made after 1 loses to the 10.
      db.run('INSERT INTO settings VALUES (?, ?)', `change ${i}`, 'x'.repeat(3000))
      if (i === copyAfter) await copyDatabase(db, path)
    }
    // Copied while the database is still open, as a crash would leave it: closing would write the
    // log into the main file and delete it.
    cpSync(before, after, { recursive: true })
    db.close()

    const log = join(after, 'cloud.db-wal')
    writeFileSync(log, damage(readFileSync(log)))
    const opened = openDatabase(join(after, 'cloud.db'), Date.now)
    const [{ count } = { count: 0 }] = opened.db.all<{ count: number }>(
      'SELECT count(*) AS count FROM settings',
    )
    expect([count, opened.damage?.place]).toEqual([kept, place])
    if (opened.damage) expect(existsSync(opened.damage.keptAs)).toBe(true)
    opened.db.close()
  },
)
