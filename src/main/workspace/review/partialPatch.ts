import type { DiffHunk, DiffLine, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { quoteGitPath } from '@marnu/maker-shared/diffs/gitPaths'
import { staleError } from './writeErrors'

/** Chosen lines: their indices by the index of their hunk. */
export type LineSelection = ReadonlyMap<number, ReadonlySet<number>>

/** Which side of the diff the patch is applied to. With the new one it is applied in reverse. */
export type PatchBase = 'old' | 'new'

/** The patch that holds only the chosen lines, or null when none of them changes anything. */
export function partialPatch(
  { path, hunks }: Pick<ReviewFileDiff, 'path' | 'hunks'>,
  selection: LineSelection,
  base: PatchBase,
): string | null {
  const parts = hunks.flatMap((hunk) => formatHunk(hunk, selection.get(hunk.index) ?? new Set(), base) ?? [])
  const [oldName, newName] = [quoteGitPath(`a/${path}`), quoteGitPath(`b/${path}`)]
  // A tab ends a name that has blanks.
  const end = path.includes(' ') ? '\t' : ''
  const header = `diff --git ${oldName} ${newName}\n--- ${oldName}${end}\n+++ ${newName}${end}\n`
  return parts.length ? header + parts.join('') : null
}

export function formatHunk(hunk: DiffHunk, selected: ReadonlySet<number>, base: PatchBase): string | null {
  const kept = keepLineEnds(hunk.lines.flatMap((line) => includedLine(line, selected.has(line.index), base) ?? []))
  if (!kept.some(({ type }) => type !== 'context')) return null
  const count = (other: DiffLine['type']) => kept.filter(({ type }) => type !== other).length
  const section = hunk.section ? ` ${hunk.section}` : ''
  const header = `@@ -${hunk.oldStart},${count('add')} +${hunk.newStart},${count('delete')} @@${section}\n`
  return header + kept.map(formatLine).join('')
}

type PatchLine = Pick<DiffLine, 'type' | 'content' | 'noTrailingNewLine'>

/** A line that was not chosen stays on the side that the patch is applied to, and doesn't appear on the other. */
function includedLine(line: DiffLine, isSelected: boolean, base: PatchBase): PatchLine | null {
  if (line.type === 'context' || isSelected) return line
  const isOfBase = line.type === (base === 'old' ? 'delete' : 'add')
  return isOfBase ? { ...line, type: 'context' } : null
}

/** A line without a line end that is no longer the last of a side gets one there: it would run into the next. */
function keepLineEnds(lines: readonly PatchLine[]): readonly PatchLine[] {
  const lastOld = lines.findLastIndex(({ type }) => type !== 'add')
  const lastNew = lines.findLastIndex(({ type }) => type !== 'delete')
  return lines.flatMap((line, at): PatchLine | PatchLine[] => {
    if (!line.noTrailingNewLine) return line
    const endsOld = line.type === 'add' || at === lastOld
    const endsNew = line.type === 'delete' || at === lastNew
    if (endsOld && endsNew) return line
    if (line.type !== 'context') return { ...line, noTrailingNewLine: false }
    return [
      { ...line, type: 'delete', noTrailingNewLine: endsOld },
      { ...line, type: 'add', noTrailingNewLine: endsNew },
    ]
  })
}

const SIGNS = { add: '+', delete: '-', context: ' ' } as const

function formatLine({ type, content, noTrailingNewLine }: PatchLine): string {
  return `${SIGNS[type]}${content}\n${noTrailingNewLine ? '\\ No newline at end of file\n' : ''}`
}

/**
 * Finds lines that were chosen while white space was hidden in the diff that shows it. Changes that were hidden are not
 * chosen.
 */
export function mapWhitespaceHiddenStageSelection(
  hidden: readonly DiffHunk[],
  current: readonly DiffHunk[],
  selection: LineSelection,
): LineSelection {
  const places = new Map<string, { readonly hunk: number; readonly line: number }>()
  for (const { index: hunk, lines } of current) {
    for (const line of lines) if (line.selectable) places.set(keyOf(line), { hunk, line: line.index })
  }
  const mapped = new Map<number, Set<number>>()
  for (const { index, lines } of hidden) {
    for (const line of lines) {
      if (!line.selectable || !selection.get(index)?.has(line.index)) continue
      const place = places.get(keyOf(line))
      if (!place) throw staleError('cannot map hidden-whitespace hunk to the current diff')
      mapped.set(place.hunk, (mapped.get(place.hunk) ?? new Set()).add(place.line))
    }
  }
  return mapped
}

function keyOf({ type, content, oldLineNumber, newLineNumber }: DiffLine): string {
  return `${type}:${type === 'add' ? newLineNumber : oldLineNumber}:${content.replace(/\s+/g, '')}`
}
