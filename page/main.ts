/*
 * Starts the page of an application window: it builds the shell over the host, marks the platform
 * on the root element and mounts the app. The platform step already uses `window.tovuShell`, so
 * the shell has to come first.
 */
import 'vuetify/styles'
import '@mdi/font/css/materialdesignicons.css'
import './styles/tokens.css'
import './styles/vuetify.css'
import './styles/window.css'
import { createApp } from 'vue'
import { pageHostName } from '../bridge/host'
import { createTovuShell } from '../bridge/tovuShell'
import { dropBrowserHabits } from '../editor/services/browserHabits'
import { keepFocusPlace } from '../editor/services/focusPlace'
import App from './App.vue'
import { finishWrites } from './lastWrites'
import { createInterface } from './vuetify'

// Else the first words and icons appear after the boxes around them.
for (const font of ['1em EdInter', 'bold 1em EdInter', '1em "Material Design Icons"']) {
  // The start does not wait for fonts, and one that fails to load does not stop it.
  void document.fonts.load(font).catch(() => {})
}

const host = window[pageHostName]
if (!host) throw new Error('This page only works in a window of Tovu-Mallo.')
// The shell must get the wrapped host, or its writes would not be counted when the page closes.
window.tovuShell = createTovuShell(finishWrites(host))

const root = document.documentElement
if (navigator.userAgent.includes('Macintosh')) {
  root.classList.add('platform-mac')
  window.tovuShell.onFullscreen(on => root.classList.toggle('is-fullscreen', on))
} else {
  root.classList.add('platform-wco')
}

keepFocusPlace(document)
dropBrowserHabits(document)
createApp(App).use(createInterface()).mount('#app')
