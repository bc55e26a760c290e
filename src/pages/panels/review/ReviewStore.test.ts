/*
 * Tests the review store against a faked bridge, with real diffs parsed from small patches. Most
 * cases load the data first, then start writes or reads whose answers come late, fail or overlap,
 * and look at the snapshot that is left. Answers that must arrive at a chosen moment are held back
 * by a deferred promise. Stores share kept data at module level, so each test needs a session of
 * its own.
 */
import type { HostBridge, ReviewData, ReviewDiffSummaryEntry } from '@marnu/maker-shared/channels'
import { parseGitDiffs } from '@marnu/maker-shared/diffs/parseGitDiff'
import { expect, test, vi } from 'vitest'
import { workingSections } from './model/reviewSections'
import { ReviewStore } from './ReviewStore'

// Imports are evaluated before this line, so the stub is there for the tests but not while the
// modules load.
vi.stubGlobal('window', {})

/**
 * One line replaced by another: in the parsed hunk, index 0 is the removed line and index 1 the
 * added one.
 */
const patch = (name: string, text: string) =>
  `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -1 +1 @@\n-old\n+${text}\n`

/**
 * The texts go into the snapshot too, so two states with different contents have different
 * snapshots and a test can tell which one a write was based on. The cast allows leaving out the
 * fields these tests don't need.
 */
function dataWith(texts: Readonly<Record<string, string>>): ReviewData {
  const patches = Object.entries(texts).map(([name, text]) => patch(name, text))
  const unstaged = parseGitDiffs(patches.join(''), { source: 'unstaged', version: 'v1' })
  const snapshot = { repoRoot: '/repo', branch: 'main', headOid: 'abc', staged: '', changed: JSON.stringify(texts) }
  return {
    diffs: { staged: [], unstaged, capped: { staged: null, unstaged: null } },
    status: { snapshot, writeDisabledReasons: [] },
  } as unknown as ReviewData
}

/**
 * The promise runs its callback at once, so the real resolve has replaced the placeholder before
 * it is returned.
 */
function deferred() {
  let resolve: (value: unknown) => void = () => {}
  const promise = new Promise((done) => {
    resolve = done
  })
  return { promise, resolve }
}

let sessions = 0
/**
 * A new session id for each store keeps it from starting with data that an earlier test left in
 * the module's caches.
 */
function start(review: Partial<HostBridge['review']>, turnChanges: Partial<HostBridge['turnChanges']> = {}) {
  const bridge = { review, turnChanges } as unknown as Pick<HostBridge, 'review' | 'turnChanges'>
  return new ReviewStore(`s${++sessions}`, { kind: 'working-tree' }, false, { bridge, warn: () => {} })
}

const shownText = (store: ReviewStore) => store.getSnapshot().data?.diffs.unstaged[0]?.hunks[0]?.lines[1]?.content

test('a write against what is no longer true does nothing, shows how things are now and says so', async () => {
  const data = vi
    .fn()
    .mockResolvedValueOnce(dataWith({ a: 'seen' }))
    .mockResolvedValue(dataWith({ a: 'newer' }))
  // The code in brackets is what the store turns into the problem "stale"; the rest of the message
  // isn't shown for it.
  const stageFiles = vi.fn().mockRejectedValue(new Error('[STALE_DIFF] a has changed; refresh and retry'))
  const store = start({ data, stageFiles })
  await store.read()
  const { snapshot } = store.getSnapshot().data?.status ?? {}
  expect(await store.stageFiles('stage', store.getSnapshot().data?.diffs.unstaged ?? [])).toBeUndefined()
  // The write names the snapshot and the file version the user saw, which lets the other side
  // notice that they are out of date.
  expect(stageFiles.mock.calls[0]?.[0]).toMatchObject({ seen: snapshot, targets: [{ path: 'a', version: 'v1' }] })
  expect(store.getSnapshot()).toMatchObject({ problem: { kind: 'stale' }, work: null })
  expect(shownText(store)).toBe('newer')
})

test('what is clicked twice is done once, and a commit clicked meanwhile comes after it', async () => {
  const staging = deferred()
  // Its snapshot is made from "rest" and not "seen", so the check of the commit below proves that
  // it used the state the staging left behind.
  const hasStaged = { ...dataWith({ a: 'seen' }), status: { ...dataWith({ a: 'rest' }).status, stagedCount: 1 } }
  const stageHunk = vi.fn().mockReturnValue(staging.promise)
  const commit = vi.fn().mockResolvedValue({ data: dataWith({}), commitOid: 'abc' })
  const store = start({ data: async () => dataWith({ a: 'seen' }), stageHunk, commit })
  await store.read()
  const [diff] = store.getSnapshot().data?.diffs.unstaged ?? []
  const [hunk] = diff?.hunks ?? []
  if (!diff || !hunk) throw new Error('there is nothing to stage')
  // The same action on the same lines gives the same key while the first is under way, so the
  // second click starts nothing and gets undefined.
  const clicks = [1, 2].map(() => store.stageHunk('stage', diff, hunk, [0]))
  // Both are called before the staging is resolved, so the first commit waits in the queue and the
  // second is recognised as its repeat.
  const commits = [1, 2].map(() => store.commit('message', true))
  const operation = { succeeded: ['a'], failed: [] }
  staging.resolve({ data: hasStaged, operation })
  expect(await Promise.all(clicks)).toEqual([operation, undefined])
  expect(await Promise.all(commits)).toEqual(['abc', undefined])
  expect([stageHunk, commit].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
  // "Commit all" was clicked before the staged lines were known.
  expect(commit.mock.calls[0]?.[0]).toMatchObject({ seen: hasStaged.status.snapshot, includeUnstaged: false })
  expect(store.getSnapshot()).toMatchObject({ problem: null, work: null })
})

test('nothing is committed when the staging before it has failed', async () => {
  const commit = vi.fn()
  const stageFiles = vi.fn().mockRejectedValue(new Error('[STALE_DIFF] a has changed; refresh and retry'))
  const store = start({ data: async () => dataWith({ a: 'seen' }), stageFiles, commit })
  await store.read()
  // Not awaited, so that the commit is asked for while the staging is still under way. Only a
  // commit that has waited is dropped because of the failure before it.
  void store.stageFiles('stage', store.getSnapshot().data?.diffs.unstaged ?? [])
  expect(await store.commit('message', true)).toBeUndefined()
  expect(commit).not.toHaveBeenCalled()
  expect(store.getSnapshot().problem).toEqual({ kind: 'stale' })
})

test('a commit clicked during a discard leaves in sight which files were not discarded', async () => {
  // One file succeeded, so the discard doesn't count as having done nothing and the commit goes
  // ahead. Since the commit had to wait, it also leaves the problem standing.
  const operation = { succeeded: ['a'], failed: [{ path: 'b', error: 'changed' }] }
  const stageFiles = vi.fn().mockResolvedValue({ data: dataWith({ b: 'newer' }), operation })
  const commit = vi.fn().mockResolvedValue({ data: dataWith({}), commitOid: 'abc' })
  const store = start({ data: async () => dataWith({ a: 'one', b: 'two' }), stageFiles, commit })
  await store.read()
  void store.stageFiles('discard', store.getSnapshot().data?.diffs.unstaged ?? [])
  expect(await store.commit('message', true)).toBe('abc')
  expect(store.getSnapshot().problem).toMatchObject({ summary: operation })
})

test('what was done is no failure when nobody can say what has become of the repository', async () => {
  const unreadable = new Error('[INTERNAL] index file corrupt')
  const data = vi
    .fn()
    .mockResolvedValueOnce(dataWith({ a: 'seen' }))
    .mockRejectedValue(unreadable)
  // Null data means that the commit was made but the new state couldn't be read. The store then
  // reads by itself, and that error ends up as a read failure, not as a problem with the commit.
  const store = start({ data, commit: vi.fn().mockResolvedValue({ data: null, commitOid: 'abc' }) })
  await store.read()
  expect(await store.commit('message', true)).toBe('abc')
  expect(store.getSnapshot()).toMatchObject({ problem: null, failure: unreadable })
})

test('a slow read never brings back what was there before a write', async () => {
  const slow = deferred()
  const data = vi
    .fn()
    .mockResolvedValueOnce(dataWith({ a: 'first' }))
    .mockReturnValue(slow.promise)
  const written = { data: dataWith({ a: 'written' }), operation: { succeeded: ['a'], failed: [] } }
  const store = start({ data, stageFiles: vi.fn().mockResolvedValue(written) })
  await store.read()
  const reading = store.read()
  // A finished write raises the read number, so the answer of the read begun before it no longer
  // matches and is dropped.
  await store.stageFiles('stage', store.getSnapshot().data?.diffs.unstaged ?? [])
  slow.resolve(dataWith({ a: 'first' }))
  await reading
  expect(shownText(store)).toBe('written')
})

test('an unchanged file keeps its object, so that the list keeps its place and colours', async () => {
  const data = vi
    .fn()
    .mockResolvedValueOnce(dataWith({ a: 'one', b: 'two' }))
    .mockResolvedValue(dataWith({ a: 'one', b: 'three' }))
  const store = start({ data })
  await store.read()
  const [first, second] = store.getSnapshot().data?.diffs.unstaged ?? []
  await store.read()
  // Each read parses new objects, so being the same object proves that the known diff was kept.
  // Both files have version "v1", so here only the contents tell the changed one apart.
  expect(store.getSnapshot().data?.diffs.unstaged[0]).toBe(first)
  expect(store.getSnapshot().data?.diffs.unstaged[1]).not.toBe(second)
})

test('who changes to another comparison sees no answer of the one before', async () => {
  const slow = deferred()
  const branchDiff = vi.fn(({ baseRef }) =>
    baseRef === 'slow' ? slow.promise : Promise.resolve({ baseRef, diffs: [], capped: null }),
  )
  const store = start({ data: async () => dataWith({}), branchDiff: branchDiff as never })
  store.show({ kind: 'branch', baseRef: 'slow' })
  store.show({ kind: 'branch', baseRef: 'fast' })
  await vi.waitFor(() => expect(store.getSnapshot().comparison).toMatchObject({ branch: { baseRef: 'fast' } }))
  slow.resolve({ baseRef: 'slow', diffs: [], capped: null })
  // Reading ends only when both comparisons are done, so by now the slow answer has arrived and
  // been passed over.
  await vi.waitFor(() => expect(store.getSnapshot().isReading).toBe(false))
  expect(store.getSnapshot().comparison).toMatchObject({ branch: { baseRef: 'fast' } })
})

test('of many files only those that are opened are read, a few at a time', async () => {
  const files = Array.from({ length: 9 }, (_, index) => ({ id: `f${index}`, source: 'unstaged', path: `f${index}` }))
  // The count is far above the nine files listed, as in an answer that was cut short.
  const capped = {
    stats: { fileCount: 5000, totalChangedLines: 9 },
    files: files as unknown as ReviewDiffSummaryEntry[],
  }
  const listed = { ...dataWith({}), diffs: { staged: [], unstaged: [], capped: { staged: null, unstaged: capped } } }
  const waiting: (() => void)[] = []
  const fileDiff = vi.fn(
    ({ path }) =>
      new Promise((resolve) => {
        waiting.push(() => resolve({ diff: parseGitDiffs(patch(path, 'new'), { source: 'unstaged' })[0] }))
      }),
  )
  const store = start({ data: async () => listed as unknown as ReviewData, fileDiff: fileDiff as never })
  await store.read()
  const [section] = workingSections(store.getSnapshot().data as ReviewData)
  expect(section).toMatchObject({ fileCount: 5000, isCapped: true })
  // Each file is asked for twice; the repeat has the same stamp and isn't queued, so six reads are
  // expected and not twelve.
  for (const file of section?.files.slice(0, 6) ?? []) {
    store.readFile(file)
    store.readFile(file)
  }
  expect(fileDiff).toHaveBeenCalledTimes(4)
  // Answering one read frees a place for the next, whose resolver joins the array only then: the
  // fifth appears after the first is answered. The pause lets the promises settle, so that each
  // resolver is there when its turn comes.
  for (let i = 0; i < 6; i++) {
    waiting[i]?.()
    await new Promise(setImmediate)
  }
  expect(fileDiff).toHaveBeenCalledTimes(6)
  const reads = [...store.getSnapshot().fileReads.values()]
  // A finished read moves to the end of the map, so this is the order in which the answers came.
  expect(reads.map((read) => 'path' in read && read.path)).toEqual(['f0', 'f1', 'f2', 'f3', 'f4', 'f5'])
})
