/*
 * A build plugin that replaces the icon stylesheet with one holding only the icons named in the
 * sources. It gathers the names, keeps their rules, cuts the font down to the matching characters
 * and embeds it in the stylesheet as a data URL.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import subsetFont from 'subset-font'

const root = resolve(import.meta.dirname, '..')
const icons = join(root, 'node_modules/@mdi/font')
const sources = ['editor', 'page', 'node_modules/vuetify/lib/iconsets/mdi.js']

/** Of the 7,000 icons the page takes along those that its sources name: all of them hold up its start. */
export function usedIcons() {
  return {
    name: 'used-icons',
    apply: 'build',
    enforce: 'pre',
    // Undefined leaves any other file to the usual loading.
    load: id => (id.endsWith('/materialdesignicons.css') ? stylesheet() : undefined),
  }
}

async function stylesheet() {
  const named = new Set(sources.flatMap(path => textsIn(join(root, path))).flatMap(iconNames))
  const letters = []
  const all = readFileSync(join(icons, 'css/materialdesignicons.css'), 'utf8')
  // Filters the rules and collects characters in one pass: a kept rule with the content "\F0001"
  // adds the character with code point 0xF0001 for the font.
  const used = all.replace(/\.(mdi-[\w-]+)::before {\s*content: "\\(\w+)";\s*}\s*/g, (rule, name, code) => {
    if (!named.has(name)) return ''
    letters.push(String.fromCodePoint(parseInt(code, 16)))
    return rule
  })
  // A name without a rule, such as a misspelt one, stops the build.
  const unknown = [...named].filter(name => !used.includes(`.${name}:`))
  if (unknown.length > 0) throw new Error(`There is no icon ${unknown.join(', ')}.`)

  const everyLetter = readFileSync(join(icons, 'fonts/materialdesignicons-webfont.ttf'))
  const font = await subsetFont(everyLetter, letters.join(''), { targetFormat: 'truetype' }) // needs no unpacking
  const source = `src: url("data:font/ttf;base64,${font.toString('base64')}") format("truetype");`
  return used.replace(/src: url[^;]+;\s*src: url[^;]+;/, source)
}

const iconNames = text => text.match(/\bmdi-[a-z\d-]+/g) ?? []

function textsIn(path) {
  // Test files are skipped, so icons named only there are not included.
  if (/\.(vue|ts|js|css)$/.test(path)) return path.includes('.test.') ? [] : [readFileSync(path, 'utf8')]
  // Any other name with a dot is passed over; what remains is read as a folder.
  if (path.includes('.')) return []
  return readdirSync(path).flatMap(name => textsIn(join(path, name)))
}
