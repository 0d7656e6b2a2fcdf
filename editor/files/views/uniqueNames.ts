const sameName = (first: string, second: string) => first.toLowerCase() === second.toLowerCase()

/** The name itself or, when another file has it, the first free "name (1).ext". */
export function uniqueFileName(wanted: string, taken: readonly string[]): string {
  const isTaken = (name: string) => taken.some(other => sameName(other, name))
  if (!isTaken(wanted)) return wanted
  const end = baseNameEnd(wanted)
  const [base, extension] = [wanted.slice(0, end), wanted.slice(end)]
  return firstFreeNumber(number => `${base} (${number})${extension}`, isTaken)
}

/** The name itself or, when another folder has it, the first free "name_1". */
export function uniqueFolderName(wanted: string, taken: readonly string[]): string {
  const isTaken = (name: string) => taken.includes(name)
  return isTaken(wanted) ? firstFreeNumber(number => `${wanted}_${number}`, isTaken) : wanted
}

/** Where the extension begins; the end of a name that has none, as ".env". */
export function baseNameEnd(name: string): number {
  const dot = name.lastIndexOf('.')
  return dot > 0 ? dot : name.length
}

function firstFreeNumber(nameFor: (number: number) => string, isTaken: (name: string) => boolean): string {
  let number = 1
  while (isTaken(nameFor(number))) number++
  return nameFor(number)
}
