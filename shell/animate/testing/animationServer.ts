/*
 * Gives tests a page server that answers foreign paths from a fresh set of animation pages, all
 * within one temporary folder. The caller starts a browser with the returned options and has to
 * quit it before calling stop.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { startPageServer } from '../../../platform/pageServer'
import { AnimationPages } from '../animationPages'

/** What the browser of animations needs: their pages on a server, and a profile. */
export async function startAnimationServer() {
  const folder = await mkdtemp(join(tmpdir(), 'animations-'))
  const pages = new AnimationPages(folder)
  const server = await startPageServer({
    pageFolder: folder,
    exchange: async () => {},
    pageMayLoad: async () => {},
    foreign: path => pages.answer(path),
  })
  return {
    folder,
    pages,
    browserOptions: { profile: join(folder, 'profile'), port: server.port },
    async stop() {
      server.close()
      // Files of the profile may still be held for a moment after the browser has quit, so removal
      // is tried again.
      await rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 })
    },
  }
}
