/*
 * Tries the folder check on real temporary folders, with the free space made up where it matters.
 */
import { readdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { leastFreeBytes, prepareDataFolder } from './dataFolder'
import { temporaryFolder } from './testing/temporary'

test('a folder that can keep things is made and left empty', async () => {
  const folder = join(await temporaryFolder(), 'a/b')
  await prepareDataFolder(folder, async () => leastFreeBytes)
  expect(await readdir(folder)).toEqual([])
})

test('one that can’t is refused with what to do', async () => {
  const folder = await temporaryFolder()
  // One byte under the limit is refused, while the test above passes with exactly the limit.
  const full = prepareDataFolder(folder, async () => leastFreeBytes - 1)
  await expect(full).rejects.toThrow(`The disk that holds ${folder} is full. Free some space`)
  await writeFile(join(folder, 'file'), '')
  // Making a folder where a file stands fails with EEXIST, which gets the general message.
  await expect(prepareDataFolder(join(folder, 'file'))).rejects.toThrow('can’t be used')
})
