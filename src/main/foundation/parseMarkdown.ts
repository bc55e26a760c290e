import type { Root } from 'mdast'
import remarkCjkFriendly from 'remark-cjk-friendly'
import remarkGfm from 'remark-gfm'
import remarkParse from 'remark-parse'
import { unified } from 'unified'

// Reading Markdown takes a good deal of code: whoever needs this loads it on demand.

const parser = unified().use(remarkParse).use(remarkGfm, { singleTilde: false }).use(remarkCjkFriendly)

/** Levels of quotes and lists that nobody writes: each of them makes the parser slower. */
const DEEP_NESTING = /(?:(?:>|(?:[-*+]|\d+[.)]) )[ \t]*){16,}/g

export interface ParsedMarkdown {
  readonly root: Root
  /** What the places in the tree are counted in. */
  readonly source: string
}

export function parseMarkdown(markdown: string): ParsedMarkdown {
  const source = markdown.replace(DEEP_NESTING, ' ')
  return { root: parser.parse(source), source }
}
