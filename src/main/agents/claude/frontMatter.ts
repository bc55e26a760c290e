import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { parse } from 'yaml'

/** The fields at the head of a Markdown file; none when there is no head, or when it can't be read. */
export function readFrontMatter(text: string): JsonRecord {
  const head = /^---\r?\n([\s\S]*?)\r?\n---/.exec(text)?.[1]
  if (!head) return {}
  try {
    const fields: unknown = parse(head)
    return isRecord(fields) ? fields : {}
  } catch {
    return {} // Claude Code can't read it either.
  }
}
