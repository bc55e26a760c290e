/*
 * Turns Markdown tables into fenced blocks of padded text; a line with a bar above a rule of
 * dashes begins one. Lines in code that is fenced already pass unchanged, so a table shown as code
 * is not wrapped twice.
 */
import { FENCE } from './markdownParts'

const isRule = (line: string | undefined) => line !== undefined && /^[ :|-]+$/.test(line) && /-/.test(line)

const beginsTable = (lines: readonly string[], at: number) => lines[at]?.includes('|') && isRule(lines[at + 1])

export function hasTable(markdown: string): boolean {
  const lines = markdown.split('\n')
  return lines.some((_, at) => beginsTable(lines, at))
}

const cellsOf = (line: string): readonly string[] =>
  line
    .trim()
    .replace(/^\||\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => cell.replace(/\*\*|`/g, '').trim())

/** For chats that know no tables: in letters of one width, the columns stand below each other. */
export function tablesAsCode(markdown: string): string {
  const lines = markdown.split('\n')
  const shown: string[] = []
  let fence = ''
  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? ''
    const [, mark = ''] = FENCE.exec(line) ?? []
    if (fence ? mark.startsWith(fence) : mark) fence = fence ? '' : mark
    if (fence || !beginsTable(lines, at)) {
      shown.push(line)
      continue
    }
    const rows = [cellsOf(line)]
    for (at += 2; lines[at]?.includes('|'); at++) rows.push(cellsOf(lines[at] ?? ''))
    // The inner loop stops on the first line after the table, and the outer step forward would
    // skip it.
    at--
    // The header decides how many columns are padded: with a | b above long | c the widths are 4
    // and 1. Further cells stay as they are.
    const widths = (rows[0] ?? []).map((_, column) => Math.max(...rows.map((row) => row[column]?.length ?? 0)))
    const texts = rows.map((row) => row.map((cell, column) => cell.padEnd(widths[column] ?? 0)).join(' | '))
    shown.push('```', ...texts.map((text) => text.trimEnd()), '```')
  }
  return shown.join('\n')
}
