import { FONT_CATALOG } from '../../model/text/fonts'

export interface AnimateDocumentOptions {
  /** As it was written: what belongs into the body, or a whole page. */
  html: string
  width: number
  height: number
  /** Where an asset lies; a token without an answer stays as it is. */
  assetUrl(token: string): string | null | undefined
  /** Runs when everything above it is there. */
  script?: string
}

/** Families with a file of their own for bold text. */
export const FONT_BOLD_FILES: Readonly<Record<string, string>> = {
  EdInter: 'Inter-SemiBold.ttf',
  EdMontserrat: 'Montserrat-Bold.ttf',
  EdPoppins: 'Poppins-Bold.ttf',
  EdRaleway: 'Raleway-Bold.ttf',
  EdSpaceGrotesk: 'SpaceGrotesk-Bold.ttf',
  EdLora: 'Lora-Bold.ttf',
  EdCinzel: 'Cinzel-Bold.ttf',
  EdDancing: 'DancingScript-Bold.ttf',
  EdCaveat: 'Caveat-Bold.ttf',
  EdCourier: 'CourierPrime-Bold.ttf',
}

/** "asset:" and the name that an asset has in the document. */
export const ASSET_TOKENS = /asset:([a-z0-9][a-z0-9_-]{0,31})/g

/** Fonts and assets lie at the first; assets lead on to the second. */
const ownHosts = 'http://animate.localhost http://media.localhost'

/** The document may draw, move and show pictures of the web; it can reach nobody else, least of all this computer. */
const animateContentPolicy = [
  "default-src 'none'",
  "style-src 'unsafe-inline'",
  "script-src 'unsafe-inline'",
  `img-src https: data: blob: ${ownHosts}`,
  `media-src https: data: blob: ${ownHosts}`,
  `font-src https: data: ${ownHosts}`,
  "connect-src 'none'",
  "frame-src 'none'",
  "object-src 'none'",
].join('; ')

/** A whole, sealed page of exactly the block's size. */
export function buildAnimateDocument(options: AnimateDocumentOptions): string {
  const { width, height, assetUrl, script } = options
  const body = extractBodyHtml(options.html).replace(
    ASSET_TOKENS,
    (text, token: string) => assetUrl(token) ?? text,
  )
  return `<!doctype html>
<html><head><meta charset="utf-8">
<meta http-equiv="Content-Security-Policy" content="${animateContentPolicy}">
<style>
${animateFontFaces(body)}
html, body { margin: 0; padding: 0; width: ${width}px; height: ${height}px; overflow: hidden; background: transparent }
body { position: relative; font-family: EdInter, system-ui, sans-serif; color: #fff; -webkit-font-smoothing: antialiased }
*, ::before, ::after { box-sizing: border-box }
video, img { display: block }
</style>
</head><body>
${body}
${script ? `<script>${script}</script>` : ''}
</body></html>`
}

/** Of a whole page, what draws: its styles and scripts, and what its body holds. */
export function extractBodyHtml(html: string): string {
  const text = html.trim()
  if (!/<(html|body)[\s>]/i.test(text)) return text
  const head = between(text, /<head(?:\s[^<>]*)?>/i, /<\/head\s*>/i)
  const body = /<body(?:\s[^<>]*)?>/i.exec(text)
  const rest = head ? text.slice(0, head.from) + text.slice(head.to) : text
  const content = body
    ? text.slice(body.index + body[0].length).replace(/<\/body\s*>[^]*/i, '')
    : rest.replace(/<\/?(html|head|body)(\s[^<>]*)?>|<!doctype[^<>]*>/gi, '')
  return `${stylesAndScripts(head?.inside ?? '').join('\n')}\n${content}`.trim()
}

/** Looks for each end once: a search that began anew at every start would take minutes for a hostile page. */
function between(text: string, start: RegExp, end: RegExp) {
  const opened = start.exec(text)
  if (!opened) return null
  const from = opened.index
  const insideFrom = from + opened[0].length
  const closed = end.exec(text.slice(insideFrom))
  if (!closed) return null
  const insideTo = insideFrom + closed.index
  return { from, to: insideTo + closed[0].length, inside: text.slice(insideFrom, insideTo) }
}

function stylesAndScripts(head: string): string[] {
  const found: string[] = []
  for (let rest = head; ;) {
    const name = /<(style|script)[\s>]/i.exec(rest)?.[1]
    const element = name && between(rest, new RegExp(`<${name}`, 'i'), new RegExp(`</${name}\\s*>`, 'i'))
    if (!element) return found
    found.push(rest.slice(element.from, element.to))
    rest = rest.slice(element.to)
  }
}

function animateFontFaces(body: string): string {
  return FONT_CATALOG.filter(({ css }) => css === 'EdInter' || body.includes(css))
    .flatMap(({ css, file }) => {
      const bold = FONT_BOLD_FILES[css]
      return [fontFace(css, file, 400), ...(bold ? [fontFace(css, bold, 700)] : [])]
    })
    .join('\n')
}

/** Text waits for its typeface, so that no frame shows it in another one. */
const fontFace = (family: string, file: string, weight: number) =>
  `@font-face { font-family: '${family}'; src: url('fonts/${file}') format('truetype'); font-weight: ${weight}; font-display: block }`
