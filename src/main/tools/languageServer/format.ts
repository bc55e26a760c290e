/*
 * Turns answers of the language server into plain text for an agent. Positions arrive counted from
 * zero and leave counted from one, and files inside the working folder are shown relative to it.
 */
import path from 'node:path'
import { fileURLToPath } from 'node:url'
import type { DocumentSymbol, Hover, Location } from './types'

/** In the order of the protocol, which counts from one. */
const SYMBOL_KINDS =
  'File Module Namespace Package Class Method Property Field Constructor Enum Interface Function Variable Constant String Number Boolean Array Object Key Null EnumMember Struct Event Operator TypeParameter'.split(
    ' ',
  )

/**
 * Kind 5 reads index 4 and gives `Class`; 0 or 27 falls outside the list and gives `Symbol`.
 */
export const symbolKindName = (kind: number): string => SYMBOL_KINDS[kind - 1] ?? 'Symbol'

export function formatHover({ contents, range }: Hover): string {
  const parts = Array.isArray(contents) ? contents : [contents]
  const text = parts.map((part) => (typeof part === 'string' ? part : part.value)).join('\n\n')
  if (!range) return text
  return `Hover info at ${range.start.line + 1}:${range.start.character + 1}:\n\n${text}`
}

/** A symbol and all that is in it, a line each. */
export function formatDocumentSymbolHierarchical(symbol: DocumentSymbol, depth = 0): readonly string[] {
  const { name, kind, detail, range, children = [] } = symbol
  const about = `${name} (${symbolKindName(kind)})${detail ? ` ${detail}` : ''}`
  return [
    `${'  '.repeat(depth)}${about} - Line ${range.start.line + 1}`,
    ...children.flatMap((child) => formatDocumentSymbolHierarchical(child, depth + 1)),
  ]
}

/** As editors count, and as short as the folder allows. */
export function formatLocation({ uri, range }: Location, folder: string): string {
  const place = uri.startsWith('file:') ? shorten(fileURLToPath(uri), folder) : uri
  return `${place}:${range.start.line + 1}:${range.start.character + 1}`
}

/**
 * With the folder `/w`, `/w/src/a.ts` becomes `src/a.ts`, while `/x/a.ts` would be `../x/a.ts` and
 * keeps its full path. On Windows a file on another drive has no relative path, so it too stays
 * whole.
 */
function shorten(file: string, folder: string): string {
  const relative = path.relative(folder, file)
  return relative.startsWith('..') || path.isAbsolute(relative) ? file : relative.replaceAll(path.sep, '/')
}
