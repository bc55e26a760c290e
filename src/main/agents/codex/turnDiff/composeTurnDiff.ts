import { splitGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { createCanonicalTurnDiffHunks, lacksLineEnd, parseTurnDiffHunk, type TurnDiffHunk } from './hunks'

export interface ComposedTurnDiff {
  readonly diff: string
  /** False: a file was changed in ways that don't add up. */
  readonly complete: boolean
}

/** One diff of several that were made one after the other, with each file once. */
export function composeTurnDiff(diffs: readonly string[]): ComposedTurnDiff {
  const files = new Map<string, string[]>()
  for (const block of diffs.flatMap(splitGitDiffs)) {
    const [key = ''] = block.split('\n', 1)
    const known = files.get(key)
    if (known) known.push(block)
    else files.set(key, [block])
  }
  const composed = [...files.values()].map(composeTurnDiffBlocks)
  return { diff: composed.map(({ diff }) => diff).join(''), complete: composed.every(({ complete }) => complete) }
}

/** Where the changes of a file don't fit each other, the last ones count. */
function composeTurnDiffBlocks([first = '', ...others]: readonly string[]): ComposedTurnDiff {
  let [diff, complete] = [first, true]
  for (const next of others) {
    const both = diff ? joinBlocks(diff, next) : next
    if (both === undefined) complete = false
    diff = both ?? next
  }
  return { diff: !diff || diff.endsWith('\n') ? diff : `${diff}\n`, complete }
}

/** Header lines that say more than whether the file is there. */
const UNUSUAL = /^(?:rename|copy|similarity|old mode|new mode|Binary files|GIT binary)/

/** Empty when all is as it was; nothing when the changes don't fit each other. */
function joinBlocks(first: string, second: string): string | undefined {
  const earlier = readBlock(first)
  const later = readBlock(second)
  if (!earlier || !later) return undefined
  const header = joinHeaders(earlier.header, later.header)
  const hunks = joinHunks(earlier.hunks, later.hunks)
  // An empty file that has come or gone has no hunk to tell of it.
  if (!hunks?.length) return header.length > UNCHANGED_LINES ? undefined : hunks && ''
  return [...header, ...hunks, ''].join('\n')
}

function readBlock(text: string) {
  const [head = '', ...pieces] = text.split(/\n(?=@@ )/)
  const header = head.trimEnd().split('\n')
  const hunks = pieces.flatMap((piece) => parseTurnDiffHunk(piece) ?? [])
  const isUsual = pieces.length > 0 && hunks.length === pieces.length && !header.some((line) => UNUSUAL.test(line))
  return isUsual ? { header, hunks } : undefined
}

/** Of a header that says neither that the file is new nor that it is gone. */
const UNCHANGED_LINES = 3

function joinHeaders(first: readonly string[], second: readonly string[]): readonly string[] {
  const from = first.find((line) => line.startsWith('--- ')) ?? ''
  const to = second.find((line) => line.startsWith('+++ ')) ?? ''
  const isThere = { before: from !== '--- /dev/null', after: to !== '+++ /dev/null' }
  const mode = isThere.before
    ? !isThere.after && second.find((line) => line.startsWith('deleted file mode '))
    : isThere.after && first.find((line) => line.startsWith('new file mode '))
  return [first[0], mode, from, to].filter((line) => typeof line === 'string')
}

/** Lines of the file between the two changes, counted from 1, and what stands in their place. */
interface Change {
  readonly isEarlier: boolean
  readonly from: number
  readonly to: number
  readonly known: readonly string[]
  readonly others: readonly string[]
}

function joinHunks(first: readonly TurnDiffHunk[], second: readonly TurnDiffHunk[]): string[] | undefined {
  if ([...first, ...second].some(lacksLineEnd)) return undefined
  const changes = [
    ...first.map((hunk) => changeOf(true, hunk.newStart, hunk.newLines, hunk.oldLines)),
    ...second.map((hunk) => changeOf(false, hunk.oldStart, hunk.oldLines, hunk.newLines)),
  ].toSorted((a, b) => a.from - b.from || Number(b.isEarlier) - Number(a.isEarlier))
  const hunks: string[] = []
  /** How far the lines behind have moved on each side. */
  const shift = { old: 0, new: 0 }
  while (changes.length) {
    const group = takeConnected(changes)
    const from = group[0]?.from ?? 1
    const between = linesBetween(group, from)
    if (!between) return undefined
    const old = replaceLines(between, group, from, true)
    const next = replaceLines(between, group, from, false)
    const joined = createCanonicalTurnDiffHunks(old, next, from + shift.old, from + shift.new)
    if (!joined) return undefined
    hunks.push(...joined)
    shift.old += old.length - between.length
    shift.new += next.length - between.length
  }
  return hunks
}

function changeOf(isEarlier: boolean, start: number, known: readonly string[], others: readonly string[]): Change {
  const from = known.length ? start : start + 1
  return { isEarlier, from, to: from + known.length, known, others }
}

/** Those that overlap or touch belong together. */
function takeConnected(changes: Change[]): readonly Change[] {
  let end = changes[0]?.to ?? 0
  let count = 0
  for (const { from, to } of changes) {
    if (from > end) break
    end = Math.max(end, to)
    count++
  }
  return changes.splice(0, count)
}

function linesBetween(group: readonly Change[], from: number): readonly string[] | undefined {
  const lines: string[] = []
  for (const change of group) {
    for (const [index, line] of change.known.entries()) {
      const at = change.from - from + index
      if (lines[at] !== undefined && lines[at] !== line) return undefined
      lines[at] = line
    }
  }
  return lines
}

function replaceLines(
  between: readonly string[],
  group: readonly Change[],
  start: number,
  isEarlier: boolean,
): readonly string[] {
  const lines = [...between]
  for (const change of group.filter((one) => one.isEarlier === isEarlier).toReversed()) {
    lines.splice(change.from - start, change.known.length, ...change.others)
  }
  return lines
}
