const triedNumbers = 499

/** "New folder", or the first free "New folder 2", "New folder 3" and so on. */
export function freeFolderName(wanted: string, taken: string[]): string {
  const name = wanted.trim() || 'New folder'
  return firstFree(number => (number === 1 ? name : `${name} ${number}`), taken) ?? `${name} ${Date.now()}`
}

/** The first free "<name>-copy-1", also for the copy of a copy. */
export function freeCopyName(name: string, taken: string[]): string {
  const base = name.replace(/-copy-\d+$/i, '')
  return firstFree(number => `${base}-copy-${number}`, taken) ?? `${base}-copy-${Date.now()}`
}

function firstFree(nameFor: (number: number) => string, taken: string[]): string | null {
  const used = new Set(taken.map(name => name.toLowerCase()))
  for (let number = 1; number <= triedNumbers; number++) {
    const name = nameFor(number)
    if (!used.has(name.toLowerCase())) return name
  }
  return null
}
