/** Globals of an application window. The first is for the page; the others join the two ends. */
export const pageHostName = '__tovuHost'
export const reachName = '__tovuReach'
export const sendName = '__tovuSend'

/** The constant names of the loopback server, whatever its port. */
export const appHost = 'app.localhost'
export const mediaHost = 'media.localhost'
export const foreignHost = 'animate.localhost'
export const appOrigin = `http://${appHost}`
