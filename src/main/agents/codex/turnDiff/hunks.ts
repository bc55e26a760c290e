import { structuredPatch } from 'diff'

export interface TurnDiffHunk {
  readonly oldStart: number
  readonly newStart: number
  /** With their signs. */
  readonly lines: readonly string[]
  readonly oldLines: readonly string[]
  readonly newLines: readonly string[]
}

const MAX_TURN_DIFF_COMPOSE_LINES = 20_000
/** Everybody else waits meanwhile. */
const TURN_DIFF_COMPOSE_TIMEOUT_MS = 100

const HEADER = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@.*$/
const NO_LINE_END = '\\ No newline at end of file'

/** Takes nothing for granted, unlike the reader of git's own diffs: hunks that are joined have to be whole. */
export function parseTurnDiffHunk(text: string): TurnDiffHunk | undefined {
  let end = text.length
  while (text[end - 1] === '\n') end -= 1
  const [header = '', ...lines] = text.slice(0, end).split('\n')
  const [, oldStart, oldCount = 1, newStart, newCount = 1] = HEADER.exec(header) ?? []
  if (!oldStart || !newStart) return undefined
  const texts = lines.filter((line) => line !== NO_LINE_END)
  if (texts.some((line) => !/^[ +-]/.test(line))) return undefined
  const sides = { oldLines: withoutSigns(texts, '+'), newLines: withoutSigns(texts, '-') }
  const isWhole = sides.oldLines.length === +oldCount && sides.newLines.length === +newCount
  return isWhole ? { oldStart: +oldStart, newStart: +newStart, lines, ...sides } : undefined
}

const withoutSigns = (lines: readonly string[], otherSign: string) =>
  lines.filter((line) => !line.startsWith(otherSign)).map((line) => line.slice(1))

/** The hunks that lead from one run of lines to another; nothing when comparing them takes too long. */
export function createCanonicalTurnDiffHunks(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldBase: number,
  newBase: number,
): readonly string[] | undefined {
  if (oldLines.length + newLines.length > MAX_TURN_DIFF_COMPOSE_LINES) return undefined
  const [before, after] = [oldLines, newLines].map((lines) => lines.map((line) => `${line}\n`).join(''))
  const options = { context: 3, timeout: TURN_DIFF_COMPOSE_TIMEOUT_MS }
  const patch = structuredPatch('', '', before ?? '', after ?? '', '', '', options)
  return patch?.hunks.map(({ lines, oldStart, oldLines: oldCount, newStart, newLines: newCount }) => {
    // A side without lines is counted from the line before.
    const old = `${oldBase + oldStart - (oldCount ? 1 : 2)},${oldCount}`
    const next = `${newBase + newStart - (newCount ? 1 : 2)},${newCount}`
    return [`@@ -${old} +${next} @@`, ...lines].join('\n')
  })
}

/** The last line of the file has no end, which a run of lines can't tell. */
export const lacksLineEnd = ({ lines }: TurnDiffHunk) => lines.includes(NO_LINE_END)
