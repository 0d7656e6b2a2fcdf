/**
 * Closes the page's own policy further: of all the servers on this computer, pages reach the cloud alone. Projects
 * may come from strangers and name any address.
 */
export function pagePolicy(apiBase: string): string {
  const { origin, protocol, host } = new URL(apiBase)
  const media = `'self' data: blob: http://media.localhost ${origin}`
  return [
    `img-src ${media}`,
    `media-src ${media}`,
    `connect-src ${media} ${protocol}//events.${host} https:`, // notices have a name of their own
  ].join('; ')
}
