/*
 * The shell is imported dynamically, as a static import would load before the build.
 */
import { build } from './build.js'
import { setUp } from './setup.js'

setUp()
await build()
await import('../dist/node/shell.js')
