import { baseName } from '@marnu/maker-shared/paths'

export type LinkTargetClass = 'external' | 'directory' | 'image-local' | 'model-local' | 'text-local'

export interface PathLocation {
  readonly href: string
  readonly line?: number
  readonly column?: number
  /** A heading in the file, as links name it. */
  readonly heading?: string
}

/** Not the line behind a file's name, and not the letter of a drive. */
const SCHEME = /^[a-z][a-z\d+.-]+:(?!\d|$)/i
const DRIVE = /^[a-z]:[\\/]/i
const IMAGE = /\.(png|jpe?g|gif|webp|avif|bmp|svg|ico)$/i
const MODEL = /\.(glb|gltf|obj|stl|fbx|usdz)$/i
const TEXT =
  /\.(?:[cm]?[jt]sx?|json[c5l]?|md|mdx|txt|log|csv|tsv|ya?ml|toml|ini|env|conf|lock|xml|html?|css|s[ac]ss|less|vue|svelte|py|pyi|ipynb|rb|go|rs|java|kts?|swift|c|cc|cpp|cxx|h|hh|hpp|m|mm|cs|php|pl|lua|r|jl|dart|ex|exs|erl|hs|scala|clj|sql|graphql|proto|tf|sh|bash|zsh|fish|ps1|bat|gradle|cmake|mk|diff|patch)$/i
const DOCUMENT =
  /\.(?:pdf|docx?|xlsx?|pptx?|od[tsp]|rtf|epub|zip|tar|t?gz|7z|mp[34]|m4a|wav|webm|mov|sqlite|db|parquet|wasm|woff2?)$/i
const KNOWN_FILE = /^(Makefile|Dockerfile|README|LICENSE|CHANGELOG|Gemfile|Cargo\.lock|\.gitignore|\.env[\w.]*)$/

/** Splits "src/app.ts:12:3" into the path and its place. */
export function parsePathLocation(reference: string): PathLocation {
  const text = reference.trim()
  if (SCHEME.test(text) && !/^file:\/\//i.test(text)) return { href: text }
  const match = /^(.+?)(?::(\d+))?:(\d+)(?:-(\d+))?$/.exec(text)
  if (!match) return { href: text }
  const [, href = '', first, last = '', rangeEnd] = match
  const line = Number(first ?? last)
  const column = first === undefined ? undefined : Number(last)
  const isPlace = (one: number) => Number.isSafeInteger(one) && one > 0
  const isRange =
    rangeEnd === undefined || (first === undefined && isPlace(Number(rangeEnd)) && Number(rangeEnd) >= line)
  if (!isPlace(line) || !isRange || (column !== undefined && !isPlace(column))) return { href: text }
  return { href, line, ...(column !== undefined && { column }) }
}

/** The place that a link names: "guide.md#install" is a heading, "app.ts#L12" a line. */
export function parseLinkLocation(href: string): PathLocation {
  const [, path = href, fragment = ''] = /^([^#]+)#([^#/\\]*)$/.exec(href) ?? []
  const line = /^L(\d+)/i.exec(fragment)?.[1]
  const location = parsePathLocation(line ? `${path}:${line}` : path)
  return fragment && !line ? { ...location, heading: decode(fragment) } : location
}

export function classifyLinkTarget(address: string): LinkTargetClass {
  if (!address || address.startsWith('#') || (SCHEME.test(address) && !/^file:\/\//i.test(address))) return 'external'
  const path = address.replace(/^file:\/\//i, '')
  if (!/[\\/]/.test(path) && !isFileName(path)) return 'external'
  if (/[\\/]$/.test(path)) return 'directory'
  if (!/\../.test(baseName(path))) return isFileName(baseName(path)) ? 'text-local' : 'directory'
  if (IMAGE.test(path)) return 'image-local'
  return MODEL.test(path) ? 'model-local' : 'text-local'
}

/** The place that inline code may name: a file of a known kind, or a way through folders. Whether it is there, the host knows. */
export function classifyInlineCodeReference(code: string): PathLocation | undefined {
  if (!code || code !== code.trim() || code.length > 300 || /[\n\t*?<>|"'`$={}()]/.test(code)) return undefined
  const location = parsePathLocation(code)
  if (SCHEME.test(location.href)) return undefined
  const isWay = /[\\/]/.test(location.href) && !/\s/.test(location.href)
  return isWay || isFileName(baseName(location.href)) ? location : undefined
}

/** The path on this computer that a link names. */
export function resolveLocalPath(href: string, workingDir: string): string {
  return absolutePath(decode(href.replace(/^file:\/\//i, '').replace(/^\/(?=[a-z]:[\\/])/i, '')), workingDir)
}

/** The path as seen from the working directory, with its "." and ".." worked out. */
export function absolutePath(path: string, workingDir: string): string {
  const full = /^[\\/]/.test(path) || DRIVE.test(path) ? path : `${workingDir.replace(/(?<![\\/])[\\/]+$/, '')}/${path}`
  const parts: string[] = []
  for (const part of full.split(/[\\/]/)) {
    if (part === '..') parts.pop()
    else if (part && part !== '.') parts.push(part)
  }
  return (DRIVE.test(full) ? '' : '/') + parts.join('/')
}

function isFileName(name: string): boolean {
  return [TEXT, IMAGE, MODEL, DOCUMENT, KNOWN_FILE].some((kind) => kind.test(name))
}

function decode(path: string): string {
  try {
    return decodeURIComponent(path)
  } catch {
    return path
  }
}
