import { createRequire } from 'node:module'

// Imported before anything that older versions of Node can't run, as some systems still bring them.
const { engines } = createRequire(import.meta.url)('../package.json')
const [leastMajor, leastMinor] = engines.node.match(/\d+/g).map(Number)
const [major, minor] = process.versions.node.split('.').map(Number)
if (major < leastMajor || (major === leastMajor && minor < leastMinor)) {
  const least = `${leastMajor}.${leastMinor}`
  console.error(
    `Tovu-Mallo needs Node.js ${least} or newer, and this is ${process.versions.node}. Get it from https://nodejs.org.`,
  )
  process.exit(1)
}
