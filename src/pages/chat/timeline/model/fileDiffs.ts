/*
 * Turns what a tool call changes into rows of added, removed and unchanged lines. Replaced texts
 * are compared line by line and long unchanged stretches shortened; patches are read by their hunk
 * headers, which give real line numbers. Once a call has a result with a patch, that patch
 * replaces the comparison. Diffs are kept per descriptor or result object, and the word comparison
 * works on finished rows, which also serve as the keys of its answer.
 */
import type { SessionMessage } from '@marnu/maker-shared/sessionRecords'
import type { FileChange, ToolDescriptor } from '@marnu/maker-shared/toolCalls/toolDescriptors'
import { diffLines, diffWordsWithSpace } from 'diff'
import { readToolCall, type ToolCall } from './toolCalls'

export interface DiffRow {
  readonly type: 'add' | 'del' | 'ctx' | 'gap'
  readonly text: string
  /** The line's number in the file, where it is known. */
  readonly lineNumber?: number
  /** How many lines a gap leaves out, where it is known. */
  readonly skipped?: number
}

export interface FileDiff {
  readonly path: string
  readonly action: 'edit' | 'write' | 'delete' | 'move'
  readonly movePath?: string
  readonly added: number
  readonly removed: number
  readonly rows: readonly DiffRow[]
}

/**
 * Keyed by the object itself, so an entry goes when its descriptor does, and an equal but new
 * descriptor is read again.
 */
const known = new WeakMap<ToolDescriptor, readonly FileDiff[]>()

/** What a tool call changes, file by file. */
export function fileDiffs(descriptor: ToolDescriptor): readonly FileDiff[] {
  const cached = known.get(descriptor)
  if (cached) return cached
  const diffs = readDiffs(descriptor)
  known.set(descriptor, diffs)
  return diffs
}

/**
 * Keyed by the result, since that is where the patch comes from; a new result object is read
 * afresh.
 */
const patched = new WeakMap<SessionMessage, readonly FileDiff[]>()

/** The same for a call that was made. Its result can tell where in the file the lines are. */
export function toolCallDiffs({ message, result }: ToolCall): readonly FileDiff[] {
  const diffs = fileDiffs(readToolCall(message).descriptor)
  const patch = result?.agentMeta?.filePatch
  const [diff, ...others] = diffs
  // The patch names no file here, so it is used only when the call changes exactly one.
  if (!result || typeof patch !== 'string' || !diff || others.length) return diffs
  const cached = patched.get(result)
  if (cached) return cached
  // Counts are taken anew from the patch's rows, while path and action stay those of the call.
  const placed = [fileDiff(diff.path, diff.action, patchRows(patch))]
  patched.set(result, placed)
  return placed
}

function readDiffs(descriptor: ToolDescriptor): readonly FileDiff[] {
  if (descriptor.kind === 'fileChange') return descriptor.changes.map(changeDiff)
  if (descriptor.kind !== 'file' || descriptor.action === 'read') return []
  // A gap parts separate edits. It has no `skipped`, as the distance between them is unknown.
  const rows = descriptor.edits.flatMap(({ oldText, newText }, index) => [
    ...(index > 0 ? [{ type: 'gap', text: '' } as const] : []),
    ...textRows(oldText, newText),
  ])
  return [fileDiff(descriptor.filePath, descriptor.action, rows)]
}

function changeDiff({ action, path, movePath, diff }: FileChange): FileDiff {
  // The header may stand on any line, since a patch can begin with lines about its files.
  const isPatch = /^@@/m.test(diff)
  const type = action === 'delete' ? 'del' : 'add'
  // An added or deleted file without hunk headers comes as its plain text, so each line is one
  // row. Other changes go through the patch reader, which yields no rows without a header.
  const rows = isPatch || (action !== 'add' && action !== 'delete') ? patchRows(diff) : wholeFile(diff, type)
  const kind = action === 'add' ? 'write' : action === 'delete' || action === 'move' ? action : 'edit'
  // `movePath` is left out altogether when there is none.
  return { ...fileDiff(path, kind, rows), ...(movePath && { movePath }) }
}

function fileDiff(path: string, action: FileDiff['action'], rows: readonly DiffRow[]): FileDiff {
  const count = (type: DiffRow['type']) => rows.reduce((sum, row) => (row.type === type ? sum + 1 : sum), 0)
  return { path, action, added: count('add'), removed: count('del'), rows }
}

const CONTEXT = 3
const MAX_EDIT_LENGTH = 3000

function textRows(oldText: string, newText: string): readonly DiffRow[] {
  // With one side empty there is nothing to compare. If both are empty, there are no rows.
  if (!oldText) return wholeFile(newText, 'add')
  if (!newText) return wholeFile(oldText, 'del')
  // Texts without anything in common would take very long to compare.
  const parts = diffLines(withEnd(oldText), withEnd(newText), { maxEditLength: MAX_EDIT_LENGTH })
  // The comparison gives up beyond the maximum edit length and returns nothing; the old text is
  // then shown as removed and the new one as added.
  if (!parts) return [...wholeFile(oldText, 'del'), ...wholeFile(newText, 'add')]
  return parts.flatMap((part, index): readonly DiffRow[] => {
    const type = part.added ? 'add' : part.removed ? 'del' : 'ctx'
    const rows = lines(part.value).map((text) => ({ type, text }) as const)
    if (type !== 'ctx') return rows
    // Context is kept only beside a change: nothing before it at the start of the text, nothing
    // after it at the end.
    const before = index === 0 ? 0 : CONTEXT
    const after = index === parts.length - 1 ? 0 : CONTEXT
    // A gap row takes a line itself, so it must hide at least two. Between two changes 7 unchanged
    // lines stay whole, while 20 become 3, a gap of 14 and 3.
    if (rows.length <= before + after + 1) return rows
    // slice(-0) would return all rows, hence the check.
    const tail = after ? rows.slice(-after) : []
    return [
      ...rows.slice(0, before),
      ...(before && after ? [{ type: 'gap', text: '', skipped: rows.length - before - after } as const] : []),
      ...tail,
    ]
  })
}

function patchRows(patch: string): readonly DiffRow[] {
  const rows: DiffRow[] = []
  // While both counters are zero no header has been read, and lines such as "--- a.ts" are passed
  // over instead of counting as removed.
  let oldLine = 0
  let newLine = 0
  for (const line of lines(patch)) {
    const hunk = /^@@ -(\d+)(?:,\d+)? \+(\d+)/.exec(line)
    if (hunk) {
      // `newLine` is the line after the last hunk. If that is 6 and the next hunk starts at 41, 35
      // lines are left out.
      if (rows.length) rows.push({ type: 'gap', text: '', skipped: Number(hunk[2]) - newLine })
      oldLine = Number(hunk[1])
      newLine = Number(hunk[2])
    } else if (oldLine || newLine) {
      const text = line.slice(1)
      if (line.startsWith('+')) rows.push({ type: 'add', text, lineNumber: newLine++ })
      else if (line.startsWith('-')) rows.push({ type: 'del', text, lineNumber: oldLine++ })
      else if (!line.startsWith('\\')) {
        // An unchanged line stands in both files. It shows its number in the new one, and both
        // counters move on.
        rows.push({ type: 'ctx', text, lineNumber: newLine++ })
        oldLine++
      }
    }
  }
  return rows
}

function wholeFile(text: string, type: 'add' | 'del'): readonly DiffRow[] {
  return lines(text).map((line, index) => ({ type, text: line, lineNumber: index + 1 }))
}

/** Pieces of a line; `changed` ones differ from the line that it replaces or that replaces it. */
export type WordPiece = readonly [text: string, changed: boolean]

/** Finds what changed within lines that were replaced one by one. */
export function wordChanges(rows: readonly DiffRow[]): ReadonlyMap<DiffRow, readonly WordPiece[]> {
  const pieces = new Map<DiffRow, readonly WordPiece[]>()
  for (let i = 0; i < rows.length; i++) {
    // Takes a run of removed lines and the added run right behind it; either may be empty.
    const removed = runFrom(rows, i, 'del')
    const added = runFrom(rows, i + removed.length, 'add')
    if (!removed.length) continue
    // Jumps to the last row of the pair, as the loop adds one more.
    i += removed.length + added.length - 1
    // Lines are paired by position, which needs equally many on both sides. Long runs are left
    // unmarked.
    if (removed.length !== added.length || removed.length > 40) continue
    for (const [index, old] of removed.entries()) {
      const now = added[index]
      if (!now || old.text.length + now.text.length > 600) continue
      const parts = diffWordsWithSpace(old.text, now.text)
      // Counts the characters in common, without outer spaces. They must make up 40% of the longer
      // line: "let x = 1" and "let x = 2" share 7 of 9, and 7 * 2.5 is more than 9.
      const same = parts.reduce((sum, part) => (part.added || part.removed ? sum : sum + part.value.trim().length), 0)
      // Lines with little in common are easier to read as a whole.
      if (same * 2.5 < Math.max(old.text.trim().length, now.text.trim().length)) continue
      // Each line leaves out the other's parts, so its pieces joined give its own text again.
      pieces.set(
        old,
        parts.flatMap((part): readonly WordPiece[] => (part.added ? [] : [[part.value, part.removed]])),
      )
      pieces.set(
        now,
        parts.flatMap((part): readonly WordPiece[] => (part.removed ? [] : [[part.value, part.added]])),
      )
    }
  }
  return pieces
}

function runFrom(rows: readonly DiffRow[], start: number, type: DiffRow['type']): readonly DiffRow[] {
  let end = start
  // Past the last row the type is undefined, which ends the run.
  while (rows[end]?.type === type) end++
  return rows.slice(start, end)
}

function lines(text: string): readonly string[] {
  // The final line break goes first, or "a\n" would give an empty second line. Empty text has no
  // lines at all.
  return text ? text.replace(/\r?\n$/, '').split(/\r?\n/) : []
}

function withEnd(text: string): string {
  // Without this, a last line would count as changed merely because one text ends with a line
  // break and the other does not.
  return text.endsWith('\n') ? text : `${text}\n`
}
