// The first script of the page: the host must be there already.
window.hostWasThere = typeof window.__tovuHost === 'object'
