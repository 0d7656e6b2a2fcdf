import vue from '@vitejs/plugin-vue'
import vuetify from 'vite-plugin-vuetify'
import { defineConfig } from 'vite'

/** The benchmarks as one program for Node. */
export default defineConfig({
  plugins: [vue(), vuetify()],
  publicDir: false,
  build: {
    ssr: true,
    outDir: 'dist/bench',
    emptyOutDir: true,
    target: 'node20',
    minify: false,
    rolldownOptions: { input: { run: 'bench/run.ts' }, output: { entryFileNames: '[name].js' } },
  },
})
