/** Servers may send a size as text, or none. */
export const totalBytes = (files: readonly { fileSize?: unknown }[]) =>
  files.reduce((total, { fileSize }) => total + (Number(fileSize) || 0), 0)
