/** Whether a file fits an accept list of extensions (".mp4"), families ("video/*") and exact types. */
export function matchesFileTypes(
  file: { fileName: string; fileType?: string | null },
  accept: string[],
): boolean {
  if (accept.length === 0) return true
  const name = file.fileName.toLowerCase()
  const type = file.fileType?.toLowerCase() ?? ''
  return accept.some(entry => {
    const wanted = entry.trim().toLowerCase()
    if (!wanted) return false
    if (wanted.startsWith('.')) return name.endsWith(wanted)
    if (wanted.endsWith('/*')) return type.startsWith(wanted.slice(0, -1))
    return type === wanted
  })
}
