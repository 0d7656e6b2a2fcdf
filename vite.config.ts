import { defineConfig } from 'vite'
import vue from '@vitejs/plugin-vue'
import vuetify from 'vite-plugin-vuetify'
import { usedIcons } from './fonts/usedIcons.js'

/** The page of every editor window. */
export default defineConfig({
  root: 'page',
  publicDir: '../dist/public',
  plugins: [vue(), vuetify(), usedIcons()],
  build: {
    outDir: '../dist/page',
    emptyOutDir: false, // bin/build.js clears it
    target: 'chrome120',
    chunkSizeWarningLimit: 4000,
    rolldownOptions: { checks: { pluginTimings: false } },
  },
})
