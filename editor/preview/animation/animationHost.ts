/**
 * The page that plays animations on the stage. The shell serves it from the origin of foreign documents, under
 * their content policy: `animationHostHtml` is all there is to it.
 */
export const animationHostPage = 'http://animate.localhost/stage'

/** Waits for one document from the editor and becomes it. */
export const animationHostHtml = `<!doctype html><meta charset="utf-8"><script>
addEventListener('message', function (event) {
  if (event.source !== parent || !event.data || typeof event.data.html !== 'string') return
  document.open()
  document.write(event.data.html)
  document.close()
}, { once: true })
</script>`
