/*
 * Colours code with Shiki and fetches the library, the themes and the grammars only on demand. The
 * first `highlight` of a text within the limit builds a highlighter, which later calls share and
 * extend by the grammars they need. When the text is too long or a step fails, the same code comes
 * back escaped but uncoloured, so callers get HTML either way.
 */
import type { HighlighterCore, LanguageRegistration } from 'shiki/core'

/**
 * An import that hasn't been called yet; its promise goes straight to `loadLanguage`.
 */
type Grammar = () => Promise<{ default: LanguageRegistration[] }>

/** Each grammar is a file of its own, fetched when the first file needs it. */
const grammars: Record<string, Grammar> = {
  // The paths are spelled out because bundlers need literal ones to split off a chunk for each.
  typescript: () => import('shiki/dist/langs/typescript.mjs'),
  tsx: () => import('shiki/dist/langs/tsx.mjs'),
  javascript: () => import('shiki/dist/langs/javascript.mjs'),
  jsx: () => import('shiki/dist/langs/jsx.mjs'),
  vue: () => import('shiki/dist/langs/vue.mjs'),
  python: () => import('shiki/dist/langs/python.mjs'),
  ruby: () => import('shiki/dist/langs/ruby.mjs'),
  go: () => import('shiki/dist/langs/go.mjs'),
  rust: () => import('shiki/dist/langs/rust.mjs'),
  java: () => import('shiki/dist/langs/java.mjs'),
  c: () => import('shiki/dist/langs/c.mjs'),
  cpp: () => import('shiki/dist/langs/cpp.mjs'),
  csharp: () => import('shiki/dist/langs/csharp.mjs'),
  php: () => import('shiki/dist/langs/php.mjs'),
  swift: () => import('shiki/dist/langs/swift.mjs'),
  kotlin: () => import('shiki/dist/langs/kotlin.mjs'),
  bash: () => import('shiki/dist/langs/bash.mjs'),
  sql: () => import('shiki/dist/langs/sql.mjs'),
  scss: () => import('shiki/dist/langs/scss.mjs'),
  css: () => import('shiki/dist/langs/css.mjs'),
  less: () => import('shiki/dist/langs/less.mjs'),
  sass: () => import('shiki/dist/langs/sass.mjs'),
  json: () => import('shiki/dist/langs/json.mjs'),
  xml: () => import('shiki/dist/langs/xml.mjs'),
  html: () => import('shiki/dist/langs/html.mjs'),
  yaml: () => import('shiki/dist/langs/yaml.mjs'),
  toml: () => import('shiki/dist/langs/toml.mjs'),
  markdown: () => import('shiki/dist/langs/markdown.mjs'),
  ini: () => import('shiki/dist/langs/ini.mjs'),
}

/**
 * `codeToHtml` finds themes by these names, so they must match the two modules that
 * `createHighlighter` loads.
 */
const themes = { light: 'github-light', dark: 'github-dark' }

/** Colouring goes through every letter; a longer text would hold up the page. */
const MOST_COLOURED = 256 * 1024

async function createHighlighter(): Promise<HighlighterCore> {
  const [{ createHighlighterCore }, { createJavaScriptRegexEngine }, light, dark] = await Promise.all([
    import('shiki/core'),
    import('shiki/engine/javascript'), // the page may run no WebAssembly
    import('shiki/dist/themes/github-light.mjs'),
    import('shiki/dist/themes/github-dark.mjs'),
  ])
  // With `forgiving`, a pattern that JavaScript can't express is skipped instead of throwing; such
  // a grammar colours a little less.
  return createHighlighterCore({
    themes: [light, dark],
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  })
}

/** Turns code into HTML that carries the colours of both themes. One for each view, which disposes of it. */
export function useCodeHighlighter() {
  // Holds the promise, not the finished highlighter, so that two calls at the same moment don't
  // build two.
  let highlighter: Promise<HighlighterCore> | null = null

  return {
    async highlight(code: string, language: string): Promise<string> {
      // A text of 262,144 UTF-16 units is still coloured; one unit more returns here, before Shiki
      // is even fetched.
      if (code.length > MOST_COLOURED) return plainCode(code)
      try {
        highlighter ??= createHighlighter()
        const ready = await highlighter
        const grammar = grammars[language]
        // A language without a grammar here loads nothing and is rendered below as 'text', which
        // Shiki knows by itself.
        if (grammar && !ready.getLoadedLanguages().includes(language)) await ready.loadLanguage(grammar())
        // With `defaultColor: false` both themes are written as CSS variables, so the page's
        // styles have to pick one.
        return ready.codeToHtml(code, { lang: grammar ? language : 'text', themes, defaultColor: false })
      } catch {
        return plainCode(code)
      }
    },
    // Before the first highlighting there is nothing to dispose of; a highlighter still being
    // built is disposed of once it is ready.
    dispose: () => void highlighter?.then(ready => ready.dispose()).catch(() => undefined),
  }
}

function plainCode(code: string): string {
  // The ampersand goes first, or the one in a fresh `&lt;` would be escaped again to `&amp;lt;`.
  const escaped = code.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;')
  return `<pre class="shiki"><code>${escaped}</code></pre>`
}
