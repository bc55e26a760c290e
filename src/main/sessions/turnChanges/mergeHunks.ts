import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { applyHunks, textOfLine } from './applyHunks'
import { linesOf } from './filePatch'

/** Lines around a change by which its place is known again. */
const MAX_AROUND = 3

/** Neighbouring lines that go, and what comes for them. */
interface Block {
  readonly gone: readonly string[]
  readonly come: readonly string[]
  /** The lines before, the nearest first, and after. `null` stands for an end of the file. */
  readonly before: readonly (string | null)[]
  readonly after: readonly (string | null)[]
}

/**
 * Like `applyHunks`, but lines beside the changed ones may have changed since: a later turn has added a function below, for
 * example. Null when somebody has changed the same lines, or when more than one place would fit.
 */
export function mergeHunks(text: string, hunks: readonly DiffHunk[], isReversed: boolean): string | null {
  const exact = applyHunks(text, hunks, isReversed)
  if (exact !== null) return exact
  const lines = linesOf(text)
  const result: string[] = []
  let done = 0
  for (const block of hunks.flatMap((hunk) => blocksOf(hunk, isReversed))) {
    const found = findPlace(lines, done, [block, ...slide(block, 'after'), ...slide(block, 'before')])
    if (!found) return null
    result.push(...lines.slice(done, found.place), ...found.come)
    done = found.place + found.gone.length
  }
  return [...result, ...lines.slice(done)].join('')
}

function findPlace(lines: readonly string[], from: number, ways: readonly Block[]) {
  for (const block of ways) {
    const places: number[] = []
    for (let at = from; at <= lines.length - block.gone.length; at++) if (fits(lines, at, block)) places.push(at)
    const [place] = places
    if (place !== undefined) return places.length === 1 ? { ...block, place } : undefined
  }
  return undefined
}

/**
 * Other ways to tell the same change. Where a function was added below another one, a diff can begin with the end of the
 * first one as well as with the beginning of the second.
 */
function slide(block: Block, towards: 'before' | 'after'): readonly Block[] {
  const changed = block.gone.length > 0 ? block.gone : block.come
  if (block.gone.length > 0 && block.come.length > 0) return []
  const isDown = towards === 'after'
  const [next, ...beyond] = block[towards]
  const edge = isDown ? changed[0] : changed.at(-1)
  if (edge === undefined || next !== edge) return []
  const moved = isDown ? [...changed.slice(1), edge] : [edge, ...changed.slice(0, -1)]
  const behind = [edge, ...block[isDown ? 'before' : 'after']]
  const slid = {
    gone: block.gone.length > 0 ? moved : [],
    come: block.come.length > 0 ? moved : [],
    before: isDown ? behind : beyond,
    after: isDown ? beyond : behind,
  }
  return [slid, ...slide(slid, towards)]
}

function blocksOf({ lines }: DiffHunk, isReversed: boolean): readonly Block[] {
  const [gone, come] = isReversed ? (['add', 'delete'] as const) : (['delete', 'add'] as const)
  // Git tells fewer lines around a change only where the file ends.
  const around = (side: readonly DiffLine[]) => {
    const near = side.filter(({ type }) => type !== come).map(textOfLine)
    return near.length < MAX_AROUND ? [...near, null] : near.slice(0, MAX_AROUND)
  }
  const blocks: Block[] = []
  for (let from = 0; from < lines.length; ) {
    let to = from
    while (to < lines.length && lines[to]?.type !== 'context') to++
    const changed = lines.slice(from, to)
    if (changed.length > 0) {
      blocks.push({
        gone: changed.filter(({ type }) => type === gone).map(textOfLine),
        come: changed.filter(({ type }) => type === come).map(textOfLine),
        before: around(lines.slice(0, from).reverse()),
        after: around(lines.slice(to)),
      })
    }
    from = to + 1
  }
  return blocks
}

/** The changed lines have to be there, and all that stood on one side of them, or the next line on both sides. */
function fits(lines: readonly string[], at: number, { gone, before, after }: Block): boolean {
  if (!gone.every((line, index) => lines[at + index] === line)) return false
  const countSame = (side: readonly (string | null)[], lineAt: (distance: number) => string | undefined) => {
    const other = side.findIndex((line, distance) => (lineAt(distance) ?? null) !== line)
    return other < 0 ? side.length : other
  }
  const sameBefore = countSame(before, (distance) => lines[at - 1 - distance])
  const sameAfter = countSame(after, (distance) => lines[at + gone.length + distance])
  if (sameBefore > 0 && sameAfter > 0) return true
  // That a file begins or ends there tells nothing about where new lines belong.
  const isWhole = (same: number, side: Block['before']) => same === side.length && (gone.length > 0 || side[0] !== null)
  return isWhole(sameBefore, before) || isWhole(sameAfter, after)
}
