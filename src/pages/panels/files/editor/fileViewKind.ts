/*
 * Chooses how a file is shown from the last part of its path, without reading the content. Names
 * with no extension come first, then Markdown, then RELATED, then CodeMirror's own list; a name
 * that finds no language there is plain text.
 */
import { LanguageDescription } from '@codemirror/language'
import { languages } from '@codemirror/language-data'

export type FileViewKind =
  | { readonly kind: 'markdown' }
  | { readonly kind: 'code'; readonly lang: LanguageDescription }
  | { readonly kind: 'text' }

const MARKDOWN = new Set(['md', 'mdx', 'markdown', 'mdown', 'mkd'])

/** What the editor's own table doesn't know, and the language that reads most like it. */
const RELATED: Readonly<Record<string, string>> = {
  json5: 'JSON',
  jsonc: 'JSON',
  svg: 'XML',
  zsh: 'Shell',
  fish: 'Shell',
  env: 'Properties files',
  conf: 'Properties files',
}

/** How the editor shows a file, by its name alone. */
export function fileViewKind(path: string): FileViewKind {
  const name = path.slice(path.lastIndexOf('/') + 1)
  const lower = name.toLowerCase()
  const dot = lower.lastIndexOf('.')
  const extension = lower.slice(dot + 1)
  // Both `LICENSE` (-1) and `.gitignore` (0) end here: a leading dot starts a name, not an
  // extension.
  if (dot < 1) {
    const lang = lower === 'dockerfile' ? LanguageDescription.matchLanguageName(languages, 'dockerfile') : null
    return lang ? { kind: 'code', lang } : { kind: 'text' }
  }
  if (MARKDOWN.has(extension)) return { kind: 'markdown' }
  const related = RELATED[extension]
  // The lower-case try lets `MAIN.PY` find what `main.py` finds.
  const lang = related
    ? LanguageDescription.matchLanguageName(languages, related)
    : (LanguageDescription.matchFilename(languages, name) ?? LanguageDescription.matchFilename(languages, lower))
  return lang ? { kind: 'code', lang } : { kind: 'text' }
}
