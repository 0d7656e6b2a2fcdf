import { lstatSync, readFileSync, readlinkSync } from 'node:fs'
import { userInfo } from 'node:os'
import { basename, dirname, join, resolve } from 'node:path'

/**
 * The snap that a program is, links to, or starts, as Ubuntu's `chromium-browser` does.
 *
 * @param {string} program
 * @returns {string | null}
 */
export function snapBehind(program) {
  if (process.platform !== 'linux') return null
  const named = snapIn(program)
  if (named) return named
  const file = lstatSync(program)
  if (file.isSymbolicLink()) return snapBehind(resolve(dirname(program), readlinkSync(program)))
  const mayBeScript = file.size < 10_000
  return mayBeScript ? snapIn(readFileSync(program, 'latin1')) : null
}

/** @param {string} text */
const snapIn = text => /[\w./-]*\/snap\/bin\/[\w-]+/.exec(text)?.[0] ?? null

/**
 * The folder in which a program may write that is a snap; null for any other program. Temporary folders of others and
 * what is hidden in the home are closed to it. HOME changes nothing of this.
 *
 * @param {string} program
 * @returns {string | null}
 */
export function snapFolder(program) {
  const snap = snapBehind(program)
  return snap && join(userInfo().homedir, 'snap', basename(snap), 'common')
}

/**
 * Has bash run a program over pipes. Node joins a child by sockets, and snaps are cut off from those; what a shell joins
 * programs by reaches them. The first helper stays until the program ends, whatever becomes of us, and holds on to the
 * listener in its place.
 */
export const overPipes =
  'exec "$0" "$@" 2> >({ cat >&2; exec cat >/dev/null; } 3<&- 4>&-) 3< <(exec cat <&3 2>&- 4>&-) 4> >(exec cat >&4 2>&- 3<&-)'
