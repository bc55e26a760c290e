import { structuredPatch } from 'diff'

export interface TurnDiffHunk {
  /** Without line ends after it. */
  readonly raw: string
  readonly section: string
  readonly oldStart: number
  readonly oldCount: number
  readonly newStart: number
  readonly newCount: number
  /** With their signs. */
  readonly lines: readonly string[]
  readonly oldLines: readonly string[]
  readonly newLines: readonly string[]
}

const MAX_TURN_DIFF_COMPOSE_LINES = 20_000
/** Everybody else waits meanwhile. */
const TURN_DIFF_COMPOSE_TIMEOUT_MS = 100

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@(.*)$/
const NO_LINE_END = '\\ No newline at end of file'

/** Takes nothing for granted, unlike the reader of git's own diffs: hunks that are joined have to be whole. */
export function parseTurnDiffHunk(text: string): TurnDiffHunk | undefined {
  const raw = text.replace(/\n+$/, '')
  const [header = '', ...lines] = raw.split('\n')
  const [, oldStart, oldCount = 1, newStart, newCount = 1, section = ''] = HEADER.exec(header) ?? []
  if (!oldStart || !newStart) return undefined
  const texts = lines.filter((line) => line !== NO_LINE_END)
  if (texts.some((line) => !/^[ +-]/.test(line))) return undefined
  const sides = { oldLines: withoutSigns(texts, '+'), newLines: withoutSigns(texts, '-') }
  const numbers = { oldStart: +oldStart, oldCount: +oldCount, newStart: +newStart, newCount: +newCount }
  const isWhole = sides.oldLines.length === numbers.oldCount && sides.newLines.length === numbers.newCount
  return isWhole ? { raw, section: section.trimStart(), ...numbers, lines, ...sides } : undefined
}

const withoutSigns = (lines: readonly string[], otherSign: string) =>
  lines.filter((line) => !line.startsWith(otherSign)).map((line) => line.slice(1))

/** The hunks that lead from one run of lines to another; nothing when comparing them takes too long. */
export function createCanonicalTurnDiffHunks(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldBase: number,
  newBase: number,
): readonly TurnDiffHunk[] | undefined {
  if (oldLines.length + newLines.length > MAX_TURN_DIFF_COMPOSE_LINES) return undefined
  const [before, after] = [oldLines, newLines].map((lines) => lines.map((line) => `${line}\n`).join(''))
  const options = { context: 3, timeout: TURN_DIFF_COMPOSE_TIMEOUT_MS }
  const patch = structuredPatch('', '', before ?? '', after ?? '', '', '', options)
  return patch?.hunks.map(({ lines, oldStart, oldLines: oldCount, newStart, newLines: newCount }) => {
    const hunk = {
      section: '',
      // A side without lines is counted from the line before.
      oldStart: oldBase + oldStart - (oldCount ? 1 : 2),
      oldCount,
      newStart: newBase + newStart - (newCount ? 1 : 2),
      newCount,
      lines,
      oldLines: withoutSigns(lines, '+'),
      newLines: withoutSigns(lines, '-'),
    }
    return { ...hunk, raw: serializeTurnDiffHunk(hunk) }
  })
}

function serializeTurnDiffHunk(hunk: Omit<TurnDiffHunk, 'raw'>): string {
  const { oldStart, oldCount, newStart, newCount, section, lines } = hunk
  const header = `@@ -${oldStart},${oldCount} +${newStart},${newCount} @@${section && ` ${section}`}`
  return [header, ...lines].join('\n')
}

/** The last line of the file has no end, which a run of lines can't tell. */
export const lacksLineEnd = ({ lines }: TurnDiffHunk) => lines.includes(NO_LINE_END)
