/** The list without the value if it is in it, else with it at the end. */
export function toggled<T>(list: readonly T[], value: T): T[] {
  return list.includes(value) ? list.filter(other => other !== value) : [...list, value]
}
