import { defineConfig } from 'vite'

/**
 * The two processes beside the browser. Packages are part of the bundles, since reading hundreds of small files
 * holds up the start; those that bring binary files of their own load from node_modules.
 */
export default defineConfig({
  publicDir: false,
  ssr: { noExternal: true, external: ['better-sqlite3', '@echogarden/rnnoise-wasm'] },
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
        previewThread: 'cloud/files/previewThread.ts',
      },
      output: { entryFileNames: '[name].js', chunkFileNames: 'chunks/[name]-[hash].js' },
    },
  },
})
