/*
 * Collects the editor's font files from the installed packages into one folder, with their
 * licences and a stylesheet. Each entry of `faces` names a package and a cut, which lead to the
 * source file, and the name it gets in the target. Files that look unchanged are not written
 * again.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'
import { faces } from './faces.js'

const root = resolve(import.meta.dirname, '..')
const packages = join(root, 'node_modules/@expo-google-fonts')

const ruleOf = ({ family, file, weight }) =>
  `@font-face {\n  font-family: ${family};\n  font-weight: ${weight};\n  src: url('./${file}') format('truetype');\n}\n`

/**
 * A missing file counts as -1, which no real size equals, so it is copied.
 */
const sizeOf = path => (existsSync(path) ? statSync(path).size : -1)

function copyWhenChanged(from, to) {
  if (sizeOf(to) !== statSync(from).size) copyFileSync(from, to)
}

function sourceOf({ package: name, cut }) {
  const folder = join(packages, name, cut)
  const file = readdirSync(folder).find(entry => entry.endsWith('.ttf'))
  if (!file) throw new Error(`No font file in ${folder}`)
  return join(folder, file)
}

/** Fills a folder with all faces, their licences and the stylesheet that declares them. */
export function copyFonts(target = join(root, 'dist/public/fonts')) {
  mkdirSync(join(target, 'licences'), { recursive: true })
  for (const face of faces) copyWhenChanged(sourceOf(face), join(target, face.file))
  // Faces can share a package: Inter's two cuts need just one `inter.txt`.
  for (const name of new Set(faces.map(face => face.package))) {
    copyWhenChanged(join(packages, name, 'LICENSE_FONT'), join(target, 'licences', `${name}.txt`))
  }

  const stylesheet = join(target, 'faces.css')
  const rules = faces.map(ruleOf).join('\n')
  if (!existsSync(stylesheet) || readFileSync(stylesheet, 'utf8') !== rules) writeFileSync(stylesheet, rules)
}

// Copies only when run as a script, not when imported; without an argument the default folder
// applies.
if (process.argv[1] === fileURLToPath(import.meta.url)) copyFonts(process.argv[2])
