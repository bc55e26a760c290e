import type { DiffHunk, DiffLine, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import { quoteGitPath } from '@marnu/maker-shared/diffs/gitPaths'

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
  const end = endOfName(path)
  const header = `diff --git ${oldName} ${newName}\n--- ${oldName}${end}\n+++ ${newName}${end}\n`
  return parts.length ? header + parts.join('') : null
}

/** The patch that brings a deleted file back with the chosen lines alone. */
export function returningPatch(
  { path, mode, hunks }: Pick<ReviewFileDiff, 'path' | 'mode' | 'hunks'>,
  selection: LineSelection,
): string | null {
  const lines = hunks.flatMap((hunk) => hunk.lines.filter(({ index }) => selection.get(hunk.index)?.has(index)))
  if (!lines.length) return null
  const newName = quoteGitPath(`b/${path}`)
  const names = `diff --git ${quoteGitPath(`a/${path}`)} ${newName}\nnew file mode ${mode.old ?? '100644'}\n`
  const header = `${names}--- /dev/null\n+++ ${newName}${endOfName(path)}\n@@ -0,0 +1,${lines.length} @@\n`
  return header + lines.map((line) => formatLine({ ...line, type: 'add' })).join('')
}

/** A tab ends a name that has blanks. */
const endOfName = (path: string) => (path.includes(' ') ? '\t' : '')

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
