import { LruMap } from '@marnu/maker-shared/boundedMap'
import type {
  DiscardLoss,
  FileBatchResult,
  HostBridge,
  PushConfirmation,
  PushResult,
  ReviewBranchDiff,
  ReviewCommitDiff,
  ReviewCommitList,
  ReviewData,
  ReviewFileAction,
  ReviewFileTarget,
  ReviewSnapshot,
  TurnChangeSetDetail,
  TurnChangeSetSummary,
} from '@marnu/maker-shared/channels'
import type { DiffHunk, ReviewFileDiff } from '@marnu/maker-shared/diffs/fileDiff'
import type { ReviewSource } from '../../common/openReview'
import { extractIpcError } from '../../ipcError'
import { Store } from '../../ui/Store'
import { FileReads } from './FileReads'
import { KEPT_COMPARISONS } from './limits'
import type { FileRead } from './model/listRows'
import { keepKnownDiffs, type ReviewFile } from './model/reviewSections'

/** What is compared, apart from the working tree. */
export type Comparison =
  | { readonly kind: 'branch'; readonly branch: ReviewBranchDiff }
  | { readonly kind: 'commit'; readonly list: ReviewCommitList; readonly commit: ReviewCommitDiff | null }
  | {
      readonly kind: 'turns'
      /** Every turn that changed something, oldest first. */
      readonly all: readonly TurnChangeSetSummary[]
      readonly shown: readonly TurnChangeSetDetail[]
    }

export type ReviewWork = 'stage' | 'unstage' | 'discard' | 'commit' | 'push'

/** Why nothing was done, where the panel has words of its own for it. */
const REFUSALS = {
  /** The files are no longer what the user saw. */
  STALE_DIFF: 'stale',
  PUSH_LEASE_EXPIRED: 'leaseExpired',
  PUSH_NO_REMOTE: 'noRemote',
} as const

export type ReviewProblem =
  | { readonly kind: (typeof REFUSALS)[keyof typeof REFUSALS] | 'notDiscardable' }
  | { readonly kind: 'failed'; readonly text: string | null; readonly summary: FileBatchResult | null }

export interface ReviewState {
  readonly source: ReviewSource
  readonly ignoreWhitespace: boolean
  /** The repository and all that is uncommitted in it. */
  readonly data: ReviewData | null
  readonly comparison: Comparison | null
  readonly isReading: boolean
  /** Why nothing could be read. */
  readonly failure: unknown
  /** Diffs that were read one by one, by the key of their file. */
  readonly fileReads: ReadonlyMap<string, FileRead>
  readonly work: ReviewWork | null
  readonly problem: ReviewProblem | null
}

export interface ReviewDeps {
  readonly bridge: Pick<HostBridge, 'review' | 'turnChanges'>
  readonly warn: (...values: readonly unknown[]) => void
}

type Write<Answer> = (seen: ReviewSnapshot) => Promise<{
  /** Null when it has changed but could not be read. */
  readonly data?: ReviewData | null
  readonly answer: Answer
  /** What became of each file. */
  readonly summary?: FileBatchResult
}>

/** Kept beyond one look at the panel, so that it comes back as it was. */
const keptData = new LruMap<string, ReviewData>(KEPT_COMPARISONS)
const keptComparisons = new LruMap<string, Comparison>(KEPT_COMPARISONS)

/** What the review panel shows of one session, and what the user does with it. */
export class ReviewStore extends Store<ReviewState> {
  readonly #sessionId: string
  readonly #deps: ReviewDeps
  #dataRead = 0
  #comparisonRead = 0
  #isDisposed = false
  #readsUnderWay = 0
  #isRefreshWanted = false
  readonly #files: FileReads
  /** Never fails. */
  #lastWrite: Promise<unknown> = Promise.resolve()
  /** What was asked for and isn't done yet. */
  readonly #underWay = new Map<string, Promise<unknown>>()

  constructor(sessionId: string, source: ReviewSource, ignoreWhitespace: boolean, deps: ReviewDeps) {
    super({
      source,
      ignoreWhitespace,
      data: keptData.get(dataKey(sessionId, ignoreWhitespace)) ?? null,
      comparison: keptComparisons.get(comparisonKey(sessionId, source, ignoreWhitespace)) ?? null,
      isReading: false,
      failure: null,
      fileReads: new Map(),
      work: null,
      problem: null,
    })
    this.#sessionId = sessionId
    this.#deps = deps
    this.#files = new FileReads({
      read: deps.bridge.review.fileDiff,
      onChanged: (fileReads) => this.#change({ fileReads }),
      onGone: this.refresh,
      warn: deps.warn,
    })
  }

  readonly dispose = (): void => {
    this.#isDisposed = true
    this.#files.dispose()
  }

  /** Reads everything again. */
  readonly read = async (): Promise<void> => {
    await Promise.all([this.#readData(), this.#readComparison()])
  }

  /** For what happens often, such as steps of the agent: never two reads at a time. */
  readonly refresh = (): void => {
    if (this.#readsUnderWay > 0) this.#isRefreshWanted = true
    else void this.read()
  }

  readonly show = (source: ReviewSource): void => {
    const key = comparisonKey(this.#sessionId, source, this.getSnapshot().ignoreWhitespace)
    this.#change({ source, comparison: keptComparisons.get(key) ?? null, failure: null, problem: null })
    void (source.kind === 'working-tree' ? this.#readData() : this.#readComparison())
  }

  readonly setIgnoreWhitespace = (ignoreWhitespace: boolean): void => {
    const { source } = this.getSnapshot()
    this.#change({
      ignoreWhitespace,
      data: keptData.get(dataKey(this.#sessionId, ignoreWhitespace)) ?? this.getSnapshot().data,
      comparison: keptComparisons.get(comparisonKey(this.#sessionId, source, ignoreWhitespace)) ?? null,
    })
    void this.read()
  }

  readonly dismissProblem = (): void => this.#change({ problem: null })

  /** Reads the diff of a file of which only the counts are known. What is known of it stays until then. */
  readonly readFile = (file: ReviewFile, { again = false } = {}): void => {
    const { source, ignoreWhitespace } = this.getSnapshot()
    const { path, oldPath, source: side } = file.diff
    this.#files.read(file, JSON.stringify([ignoreWhitespace, source]), again, {
      sessionId: this.#sessionId,
      ...{ path, oldPath, source: side, ignoreWhitespace },
      ...(source.kind === 'branch' && { branchBaseRef: source.baseRef }),
      ...(side === 'commit' && { commitOid: this.#shownCommit() }),
    })
  }

  readonly stageFiles = (
    action: ReviewFileAction,
    targets: readonly ReviewFileTarget[],
  ): Promise<FileBatchResult | undefined> =>
    this.#write(action, targets.map(targetOf), async (seen) => {
      const { sessionId } = this.#address
      const result = await this.#deps.bridge.review.stageFiles({
        ...{ sessionId, seen, action },
        targets: targets.map(targetOf),
      })
      return { ...result, answer: result.operation, summary: result.operation }
    })

  /** The whole hunk, or only these lines of it. */
  readonly stageHunk = (
    action: ReviewFileAction,
    diff: ReviewFileDiff,
    hunk: DiffHunk,
    lineIndices: readonly number[] | null,
  ): Promise<FileBatchResult | undefined> =>
    this.#write(action, [targetOf(diff), hunk.index, lineIndices], async (seen) => {
      const result = await this.#deps.bridge.review.stageHunk({
        ...this.#address,
        ...{ seen, action, diff: targetOf(diff), hunkIndex: hunk.index },
        ...(lineIndices && { lineIndices }),
      })
      return { ...result, answer: result.operation, summary: result.operation }
    })

  /** What discarding these files would take away; undefined when that can't be said, or nothing can be discarded. */
  readonly discardLoss = async (targets: readonly ReviewFileTarget[]): Promise<DiscardLoss | undefined> => {
    const loss = await this.#write('discard', ['loss', targets.map(targetOf)], async (seen) => {
      const { sessionId } = this.#address
      const answer = await this.#deps.bridge.review.discardLoss({ sessionId, seen, targets: targets.map(targetOf) })
      return { answer }
    })
    if (!loss || loss.targets.length) return loss
    this.#change({ problem: { kind: 'notDiscardable' } })
    return undefined
  }

  /** Takes in what is unstaged only while nothing is staged: the write before it may just have staged something. */
  readonly commit = (message: string, includeUnstaged: boolean): Promise<string | undefined> =>
    this.#write('commit', message, async (seen) => {
      const { sessionId } = this.#address
      const hasStaged = (this.getSnapshot().data?.status?.stagedCount ?? 0) > 0
      const result = await this.#deps.bridge.review.commit({
        ...{ sessionId, seen, message },
        includeUnstaged: includeUnstaged && !hasStaged,
      })
      return { ...result, answer: result.commitOid }
    })

  readonly push = (confirmForce?: PushConfirmation): Promise<PushResult | undefined> =>
    this.#write('push', confirmForce, async (seen) => {
      const { sessionId } = this.#address
      const result = await this.#deps.bridge.review.push({ sessionId, seen, ...(confirmForce && { confirmForce }) })
      return { data: result.data, answer: result }
    })

  get #address() {
    return { sessionId: this.#sessionId, ignoreWhitespace: this.getSnapshot().ignoreWhitespace }
  }

  /**
   * One write at a time: the next one begins with what the one before has left. What is asked for again meanwhile, such as
   * by a double click, is done once, and only who asked first hears of it.
   */
  #write<Answer>(work: ReviewWork, what: unknown, run: Write<Answer>): Promise<Answer | undefined> {
    const key = JSON.stringify([work, what])
    const sameWrite = this.#underWay.get(key)
    if (sameWrite) return sameWrite.then(() => undefined)
    const hasWaited = this.#underWay.size > 0
    const answer = this.#lastWrite.then(async () => {
      const { problem } = this.getSnapshot()
      // A commit or push would go without what the user did just before it.
      const isPointless = hasWaited && hasDoneNothing(problem) && (work === 'commit' || work === 'push')
      // Nobody has read yet what became of the write before.
      if (!hasWaited) this.#change({ problem: null })
      const result = isPointless ? undefined : await this.#writeNow(work, run)
      this.#underWay.delete(key)
      return result
    })
    this.#underWay.set(key, answer)
    this.#lastWrite = answer
    return answer
  }

  async #writeNow<Answer>(work: ReviewWork, run: Write<Answer>): Promise<Answer | undefined> {
    const { data, ignoreWhitespace } = this.getSnapshot()
    const seen = data?.status?.snapshot
    if (!seen) return undefined
    this.#change({ work })
    try {
      const result = await run(seen)
      // An older read must not bring back what was there before.
      this.#dataRead++
      if (result.data && !ignoreWhitespace) this.#takeData(result.data)
      else if (result.data !== undefined) await this.#readData()
      const { summary } = result
      if (summary?.failed.length) this.#change({ problem: { kind: 'failed', text: null, summary } })
      return result.answer
    } catch (failure) {
      const error = extractIpcError(failure)
      this.#deps.warn(`git review ${work} failed`, failure)
      const refusal = error && Object.entries(REFUSALS).find(([code]) => code === error.code)?.[1]
      await this.#readData()
      this.#change({
        problem: refusal
          ? { kind: refusal }
          : { kind: 'failed', text: error?.message || String(failure), summary: null },
      })
      return undefined
    } finally {
      this.#change({ work: null })
    }
  }

  async #readData(): Promise<void> {
    const { ignoreWhitespace } = this.getSnapshot()
    const read = ++this.#dataRead
    await this.#during('git review data failed', async () => {
      const data = await this.#deps.bridge.review.data(this.#address)
      if (read !== this.#dataRead || ignoreWhitespace !== this.getSnapshot().ignoreWhitespace) return
      this.#takeData(data)
    })
  }

  #takeData(next: ReviewData): void {
    const { data: previous, ignoreWhitespace } = this.getSnapshot()
    const diffs = {
      ...next.diffs,
      staged: keepKnownDiffs(next.diffs.staged, previous?.diffs.staged ?? []),
      unstaged: keepKnownDiffs(next.diffs.unstaged, previous?.diffs.unstaged ?? []),
    }
    const data = { ...next, diffs }
    keptData.set(dataKey(this.#sessionId, ignoreWhitespace), data)
    this.#change({ data, ...(this.getSnapshot().source.kind === 'working-tree' && { failure: null }) })
  }

  async #readComparison(): Promise<void> {
    const { source, ignoreWhitespace } = this.getSnapshot()
    const read = ++this.#comparisonRead
    if (source.kind === 'working-tree') return
    await this.#during(`git review ${source.kind} diff failed`, async () => {
      const comparison = await this.#compare(source, ignoreWhitespace)
      keptComparisons.set(comparisonKey(this.#sessionId, source, ignoreWhitespace), comparison)
      if (read === this.#comparisonRead) this.#change({ comparison, failure: null })
    })
  }

  async #compare(
    source: Exclude<ReviewSource, { kind: 'working-tree' }>,
    ignoreWhitespace: boolean,
  ): Promise<Comparison> {
    const { review, turnChanges } = this.#deps.bridge
    const sessionId = this.#sessionId
    if (source.kind === 'branch') {
      const branch = await review.branchDiff({ sessionId, baseRef: source.baseRef, ignoreWhitespace })
      return { kind: 'branch', branch }
    }
    if (source.kind === 'commit') {
      const list = await review.branchCommits({ sessionId })
      const oid = source.commitOid ?? list.commits[0]?.oid
      return {
        kind: 'commit',
        list,
        commit: oid ? await review.commitDiff({ sessionId, oid, ignoreWhitespace }) : null,
      }
    }
    const all = await turnChanges.list(sessionId)
    const last = all.findLast(({ fileCount, isUnclear }) => fileCount > 0 && !isUnclear)
    const ids = source.changeSetIds.length ? source.changeSetIds : last ? [last.id] : []
    return { kind: 'turns', all, shown: ids.length ? await turnChanges.details({ sessionId, ids }) : [] }
  }

  #shownCommit(): string | null {
    const { comparison } = this.getSnapshot()
    return comparison?.kind === 'commit' ? (comparison.commit?.commitOid ?? null) : null
  }

  async #during(name: string, read: () => Promise<void>): Promise<void> {
    this.#readsUnderWay++
    this.#change({ isReading: true })
    try {
      await read()
    } catch (failure) {
      this.#deps.warn(name, failure)
      this.#change({ failure })
    } finally {
      this.#readsUnderWay--
      if (this.#readsUnderWay === 0) {
        this.#change({ isReading: false })
        if (this.#isRefreshWanted) {
          this.#isRefreshWanted = false
          void this.read()
        }
      }
    }
  }

  #change(change: Partial<ReviewState>): void {
    if (!this.#isDisposed) this.replace({ ...this.getSnapshot(), ...change })
  }
}

const hasDoneNothing = (problem: ReviewProblem | null): boolean =>
  problem !== null && !(problem.kind === 'failed' && problem.summary?.succeeded.length)

function targetOf({ path, oldPath, version }: ReviewFileTarget): ReviewFileTarget {
  return { path, oldPath, version }
}

function dataKey(sessionId: string, ignoreWhitespace: boolean): string {
  return ['local', sessionId, whitespaceKey(ignoreWhitespace)].join(':')
}

function comparisonKey(sessionId: string, source: ReviewSource, ignoreWhitespace: boolean): string {
  return ['local', sessionId, whitespaceKey(ignoreWhitespace), JSON.stringify(source)].join(':')
}

const whitespaceKey = (ignoreWhitespace: boolean) => (ignoreWhitespace ? 'w' : 'plain')
