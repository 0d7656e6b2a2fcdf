import { MAX_ANIMATE_HTML_BYTES } from '../../model/limits'

const kilobytes = (bytes: number) => Math.round(bytes / 1024)

/** What an animation must not have, as a sentence for whoever wrote it; null when it may be kept. */
export function checkAnimateHtml(html: unknown): string | null {
  if (typeof html !== 'string') return 'html must be a string.'
  const { length } = new TextEncoder().encode(html)
  if (length > MAX_ANIMATE_HTML_BYTES)
    return `The html is ${kilobytes(length)} KB; keep it under ${kilobytes(MAX_ANIMATE_HTML_BYTES)} KB.`
  if (tagsNamed('script', html).some(tag => /^[^>]+src=/i.test(tag)))
    return 'External scripts are not allowed — the page has no network. Inline the code.'
  if (tagsNamed('link', html).some(tag => /^[^>]*stylesheet/i.test(tag)))
    return 'External stylesheets are not allowed. Use a <style> element.'
  return null
}

/** What follows each start of such a tag, up to the next. */
const tagsNamed = (name: string, html: string): string[] => html.split(new RegExp(`<${name}`, 'i')).slice(1)
