/** Width by height of the pictures and films that this page has looked at, by their addresses. */
export const pictureAspects = new Map<string, number>()
