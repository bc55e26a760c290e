import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse } from 'yaml'
import { errorText } from './errorCode'

export interface FrontMatter {
  readonly frontmatter?: JsonRecord
  /** Why there is one that can't be read. */
  readonly parseError?: string
  /** It was not read: nobody knows what stands there. */
  readonly isTooLong?: boolean
}

/** Already for some ten thousand characters the parser takes seconds, and whoever wrote them can mean it to. */
const MAX_HEAD_CHARS = 16 * 1024

export const UNCLOSED_HEAD = 'the closing line --- is missing'

/** The fields at the head of a Markdown file. Without a head there is neither a result nor an error. */
export function parseFrontmatter(text: string): FrontMatter {
  const head = /^\uFEFF?---[ \t]*\r?\n([\s\S]*?\n)??---/.exec(text)
  if (!head) return /^\uFEFF?---[ \t]*\r?\n/.test(text) ? { parseError: UNCLOSED_HEAD } : {}
  const fields = head[1] ?? ''
  if (fields.length > MAX_HEAD_CHARS) return { isTooLong: true, parseError: 'it is too long' }
  try {
    return toFrontMatter(parse(fields))
  } catch (error) {
    try {
      return toFrontMatter(parse(quoteTexts(fields)))
    } catch {
      return { parseError: errorText(error) }
    }
  }
}

const toFrontMatter = (fields: unknown): FrontMatter => (isRecord(fields) ? { frontmatter: fields } : {})

/** "description: Use it: when needed" is no YAML, but Claude Code takes it as it is meant. */
const quoteTexts = (fields: string) =>
  fields.replace(
    /^([\w-]+):[ \t]+([^\s"'|>[{&*!].*)$/gm,
    (_line, name: string, text: string) => `${name}: ${JSON.stringify(text.trim())}`,
  )

/** The fields at the head of a Markdown file; none when there is no head, or when Claude Code can't read it either. */
export const readFrontMatter = (text: string): JsonRecord => parseFrontmatter(text).frontmatter ?? {}

/** What stands below the head. */
export const textBelowHead = (text: string): string =>
  text.replace(/^\uFEFF?---[ \t]*\r?\n(?:[\s\S]*?\n)??---.*(?:\r?\n|$)/, '')
