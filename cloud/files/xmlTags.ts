export interface XmlTag {
  /** With its prefix, such as `w:p`. */
  name: string
  isEnd: boolean
  /** It has no end tag of its own. */
  isEmpty: boolean
  attributes: string
  /** What stands between this tag and the next. */
  text: string
}

/** The tags of a document in one pass, whatever it holds: documents come from strangers. */
export function* xmlTags(xml: string): Generator<XmlTag> {
  for (let at = xml.indexOf('<'); at >= 0;) {
    const isComment = xml.startsWith('<!--', at)
    const end = isComment ? xml.indexOf('-->', at) + 2 : xml.indexOf('>', at)
    if (end < at) return // it breaks off
    const next = xml.indexOf('<', end)
    if (!isComment) yield tagOf(xml.slice(at + 1, end), xml.slice(end + 1, next < 0 ? undefined : next))
    at = next
  }
}

function tagOf(inside: string, text: string): XmlTag {
  const isEnd = inside.startsWith('/')
  const isEmpty = inside.endsWith('/')
  const body = inside.slice(Number(isEnd), isEmpty ? -1 : undefined)
  const space = body.search(/\s/)
  return space < 0
    ? { name: body, isEnd, isEmpty, attributes: '', text }
    : { name: body.slice(0, space), isEnd, isEmpty, attributes: body.slice(space), text }
}

export const attributeOf = ({ attributes }: XmlTag, name: string): string =>
  unescaped(new RegExp(`\\s${name}="([^"]*)"`).exec(attributes)?.[1] ?? '')

const entities: Record<string, string> = { lt: '<', gt: '>', quot: '"', apos: "'", amp: '&' }

export const unescaped = (text: string): string =>
  text.replace(/&(lt|gt|quot|apos|amp);/g, (_, name: string) => entities[name] ?? '')
