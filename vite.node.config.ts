import { defineConfig } from 'vite'

/** The two processes beside the browser. Packages stay outside the bundles and load from node_modules. */
export default defineConfig({
  publicDir: false,
  build: {
    ssr: true,
    outDir: 'dist/node',
    emptyOutDir: true,
    target: 'node20',
    minify: false,
    sourcemap: true,
    rolldownOptions: {
      input: {
        shell: 'shell/main.ts',
        cloud: 'cloud/main.ts',
        listeningThread: 'cloud/speech/listeningThread.ts',
        voiceThread: 'cloud/speech/voices/voiceThread.ts',
      },
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
})
