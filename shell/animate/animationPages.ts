/*
 * Keeps the documents being drawn under random ids and answers the paths their pages ask for.
 * putUp stores a document with its assets and returns its address; answer then finds it by the
 * first part of the path and gives text, a file, a redirect or null. A document stays in memory
 * until its takeDown is called.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import type { AnimateAsset } from '../../bridge/animate'
import { foreignHost, mediaHost } from '../../platform/names'
import type { ForeignAnswer } from '../../platform/types'
import { mediaScheme } from '../localMedia'
import { stagePage } from './stagePage'

interface Job {
  document: string
  assets: readonly AnimateAsset[]
}

/**
 * Allows no slash and a single dot, so a name cannot lead out of the fonts folder: sans-bold.woff2
 * fits, ../sans.ttf does not.
 */
const FONT_FILE = /^[\w-]+\.(ttf|otf|woff2?)$/

/** What stands at `http://animate.localhost/`: the documents being drawn, and the page that plays them on the stage. */
export class AnimationPages {
  readonly #jobs = new Map<string, Job>()
  readonly #fontsFolder: string

  constructor(fontsFolder: string) {
    this.#fontsFolder = fontsFolder
  }

  /** A document is there from now until it is taken down. */
  putUp(document: string, assets: readonly AnimateAsset[]): { url: string; takeDown(): void } {
    const id = randomUUID()
    const root = `http://${foreignHost}/${id}/`
    this.#jobs.set(id, { document: withBase(document, root), assets })
    return { url: `${root}index.html`, takeDown: () => void this.#jobs.delete(id) }
  }

  answer(path: string): ForeignAnswer {
    if (path === 'stage') return { text: stagePage, mimeType: 'text/html; charset=utf-8' }
    const [first = '', ...rest] = path.split('/')
    if (first === 'fonts') return this.#font(rest)
    const job = this.#jobs.get(first)
    if (!job) return null
    const [kind = '', name, ...deeper] = rest
    if (name === undefined && (kind === '' || kind === 'index.html'))
      return { text: job.document, mimeType: 'text/html; charset=utf-8' }
    // The base address makes a relative fonts/sans.ttf arrive below the document's id, so fonts
    // are answered here as well as at the top.
    if (kind === 'fonts') return this.#font(rest.slice(1))
    const asset = kind === 'asset' && deeper.length === 0 && job.assets.find(({ token }) => token === name)
    return asset ? { redirect: loadableUrl(asset.url) } : null
  }

  #font([name = '', ...deeper]: string[]): ForeignAnswer {
    if (deeper.length > 0 || !FONT_FILE.test(name)) return null
    return { path: join(this.#fontsFolder, name), mimeType: 'font/ttf' }
  }
}

/** Addresses in the document are meant from its own root. */
function withBase(document: string, root: string): string {
  const base = `<base href="${root}">`
  // Directly after the opening tag, because a base only counts for addresses that follow it.
  const withHead = document.replace(/<head(\s[^>]*)?>/i, head => head + base)
  return withHead === document ? base + document : withHead
}

/**
 * The scheme is compared in lower case, but the rest of the address keeps its spelling.
 */
const loadableUrl = (url: string) =>
  url.toLowerCase().startsWith(mediaScheme) ? `http://${mediaHost}/${url.slice(mediaScheme.length)}` : url
