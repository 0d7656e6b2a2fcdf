export const isMac = /mac/i.test(navigator.platform)

/** The keys of a shortcut as this system's keyboards name them. */
export const commandKey = isMac ? '⌘' : 'Ctrl'
export const shiftKey = isMac ? '⇧' : 'Shift'
export const deleteKey = isMac ? '⌫' : 'Del'

/** A shortcut with the command key, such as "⌘Z" or "Ctrl+Z". */
export const withCommand = (key: string): string => commandKey + (isMac ? '' : '+') + key
