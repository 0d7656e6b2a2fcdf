/**
 * Builds a path of the API, as in apiPath`/files/${fileId}`. Ids come from projects that anybody may have written:
 * each stays one part of the path, whatever it holds.
 */
export function apiPath(fixed: TemplateStringsArray, ...ids: string[]): string {
  return String.raw({ raw: fixed }, ...ids.map(onePart))
}

/** Browsers resolve "." and ".." even when they are escaped; no record has such an id. */
const onePart = (id: string) => (/^\.{1,2}$/.test(id) ? '-' : encodeURIComponent(id))
