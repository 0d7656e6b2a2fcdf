/** By their first byte: names and servers are often wrong. */
const types: Readonly<Record<number, string>> = {
  0xff: 'image/jpeg',
  0x89: 'image/png',
  0x47: 'image/gif',
  0x52: 'image/webp',
  0x42: 'image/bmp',
}

/** What kind of picture a file holds; undefined of any other. */
export const pictureType = (file: ArrayBuffer): string | undefined => types[new Uint8Array(file)[0] ?? 0]
