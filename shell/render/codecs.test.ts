/*
 * Checks that h264Encoder forgets its failed answers once no encoder works, so the next call tries
 * again.
 */
import { writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { temporaryFolder } from '../testing/temporary'
import { h264Encoder } from './codecs'

test.skipIf(process.platform === 'win32')(
  'an encoder that was missing is found once it is installed',
  async () => {
    const folder = await temporaryFolder()
    const [ffmpeg, library] = [join(folder, 'ffmpeg'), join(folder, 'library')]
    // Exits with 0 only when the library file exists, whatever encoder is asked for.
    await writeFile(ffmpeg, `#!/bin/sh\ntest -e '${library}'\n`, { mode: 0o755 })
    await expect(h264Encoder(ffmpeg)).rejects.toThrow('sudo dnf install openh264')
    await writeFile(library, '')
    expect(await h264Encoder(ffmpeg)).toContain('264')
  },
)
