/** Small letters and single dashes, as addresses like them. */
export const fileNameOf = (name: string) => name.replace(/[^A-Za-z0-9_-]+/g, '-').toLowerCase()
