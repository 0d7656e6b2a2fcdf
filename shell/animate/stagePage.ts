/**
 * The page in which the editor's stage plays an animation: it waits for one document and becomes it. Served from the
 * origin of foreign documents, it can reach nothing of the editor.
 */
export const stagePage = `<!doctype html><meta charset="utf-8"><script>
addEventListener('message', function (event) {
  if (event.source !== parent || !event.data || typeof event.data.html !== 'string') return
  document.open()
  document.write(event.data.html)
  document.close()
}, { once: true })
</script>`
