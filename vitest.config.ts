import vue from '@vitejs/plugin-vue'
import vuetify from 'vite-plugin-vuetify'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { makeFootage, servePage } from './editor/preview/testing/browserCommands.js'
import * as renderCommands from './editor/render/testing/renderCommand.js'
import { testBrowser } from './platform/testing/testBrowser.js'

const browserTests = '**/*.browser.test.ts'
const skipped = ['node_modules', 'dist', browserTests]

/**
 * These tests watch films and windows in real time, which a busy machine can spoil. What is really
 * broken fails twice; the report names what needed its second chance.
 */
const playedLive = 1

/** Newer versions of Node have a storage and a navigator of their own, which would hide those of the page. */
const pageGlobals = ['--no-experimental-webstorage', '--no-experimental-global-navigator'].filter(flag =>
  process.allowedNodeEnvironmentFlags.has(flag),
)

/**
 * The only limits of tests. They are there for what hangs, and nobody waits for them while all is well; so they leave
 * room for a machine that is slow and has other things to do.
 */
const longestTestMs = 15 * 60_000
const patienceMs = 90_000

export default defineConfig({
  plugins: [vue(), vuetify()],
  test: {
    testTimeout: longestTestMs,
    hookTimeout: longestTestMs,
    expect: { poll: { timeout: patienceMs } },
    provide: { patienceMs },
    maxWorkers: '50%', // each starts browsers or FFmpeg, which have threads of their own
    setupFiles: ['./vitest.setup.ts'],
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['{editor,page}/**/*.test.ts'],
          exclude: skipped,
          environment: 'happy-dom',
          execArgv: pageGlobals,
          server: { deps: { inline: ['vuetify'] } },
        },
      },
      {
        extends: true,
        test: {
          name: 'node',
          include: ['{media,platform,shell,bridge,cloud,bin,bench}/**/*.test.ts'],
          exclude: skipped,
          environment: 'node',
        },
      },
      {
        extends: true,
        // Found only while a test runs, they would come with a second copy of Vue.
        optimizeDeps: { include: ['vue', 'vuetify', 'vuetify/components/*', 'vuetify/directives'] },
        test: {
          name: 'browser',
          retry: playedLive,
          include: [browserTests],
          exclude: ['node_modules', 'dist'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({
              launchOptions: {
                executablePath: testBrowser(),
                args: ['--autoplay-policy=no-user-gesture-required'], // as the application starts it
              },
            }),
            instances: [{ browser: 'chromium' }],
            commands: { makeFootage, servePage, ...renderCommands },
          },
        },
      },
      {
        extends: true,
        test: {
          name: 'e2e',
          retry: playedLive,
          include: ['e2e/**/*.test.ts'],
          environment: 'node',
        },
      },
    ],
  },
})
