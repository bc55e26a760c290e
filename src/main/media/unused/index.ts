/*
 * Finds stored media files that are old enough and that no database or draft names, reports their
 * count and bytes, and removes them on request. The search runs in a worker thread, and both the
 * report and the removal go through it. A removal searches twice with a pause between, and
 * afterwards drops the remembered report. Disposing aborts a search or a pause that is still under
 * way.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type MediaSum, mediaChannels } from '@marnu/maker-shared/channels'
import type { Router } from '../../foundation/router'
import { askThread } from '../../foundation/threads'
import type { Logger } from '../../foundation/types'
import { slimmingBackupIndexPath } from '../../localDb'
import { SEARCH_LIMIT_MS, SETTLING_MS, UNFINISHED_AGE_MS, UNUSED_AGE_MS, UNUSED_KNOWN_MS } from '../limits'
import type { MediaFiles, StoredFile } from '../mediaStore'
import type { UnnamedMediaRequest } from './unnamedMedia'

export interface MediaUpkeepOptions {
  readonly files: MediaFiles
  readonly userDataDir: string
  readonly workersDir: string
  readonly router: Pick<Router, 'serve'>
  readonly log: Pick<Logger, 'info'>
  readonly settlingMs?: number
}

/** Tells what the store takes, and removes what nothing names any more. */
export function createMediaUpkeep(options: MediaUpkeepOptions) {
  const { files, userDataDir, workersDir, router, log, settlingMs = SETTLING_MS } = options
  const ended = new AbortController()

  async function findUnused(storedBefore: number): Promise<readonly StoredFile[]> {
    // Younger files are never candidates, and without an old one no thread is started.
    const old = (await files.list()).files.filter(({ mtimeMs }) => mtimeMs < storedBefore)
    if (!old.length) return []
    const hashes = old.map(({ hash }) => hash)
    const request: UnnamedMediaRequest = { userDataDir, backupIndex: slimmingBackupIndexPath(userDataDir), hashes }
    // It reads every database to its end.
    const thread = path.join(workersDir, 'unnamedMedia.js')
    const answer = await askThread<string[]>(thread, request, { limitMs: SEARCH_LIMIT_MS, signal: ended.signal })
    const unnamed = new Set(answer)
    return old.filter(({ hash }) => unnamed.has(hash))
  }

  async function free(): Promise<MediaSum> {
    // Taken once, so that a file which only comes of age during the pause isn't included. `remove`
    // gets the same limit.
    const storedBefore = Date.now() - UNUSED_AGE_MS
    await files.removeUnfinished(Date.now() - UNFINISHED_AGE_MS)
    if (!(await findUnused(storedBefore)).length) return sumOf([])
    // What moves between a draft, the queue and the messages can be overlooked once, but not twice.
    await wait(settlingMs, undefined, { signal: ended.signal })
    const removed: StoredFile[] = []
    for (const file of await findUnused(storedBefore)) {
      if (await files.remove(file, storedBefore)) removed.push(file)
    }
    const sum = sumOf(removed)
    if (sum.count) log.info('unused media removed', { ...sum })
    return sum
  }

  let freeing: Promise<MediaSum> | undefined
  function freeUnused(): Promise<MediaSum> {
    // Calls during a run share its promise. It is cleared after a failure too, so the next call
    // starts afresh.
    freeing ??= free().finally(() => {
      freeing = undefined
      forgetUnused()
    })
    return freeing
  }

  // Holds the promise, not the result, so that visits at the same time wait for one search.
  let known: { readonly until: number; readonly copies: string; readonly sum: Promise<MediaSum> } | undefined
  /** Something is gone that may have named files. */
  function forgetUnused(): void {
    known = undefined
  }
  async function readUnused(): Promise<MediaSum> {
    // A new or vanished backup changes this list and so ends the remembered sum. Names such as
    // `x.db-wal` don't match, since they come and go with mere use.
    const copies = (await fs.readdir(userDataDir)).filter((name) => /\.db(?:\.|$)/.test(name)).join()
    if (known && known.until > Date.now() && known.copies === copies) return known.sum
    const sum = findUnused(Date.now() - UNUSED_AGE_MS).then(sumOf)
    known = { until: Date.now() + UNUSED_KNOWN_MS, copies, sum }
    // A failed search isn't remembered. The caller still gets the error, through `sum` itself.
    sum.catch(forgetUnused)
    return sum
  }

  const stop = router.serve(mediaChannels.mediaStore, {
    readUsage: async () => sumOf((await files.list()).files),
    readUnused,
    freeUnused,
  })

  return {
    freeUnused,
    readUnused,
    forgetUnused,
    dispose() {
      stop()
      // Makes a pending `wait` reject, so a removal that is still in its pause ends before it
      // deletes anything.
      ended.abort()
    },
  }
}

const sumOf = (files: readonly StoredFile[]): MediaSum => ({
  count: files.length,
  bytes: files.reduce((sum, { bytes }) => sum + bytes, 0),
})
