/** Width by height of the pictures and films that this page has shown, by their addresses. */
export const pictureAspects = new Map<string, number>()
