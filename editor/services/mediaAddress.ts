const localScheme = 'tovu-local://'
let renewals = 0

/**
 * The address that an element, `fetch` or a canvas can load. Documents and records keep
 * `tovu-local://<grant id>`; call this only at the moment of use and never store its answer.
 */
export function playableUrl(url: string): string {
  if (!url.startsWith(localScheme)) return url
  return `http://media.localhost/${url.slice(localScheme.length)}?${renewals}`
}

/**
 * For when a project opens: a browser remembers the film that it found at an address, though another program may have
 * saved it anew since.
 */
export function renewMediaAddresses(): void {
  renewals++
}
