/** How a list of items tells its parts; the same grouping serves stored histories and the page's timeline. */
export interface WorkRunConfig<Item> {
  isUserBoundary(item: Item): boolean
  /** The boundary goes on with the turn before it. */
  isContinuationBoundary?(item: Item): boolean
  /** Prose that may be the turn's answer. */
  isAnswer(item: Item): boolean
  /** An answer whose turn has ended. */
  isSealedAnswer(item: Item): boolean
  isCompactBoundary(item: Item): boolean
  isActivity(item: Item): boolean
  /** The item may disappear in a finished summary. */
  isArchivable(item: Item): boolean
  startTimestamp(item: Item): number | null
  endTimestamp(item: Item): number | null
  /** From when on the work after this item counts. */
  boundaryTimestamp(item: Item): number | null
  userBoundaryEnd(item: Item, lastEnd: number | null): number | null
  createGroup(
    children: readonly Item[],
    closingItem: Item | undefined,
    isStreaming: boolean,
    boundaryStart: number | null,
  ): Item
  createCompletedGroup(children: readonly Item[], closingItem: Item | undefined, boundaryStart: number | null): Item
  activeStandalone?(item: Item, isAfterLastAnswer: boolean): Item
}

/** A longer pause between two items ends a run of work. */
const WORK_RUN_IDLE_GAP_MS = 30 * 60_000

/** Folds the work between two user messages into groups. `liveTail` is true while the last turn runs. */
export function groupWorkRuns<Item>(
  items: readonly Item[],
  liveTail: boolean,
  config: WorkRunConfig<Item>,
): readonly Item[] {
  const output: Item[] = []
  let run: Item[] = []
  let runStart: number | null = null
  let lastEnd: number | null = null
  const close = (isFinal: boolean, isContinuation = false) => {
    if (!run.length) return
    output.push(
      ...(isFinal && liveTail
        ? liveRun(run, runStart, config)
        : (archiveRun(run, runStart, config, isContinuation) ?? groupActivityRuns(run, runStart, false, config))),
    )
    run = []
  }
  for (const item of items) {
    const start = config.startTimestamp(item)
    if (lastEnd !== null && start !== null && start - lastEnd > WORK_RUN_IDLE_GAP_MS) {
      close(false)
      runStart = null
    }
    if (config.isUserBoundary(item)) {
      close(false, config.isContinuationBoundary?.(item) ?? false)
      output.push(item)
      lastEnd = config.userBoundaryEnd(item, lastEnd)
      runStart = start
    } else {
      run.push(item)
      lastEnd = maxTimestamp(lastEnd, config.endTimestamp(item))
    }
  }
  close(true)
  return output
}

function liveRun<Item>(run: readonly Item[], runStart: number | null, config: WorkRunConfig<Item>): readonly Item[] {
  const sealed = run.findLastIndex((item) => config.isAnswer(item) && config.isSealedAnswer(item))
  const answer = run[sealed]
  if (answer === undefined) return groupActivityRuns(run, runStart, true, config)
  const done = run.slice(0, sealed + 1)
  return [
    ...(archiveRun(done, runStart, config, false) ?? done),
    ...groupActivityRuns(run.slice(sealed + 1), config.boundaryTimestamp(answer), true, config),
  ]
}

/**
 * A finished run reads as its work followed by its answer: what comes before the answer folds into one summary. A run
 * that was cut off and went on by itself has no answer of its own. Nothing, when there is no answer to lead to.
 */
function archiveRun<Item>(
  run: readonly Item[],
  runStart: number | null,
  config: WorkRunConfig<Item>,
  isContinuation: boolean,
): readonly Item[] | undefined {
  const sealed = run.findLastIndex((item) => config.isAnswer(item) && config.isSealedAnswer(item))
  const answer = sealed >= 0 || isContinuation ? sealed : run.findLastIndex((item) => config.isAnswer(item))
  if (answer < 0) return undefined
  const output: Item[] = []
  let folded: Item[] = []
  let floor = runStart
  const fold = (closingItem: Item | undefined) => {
    if (folded.length) output.push(config.createCompletedGroup(folded, closingItem, floor))
    folded = []
  }
  for (const item of run.slice(0, answer)) {
    if (config.isArchivable(item)) {
      folded.push(item)
      continue
    }
    fold(item)
    output.push(item)
    floor = config.boundaryTimestamp(item)
  }
  const last = run[answer] as Item
  fold(last)
  const rest = groupActivityRuns(run.slice(answer + 1), config.boundaryTimestamp(last), false, config)
  return [...output, last, ...rest]
}

/** Groups what the agent did in a row; all else stays between the groups. */
function groupActivityRuns<Item>(
  items: readonly Item[],
  boundaryStart: number | null,
  streaming: boolean,
  config: WorkRunConfig<Item>,
): readonly Item[] {
  const lastAnswer = streaming
    ? items.findLastIndex((item) => config.isAnswer(item) || config.isCompactBoundary(item))
    : -1
  const output: Item[] = []
  let pending: Item[] = []
  let lastActivity = -1
  let boundary = boundaryStart
  const close = (closingItem: Item | undefined) => {
    if (!pending.length) return
    output.push(config.createGroup(pending, closingItem, streaming && lastActivity > lastAnswer, boundary))
    pending = []
  }
  for (const [index, item] of items.entries()) {
    if (config.isActivity(item)) {
      pending.push(item)
      lastActivity = index
      continue
    }
    close(item)
    output.push(streaming && config.activeStandalone ? config.activeStandalone(item, index > lastAnswer) : item)
    boundary = config.boundaryTimestamp(item)
  }
  close(undefined)
  return output
}

export function parseTimestampMs(text: string | null | undefined): number | null {
  const time = text ? Date.parse(text) : Number.NaN
  return Number.isNaN(time) ? null : time
}

export function maxTimestamp(a: number | null, b: number | null): number | null {
  if (a === null || b === null) return a ?? b
  return Math.max(a, b)
}

const DELIVERY_PROSE_MIN_LENGTH = 1200
const DELIVERY_PROSE_MIN_LIST_ITEMS = 6
const MARKDOWN_HEADING = /^ {0,3}#{1,6}[ \t]+\S/m
const MARKDOWN_TABLE_DIVIDER = /^ {0,3}\|?[ \t]*:?-{3,}:?[ \t]*\|[ \t|:-]*$/m
const MARKDOWN_IMAGE = /!\[[^\]\n]*\]\([^)\n]+\)/
const HTML_IMAGE = /<img\s[^>]*src=/i
const MARKDOWN_LIST_ITEM = /^[ \t]*([-*+]|\d{1,9}[.)])[ \t]+\S/gm

/** Text that is a result in itself and should never disappear in a summary. */
export function isDeliveryProseText(text: string): boolean {
  const trimmed = text.trim()
  if (!trimmed) return false
  if (trimmed.length >= DELIVERY_PROSE_MIN_LENGTH) return true
  if ([MARKDOWN_HEADING, MARKDOWN_TABLE_DIVIDER, MARKDOWN_IMAGE, HTML_IMAGE].some((one) => one.test(trimmed)))
    return true
  return (trimmed.match(MARKDOWN_LIST_ITEM)?.length ?? 0) >= DELIVERY_PROSE_MIN_LIST_ITEMS
}
