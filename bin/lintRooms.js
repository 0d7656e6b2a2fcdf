/*
 * A lint rule that checks relative imports against the order of the code's folders. It turns the
 * importing file and its target into paths from the root, and `refusal` compares their first two
 * parts: the top-level room against `mayImport`, and within the editor the inner room against
 * `steps`.
 */
import { dirname, relative, resolve, sep } from 'node:path'

const root = resolve(import.meta.dirname, '..')

/** The editor's rooms, lowest step first; a room imports from lower steps and from itself. */
const steps = [
  ['model'],
  ['services', 'menus'],
  ['render', 'files', 'account'],
  ['timeline', 'preview', 'panels', 'auth'],
  ['media-tools'],
  ['workspace', 'home'],
  ['host'],
  ['agent'],
]

/** Which other rooms a top-level room may import; rooms not listed (tests, tools) are free. */
const mayImport = {
  bridge: [],
  platform: [],
  media: [],
  cloud: ['media'],
  shell: ['bridge', 'platform', 'media'],
  editor: ['bridge', 'media'],
  page: ['bridge', 'editor'],
}

/**
 * Compared with the path as the import writes it, so these stand without an extension.
 */
const textsOfMedia = ['fileNames', 'formats', 'plainText', 'soundClock']

/**
 * Gives -1 for a room that isn't listed, which counts as lower than every step.
 */
const stepOf = room => steps.findIndex(step => step.includes(room))

function refusal(fromParts, toParts, typeOnly) {
  const [from, fromRoom] = fromParts
  const [to, toRoom] = toParts
  const allowed = mayImport[from]
  if (!allowed) return null
  if (from !== to) {
    if (!allowed.includes(to)) return `${from} must not import from ${to}`
    if (to === 'bridge' && from === 'editor' && !typeOnly)
      return 'the editor may import only types from the bridge'
    if (to === 'media' && from === 'editor' && !textsOfMedia.includes(toRoom))
      return `the editor may import only ${textsOfMedia.join(', ')} from media: the rest runs programs`
    return null
  }
  if (from !== 'editor' || fromRoom === toRoom) return null
  // Rooms on one step may not import each other: `services` and `menus` are both at 1. `timeline`
  // at 3 may import `model` at 0, but not the other way round.
  return stepOf(toRoom) < stepOf(fromRoom) ? null : `editor/${fromRoom} must not import from editor/${toRoom}`
}

/** Keeps imports going downwards between the rooms of the code. */
const imports = {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const file = relative(root, context.filename)
    if (file.includes('.test.') || file.includes(`${sep}testing${sep}`)) return {}
    function check(node) {
      const target = node.source?.value
      // Passes over packages, exports without a source and dynamic imports whose path is computed.
      if (typeof target !== 'string' || !target.startsWith('.')) return
      const to = relative(root, resolve(dirname(context.filename), target))
      const typeOnly = node.importKind === 'type' || node.exportKind === 'type'
      const message = refusal(file.split(sep), to.split(sep), typeOnly)
      if (message) context.report({ node, message })
    }
    return {
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    }
  },
}

export default { rules: { imports } }
