const addresses = new Map<string, string>()

/** A short address for a picture whose address holds all of it: the browser reads that again whenever it is set. */
export function shortAddress(dataUrl: string): string {
  const known = addresses.get(dataUrl)
  if (known) return known
  const [type = '', data = ''] = dataUrl.replace(/^data:/, '').split(';base64,')
  const bytes = Uint8Array.from(atob(data), letter => letter.charCodeAt(0))
  const address = URL.createObjectURL(new Blob([bytes], { type }))
  addresses.set(dataUrl, address)
  return address
}
