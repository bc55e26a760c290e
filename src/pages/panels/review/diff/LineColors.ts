import type { DiffHunk, DiffLine } from '@marnu/maker-shared/diffs/fileDiff'
import { Store } from '../../../ui/Store'
import { COLOR_SLICE_LINES } from '../limits'
import type { HighlightedLine } from './coloring'

type Highlight = (code: string, name: string) => Promise<readonly HighlightedLine[] | null>

/**
 * The colours of the lines that were in sight. Old and new lines are read apart, each with its neighbours, so that a
 * comment or text that goes over several lines looks like one. The snapshot counts the answers.
 */
export class LineColors extends Store<number> {
  readonly #highlight: Highlight | undefined
  readonly #slices = new WeakMap<DiffHunk, Map<string, ReadonlyMap<DiffLine, HighlightedLine>>>()

  constructor(highlight: Highlight | undefined) {
    super(0)
    this.#highlight = highlight
  }

  of(hunk: DiffHunk, line: DiffLine): HighlightedLine | undefined {
    return this.#slices.get(hunk)?.get(sliceKey(line))?.get(line)
  }

  /** Asks for the colours of a line and those around it, once. */
  want(path: string, hunk: DiffHunk, line: DiffLine): void {
    if (!this.#highlight) return
    const slices = this.#slices.get(hunk) ?? new Map()
    this.#slices.set(hunk, slices)
    const key = sliceKey(line)
    if (slices.has(key)) return
    slices.set(key, NOTHING)
    void this.#read(path, hunk, line, key)
  }

  async #read(path: string, hunk: DiffHunk, { index, type }: DiffLine, key: string): Promise<void> {
    const first = index - (index % COLOR_SLICE_LINES)
    const other = type === 'delete' ? 'add' : 'delete'
    const lines = hunk.lines.slice(first, first + COLOR_SLICE_LINES).filter((line) => line.type !== other)
    const colored = await this.#highlight?.(lines.map(shownText).join('\n'), languageName(path))
    if (!colored) return
    const found = lines.flatMap((line, place): [DiffLine, HighlightedLine][] => {
      const tokens = colored[place]
      return tokens ? [[line, tokens]] : []
    })
    this.#slices.get(hunk)?.set(key, new Map(found))
    this.replace(this.getSnapshot() + 1)
  }
}

const NOTHING: ReadonlyMap<DiffLine, HighlightedLine> = new Map()

function sliceKey({ index, type }: DiffLine): string {
  return `${type === 'delete' ? 'old' : 'new'} ${Math.floor(index / COLOR_SLICE_LINES)}`
}

/** Lines of files with Windows line ends keep a carriage return. */
export function shownText({ content }: DiffLine): string {
  return content.endsWith('\r') ? content.slice(0, -1) : content
}

/** A file's extension, or its whole name when it has none. */
export function languageName(path: string): string {
  const name = path.slice(path.lastIndexOf('/') + 1)
  return name.slice(name.lastIndexOf('.') + 1).toLowerCase()
}
