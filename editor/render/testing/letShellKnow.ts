import { onTestFinished } from 'vitest'
import type { PictureLook } from '../../../bridge/mediaLook'
import { installEditorShell } from '../../services/editorShell'

/** For this test, the shell knows the picture of every medium, also where the page can't read it. */
export function letShellKnow(picture: PictureLook) {
  installEditorShell({
    platform: 'desktop',
    capabilities: {},
    connection: { apiBase: '' },
    lookIntoMedia: () => Promise.resolve({ durationMs: 2000, picture, frames: [] }),
  })
  onTestFinished(() => installEditorShell(null))
}
