const localScheme = 'tovu-local://'

/**
 * The address that an element, `fetch` or a canvas can load. Documents and records keep
 * `tovu-local://<grant id>`; call this only at the moment of use and never store its answer.
 */
export function playableUrl(url: string): string {
  return url.startsWith(localScheme) ? `http://media.localhost/${url.slice(localScheme.length)}` : url
}
