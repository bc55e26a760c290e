import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import type { UpdatePhase } from '@marnu/maker-shared/channels'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import { errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { PackageDigest } from './installer/packageDigest'

/** Tells the next start what lies ready. */
export const PATCH_INFO_FILE = 'patch-info.json'

/** A new version that was downloaded and only has to be installed. */
export interface StagedPatch extends PackageDigest {
  readonly version: string
  readonly file: string
  /** How often the channel had changed when it was asked for. */
  readonly epoch: number
}

export interface StagedPatchOptions {
  readonly folder: string
  readonly getPhase: () => UpdatePhase
  readonly setIdle: () => void
  readonly log: Logger
}

export type PatchKeeper = ReturnType<typeof createPatchKeeper>
export type ChannelHold = ReturnType<PatchKeeper['holdForChannelChange']>

/**
 * Keeps the version that is ready. It is thrown away neither while it is being installed nor while somebody decides whether
 * it will be, and one of a channel that the user has left is never installed.
 */
export function createPatchKeeper({ folder, getPhase, setIdle, log }: StagedPatchOptions) {
  const infoFile = path.join(folder, PATCH_INFO_FILE)
  /** Only this process knows it, from the manifest: what stands on the disk vouches for nothing. */
  let ready: StagedPatch | null = null
  let deferred: StagedPatch | null = null
  let epoch = 0
  let downloads = new AbortController()
  let decisions = 0
  let holds = 0
  let isCommitted = false
  /** Its channel was left while it was being installed. */
  let isOutdated = false

  const removeInfo = () => void removeAtomicMarker(infoFile)
  const removeFile = (file: string) => {
    try {
      fs.rmSync(file, { force: true })
    } catch {
      // It only takes room, and goes with the next version.
    }
  }

  function invalidateDownloads(): void {
    epoch++
    downloads.abort()
    downloads = new AbortController()
  }

  function defer(): void {
    deferred = ready ?? deferred
    removeInfo()
  }

  /** Of a channel that the user has left. */
  function clearStagedPatch() {
    if (isCommitted) {
      isOutdated = true
      return log.info('skipping staged patch clear — update apply already in flight')
    }
    invalidateDownloads()
    if (!decisions) return discardStagedPatchFiles()
    defer()
    log.info('deferring staged patch clear until auto-relaunch eligibility settles')
  }

  function discardStagedPatchFiles() {
    if (isCommitted) return log.info('skipping staged patch discard — update apply already in flight')
    if (decisions) {
      defer()
      return log.info('deferring staged patch discard until auto-relaunch eligibility settles')
    }
    if (ready) removeFile(ready.file)
    ready = null
    deferred = null
    removeInfo()
    if (['ready', 'superseding', 'downloading'].includes(getPhase())) setIdle()
  }

  function flushDeferredStagedPatchClear(): void {
    if (!deferred || isCommitted || decisions || holds) return
    if (['downloading', 'superseding'].includes(getPhase())) {
      if (ready?.epoch === deferred.epoch) ready = null
      return
    }
    if (ready && ready.epoch > deferred.epoch) {
      log.info('keeping newer staged patch after deferred channel-change clear')
      if (deferred.file !== ready.file) removeFile(deferred.file)
      deferred = null
      return
    }
    ready ??= deferred
    discardStagedPatchFiles()
  }

  /** What is known of the package that an earlier run has left. */
  function readInfo() {
    const text = readAtomicFileSync(infoFile)
    const { version, fileName, applyAttempts } = parseJsonRecord(text) ?? {}
    return {
      version: typeof version === 'string' ? version : null,
      fileName: typeof fileName === 'string' ? fileName : null,
      applyAttempts: typeof applyAttempts === 'number' ? applyAttempts : 0,
    }
  }

  return {
    clearStagedPatch,
    discardStagedPatchFiles,
    flushDeferredStagedPatchClear,
    readInfo,
    get: () => ready,
    /** Whether it may be installed: the user may just be leaving its channel. */
    isUsable: () => ready !== null && !deferred && !holds,
    isCommitted: () => isCommitted,
    /** A download belongs to the channel that is in force now, and ends with that. */
    beginDownload: () => ({ epoch, signal: downloads.signal }),
    isCurrent: (of: number) => of === epoch,
    stage(patch: StagedPatch): void {
      const before = ready
      const { version, file } = patch
      const { applyAttempts, ...known } = readInfo()
      const attempts = known.version === version ? applyAttempts : 0
      atomicWriteFileSync(infoFile, JSON.stringify({ version, fileName: path.basename(file), applyAttempts: attempts }))
      ready = patch
      if (before && before.file !== file && before !== deferred) removeFile(before.file)
    },
    /** It could not be installed. Its package stays: whoever asks for it again need not wait. */
    forget(): void {
      isCommitted = false
      ready = null
      deferred = null
      removeInfo()
    },
    commit(): void {
      isCommitted = true
      isOutdated = false
    },
    /** It is not installed now, and stays ready. */
    release(): void {
      isCommitted = false
      if (isOutdated) clearStagedPatch()
      flushDeferredStagedPatchClear()
    },
    async whileDeciding<T>(decide: () => Promise<T>): Promise<T> {
      decisions++
      try {
        return await decide()
      } finally {
        decisions--
        flushDeferredStagedPatchClear()
      }
    },
    /** Until one of both is called, nothing is installed: the channel may be another one in a moment. */
    holdForChannelChange() {
      holds++
      let isOver = false
      const end = (act: () => void) => () => {
        if (isOver) return
        isOver = true
        holds--
        act()
        flushDeferredStagedPatchClear()
      }
      return { commit: end(clearStagedPatch), drop: end(() => {}) }
    },
    incrementApplyAttempts(): void {
      try {
        const info = parseJsonRecord(readAtomicFileSync(infoFile))
        if (!info) throw new Error('there is no patch info')
        const applyAttempts = readInfo().applyAttempts + 1
        atomicWriteFileSync(infoFile, JSON.stringify({ ...info, applyAttempts }))
        log.info(`applyAttempts incremented to ${applyAttempts} for v${info.version}`)
      } catch (error) {
        log.warn('incrementApplyAttempts failed:', errorText(error))
      }
    },
    /** The digest with which this package may be installed; null when it isn't the one that was published. */
    readStagedLinuxDebSha256(packagePath: string): string | null {
      if (!ready) {
        log.error('no trusted Linux installer digest/size in process state — refusing to install')
        return null
      }
      const { version, fileName } = readInfo()
      if (version === null || (fileName !== null && fileName !== path.basename(packagePath))) return null
      return ready.sha256
    },
  }
}
