import { quoteGitPath } from '@marnu/maker-shared/diffs/gitPaths'
import { structuredPatch } from 'diff'

/** A text file at one moment. */
export interface TextFile {
  readonly exists: boolean
  readonly text: string
  /** Null for a file that is not there. */
  readonly mode: number | null
}

const CONTEXT = 3
/** Comparing texts with little in common takes very long. Beyond this many changed lines they are replaced as a whole. */
const MAX_EDIT_LENGTH = 1500

/** The patch that leads from one state of a file to another, as git writes it. Its path is below the working directory. */
export function createCapturedFilePatch(path: string, before: TextFile, now: TextFile): string {
  const [oldName, newName] = [`a/${path}`, `b/${path}`].map(quoteGitPath)
  const hunks = before.text === now.text ? '' : createHunks(before.text, now.text)
  const names = hunks
    ? [`--- ${before.exists ? oldName : '/dev/null'}`, `+++ ${now.exists ? newName : '/dev/null'}`]
    : []
  return `${[`diff --git ${oldName} ${newName}`, ...modeLines(before, now), ...names].join('\n')}\n${hunks}`
}

function modeLines(before: TextFile, now: TextFile): readonly string[] {
  const [old, next] = [gitMode(before.mode), gitMode(now.mode)]
  if (!before.exists) return [`new file mode ${next}`]
  if (!now.exists) return [`deleted file mode ${old}`]
  return old === next ? [] : [`old mode ${old}`, `new mode ${next}`]
}

export const gitMode = (mode: number | null) => (((mode ?? 0) & 0o100) !== 0 ? '100755' : '100644')

function createHunks(before: string, now: string): string {
  const options = { context: CONTEXT, maxEditLength: MAX_EDIT_LENGTH }
  const hunks = structuredPatch('', '', before, now, '', '', options)?.hunks ?? [replaceMiddle(before, now)]
  return hunks
    .map(({ oldStart, oldLines, newStart, newLines, lines }) => {
      // Git counts from the line before when a side has none.
      const old = `${oldLines ? oldStart : oldStart - 1},${oldLines}`
      const next = `${newLines ? newStart : newStart - 1},${newLines}`
      return `@@ -${old} +${next} @@\n${lines.join('\n')}\n`
    })
    .join('')
}

/** One hunk over everything between the lines that both texts begin and end with. */
function replaceMiddle(before: string, now: string) {
  const [old, next] = [linesOf(before), linesOf(now)]
  const shorter = Math.min(old.length, next.length)
  let head = 0
  while (head < shorter && old[head] === next[head]) head++
  let tail = 0
  while (tail < shorter - head && old.at(-1 - tail) === next.at(-1 - tail)) tail++
  const from = Math.max(0, head - CONTEXT)
  const context = Math.min(tail, CONTEXT)
  const middle = (lines: readonly string[]) => lines.slice(head, lines.length - tail)
  const signed = (sign: string, lines: readonly string[]) => lines.flatMap((line) => writeLine(sign, line))
  return {
    oldStart: from + 1,
    oldLines: old.length - tail + context - from,
    newStart: from + 1,
    newLines: next.length - tail + context - from,
    lines: [
      ...signed(' ', old.slice(from, head)),
      ...signed('-', middle(old)),
      ...signed('+', middle(next)),
      ...signed(' ', old.slice(old.length - tail, old.length - tail + context)),
    ],
  }
}

const writeLine = (sign: string, line: string) =>
  line.endsWith('\n') ? [sign + line.slice(0, -1)] : [sign + line, '\\ No newline at end of file']

/** Each with its line feed, which the last one may lack. */
export const linesOf = (text: string): readonly string[] => text.match(/[^\n]*\n|[^\n]+$/g) ?? []
