/** The suggested name for a copy: "Intro" becomes "Intro v2", and "Intro v2" becomes "Intro v3". */
export function nextVersionName(name: string): string {
  const trimmed = name.trim()
  const [, base, version] = /^(.*?)[\s-]*v(\d+)$/i.exec(trimmed) ?? []
  return version === undefined ? `${trimmed} v2` : `${base?.trim()} v${Number(version) + 1}`
}
