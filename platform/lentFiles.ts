import { execFile } from 'node:child_process'
import { promisify } from 'node:util'

/** The folder, the loan's number and the name of what was dropped; the rest lies in a dropped folder. */
const lent = /^\/run\/user\/\d+\/doc\/(\w+)\/[^/]+(.*)$/s

/**
 * The lasting path of a dropped file. A browser that sees little of the disk, such as a snap, is lent the file under a
 * path that ends with the session.
 */
export async function lastingPath(path: string): Promise<string> {
  const [, loan, below = ''] = lent.exec(path) ?? []
  if (!loan) return path
  const portal = 'org.freedesktop.portal.Documents'
  const call = ['call', '--session', '--timeout', '3', '--dest', portal]
  const method = ['--object-path', '/org/freedesktop/portal/documents', '--method', `${portal}.Info`, loan]
  const answer = await promisify(execFile)('gdbus', [...call, ...method]).catch(() => null)
  const [, , original] = /^\(b(["'])(.*)\1, /.exec(answer?.stdout ?? '') ?? []
  return original ? unescaped(original) + below : path
}

/** Bytes beyond ASCII are told as octal numbers. */
function unescaped(text: string): string {
  const bytes = text.replace(/\\([0-7]{3}|.)/g, (_, code: string) =>
    code.length === 3 ? String.fromCharCode(parseInt(code, 8)) : code,
  )
  return Buffer.from(bytes, 'latin1').toString()
}
