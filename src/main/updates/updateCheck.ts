/*
 * Reads the published manifests, compares the newest version with the running one and the staged
 * one, and downloads its package when it is newer than both. A request runs from check through
 * look and findNewest to fetchPackage, which hands the finished file to the patch keeper and
 * reports its progress to the status keeper. Lookups are shared per channel epoch, the number that
 * the patch keeper raises when a channel is left. An unreadable manifest or a failed download
 * becomes an answer string, not an exception.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { UpdateCheckResult } from '@marnu/maker-shared/channels'
import { readBoundedText } from '../foundation/boundedText'
import type { Clock } from '../foundation/clock'
import { download } from '../foundation/download'
import { errorText } from '../foundation/errorCode'
import { timeLimit } from '../foundation/timeLimit'
import type { Logger } from '../foundation/types'
import type { Installation } from './installation'
import { isPublishedPackage } from './installer/packageDigest'
import { CHECK_ANSWER_MS, MANIFEST_TIMEOUT_MS, MAX_APPLY_ATTEMPTS, MAX_MANIFEST_BYTES } from './limits'
import {
  addressOf,
  isBelow,
  isNewer,
  isUsableBetaManifest,
  manifestPlace,
  type PublishedVersion,
  platformKey,
  readManifest,
} from './manifest'
import type { PatchKeeper } from './stagedPatch'
import type { StatusKeeper } from './status'
import { supportsBetaUpdateChannel } from './updateSettings'

const BETA_PROBE_TIMEOUT_MS = 8000

export interface UpdateCheckOptions {
  /** Below it lie the manifests, and all that they lead to. */
  readonly base: string
  /**
   * Packages lie here as version, dash, published file name; removeOthers and tidyUp recognise
   * them by that beginning.
   */
  readonly folder: string
  readonly runningVersion: string
  readonly installation: Installation
  /**
   * Asked anew at each lookup, so a changed setting counts without building this again.
   */
  readonly followsBeta: () => boolean
  readonly patches: PatchKeeper
  readonly status: StatusKeeper
  readonly fetch: typeof globalThis.fetch
  readonly clock: Clock
  readonly log: Logger
}

/** Looks for a newer version and has it ready before anybody needs it. */
export function createUpdateCheck(options: UpdateCheckOptions) {
  const { base, folder, runningVersion, installation, followsBeta, patches, status, fetch, clock, log } = options
  const { platform, arch } = process
  let underWay: { readonly epoch: number; readonly result: Promise<UpdateCheckResult> } | undefined

  async function readText(place: string, signal: AbortSignal): Promise<string> {
    // A redirect makes the fetch fail, so the text can only come from the address built on the
    // base.
    const response = await fetch(addressOf(base, place, clock.now()), { signal, redirect: 'error' })
    if (response.status === 200) return readBoundedText(response, MAX_MANIFEST_BYTES)
    await response.body?.cancel()
    throw new Error(`HTTP ${response.status}`)
  }

  /** Who follows test versions gets a finished one that is newer. */
  async function findNewest(): Promise<PublishedVersion | null> {
    const channels = followsBeta() && supportsBetaUpdateChannel(platform, arch) ? [true, false] : [false]
    // Each channel catches its own failure: one unreadable manifest neither rejects the whole nor
    // hides what the other offers. The empty array it leaves vanishes in flat().
    const found = await Promise.all(
      channels.map(async (isBeta) => {
        try {
          const text = await readText(manifestPlace(platformKey(), isBeta), timeLimit(MANIFEST_TIMEOUT_MS))
          const published = readManifest(text, base, platform)
          if (!published) log.warn('the manifest names no package that could be verified', { isBeta })
          return published ?? []
        } catch (error) {
          log.info('the manifest could not be read', { isBeta, error: errorText(error) })
          return []
        }
      }),
    )
    // On equal versions the earlier entry stays, which is the one of the test channel. Null when
    // no channel gave a package.
    return found
      .flat()
      .reduce<PublishedVersion | null>(
        (newest, one) => (newest && !isNewer(one.version, newest.version) ? newest : one),
        null,
      )
  }

  /** "download_failed" leaves what was ready before as it is. */
  async function fetchPackage(published: PublishedVersion): Promise<UpdateCheckResult> {
    const { version, address, fileName, sha256, size } = published
    // Taken before the first await, so that leaving the channel during the download aborts this
    // signal and makes this epoch outdated.
    const { epoch, signal } = patches.beginDownload()
    const before = patches.get()
    status.set({ status: before ? 'superseding' : 'downloading', version })
    const file = path.join(folder, `${version}-${fileName}`)
    try {
      await fs.promises.mkdir(folder, { recursive: true, mode: 0o700 })
      // What an earlier run has left counts only with every byte.
      if (fs.existsSync(file) && !(await isPublishedPackage(file, published))) await fs.promises.rm(file)
      const request = { address, isAllowed: (next: string) => isBelow(base, next), file, size, sha256 }
      // 7,549 of 15,000 bytes are 50.3 percent and count as 50; the status keeper drops a repeated
      // value.
      const onProgress = (bytes: number) => status.progress(Math.floor((bytes / size) * 100))
      await download(request, { fetch, signal, onProgress })
      // The channel may have been left just as the last byte came. stage doesn't compare epochs
      // itself, so this has to come first.
      if (!patches.isCurrent(epoch)) return 'idle'
      // Staged before the status says "ready", because setting the status calls its listener at
      // once, and that may ask for the package.
      patches.stage({ version, file, epoch, sha256, size })
      status.set({ status: 'ready', version })
      // stage has already tried to remove the earlier file unless its clearing is deferred; in
      // that case it has to survive here too.
      await removeOthers([file, before?.file])
      return 'ready'
    } catch (error) {
      // An abort through a channel change also lands here, and is no failure to report.
      if (!patches.isCurrent(epoch)) return 'idle'
      log.warn('the new version could not be fetched', { version, error: errorText(error) })
      // If 1.1.0 was ready and 1.2.0 fails, the status returns to "ready" with 1.1.0, while the
      // caller still hears "download_failed".
      const kept = patches.get()
      status.set(kept ? { status: 'ready', version: kept.version } : { status: 'error', errorCode: 'download_failed' })
      return 'download_failed'
    } finally {
      // The keeper puts off a deferred clear while the status is "downloading" or "superseding",
      // so it is asked again now.
      patches.flushDeferredStagedPatchClear()
    }
  }

  /** Packages of versions that nobody installs any more. */
  async function removeOthers(kept: readonly (string | undefined)[]): Promise<void> {
    for (const name of await fs.promises.readdir(folder)) {
      const place = path.join(folder, name)
      // The info file patch-info.json lies in the same folder and must stay; it doesn't begin with
      // three numbers.
      if (!/^\d+\.\d+\.\d+/.test(name) || kept.includes(place)) continue
      await fs.promises.rm(place, { force: true }).catch(() => {}) // it only takes room
    }
  }

  async function look(): Promise<UpdateCheckResult> {
    if (installation.kind === 'clone') return 'manual_download'
    const published = await findNewest()
    if (!published) return 'manifest_failed'
    if (!isNewer(published.version, runningVersion)) return 'idle'
    // Only after the comparison, so that such an installation is sent to a manual download just
    // when there is something newer.
    if (installation.kind === 'by-hand') return 'manual_download'
    const ready = patches.get()
    if (ready && !isNewer(published.version, ready.version)) return 'ready'
    return fetchPackage(published)
  }

  /** All who ask while somebody looks get the same answer. */
  function check(): Promise<UpdateCheckResult> {
    // Only reads the epoch; no download starts here. A lookup begun before a channel change is not
    // shared with those who ask after it.
    const { epoch } = patches.beginDownload()
    if (underWay?.epoch === epoch) return underWay.result
    const result = look().finally(() => {
      // A lookup of a newer epoch may have taken the place meanwhile, and must not be cleared by
      // the older one.
      if (underWay?.result === result) underWay = undefined
    })
    underWay = { epoch, result }
    return result
  }

  return {
    check,
    /** The same for somebody who waits: a long download goes on without him. */
    async checkForUpdate(): Promise<UpdateCheckResult> {
      const result = check()
      for (;;) {
        const soon = new Promise<'later'>((resolve) => void clock.setTimer(() => resolve('later'), CHECK_ANSWER_MS))
        const answer = await Promise.race([result, soon])
        if (answer !== 'later') return answer
        // While the manifests are still being read there is nothing to tell yet, so another round
        // of waiting begins.
        if (['downloading', 'superseding'].includes(status.get().status)) return 'downloading'
      }
    },
    /** Forgets what an earlier run has left when it is in force by now, or never will be. */
    tidyUp(): void {
      const { version, applyAttempts } = patches.readInfo()
      if (version === null) return
      // Kept only while it is newer than the running version and has attempts left; 1.2.0 goes
      // once 1.2.0 runs.
      if (isNewer(version, runningVersion) && applyAttempts < MAX_APPLY_ATTEMPTS) return
      log.info('a package of an earlier run is removed', { version, applyAttempts })
      for (const name of fs.readdirSync(folder)) {
        if (name.startsWith(`${version}-`)) fs.rmSync(path.join(folder, name), { force: true })
      }
      patches.forget()
    },
    /** Whether there is a test version for this computer. Never fails. */
    async probeBetaManifest(timeoutMs = BETA_PROBE_TIMEOUT_MS): Promise<boolean> {
      if (!supportsBetaUpdateChannel(platform, arch)) return false
      // Answered without a request: a clone downloads no package here anyway.
      if (installation.kind === 'clone') return true
      try {
        return isUsableBetaManifest(await readText(manifestPlace(platformKey(), true), timeLimit(timeoutMs)), platform)
      } catch {
        return false
      }
    },
  }
}
