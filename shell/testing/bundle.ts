import { basename, dirname } from 'node:path'
import { build } from 'vite'

/** Builds one of our modules into a file that plain Node or a bare page can load. */
export async function bundle(entry: string, output: string, ssr: boolean): Promise<void> {
  await build({
    configFile: false,
    logLevel: 'silent',
    publicDir: false,
    build: {
      ssr,
      outDir: dirname(output),
      emptyOutDir: false,
      minify: false,
      rolldownOptions: {
        input: entry,
        output: { entryFileNames: basename(output) },
        preserveEntrySignatures: 'strict',
      },
    },
  })
}
