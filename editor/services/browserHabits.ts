/**
 * The browser's search, text cursor, task manager and developer tools (Ctrl+Shift+I still opens those), and what it does
 * with pages: load them anew, print, save or bookmark them, and open others.
 */
const BROWSER_KEYS = ['F3', 'F5', 'F7', 'F12']
const BROWSER_COMMANDS = 'dfghjnoprstu'

/** Where one writes. Sliders, boxes to tick and colours are inputs too. */
const WRITTEN = 'input:not([type=range], [type=checkbox], [type=color]), textarea, [contenteditable]'

/** The window is a browser's, with ways of its own that would lead out of the editor. */
export function dropBrowserHabits(page: Document): void {
  // Its menu offers to load the page anew. Only text keeps it, to be copied and pasted.
  page.addEventListener('contextmenu', event => {
    const isField = (event.target as Element).closest(WRITTEN) !== null
    if (!isField && !page.getSelection()?.toString()) event.preventDefault()
  })
  page.addEventListener('keydown', event => {
    const { key, shiftKey } = event
    const withCommand = (event.ctrlKey || event.metaKey) && !event.altKey
    const isCommand = withCommand && BROWSER_COMMANDS.includes(key.toLowerCase())
    if (isCommand || BROWSER_KEYS.includes(key) || (shiftKey && key === 'Escape')) event.preventDefault()
  })
  // A file that is dropped where nothing takes it would open in a window.
  for (const step of ['dragover', 'drop'] as const) {
    page.addEventListener(step, event => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
      event.preventDefault()
      event.dataTransfer.dropEffect = 'none'
    })
  }
}
