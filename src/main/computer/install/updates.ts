/*
 * Keeps track of whether a newer driver release exists, with the last answer cached for six hours.
 * `check` returns the cache or joins the one running request in `start`, whose result `commit`
 * merges with what was known. `revalidateTarget` confirms the offered version or looks for
 * another, and `during` wraps an install so that `check` keeps giving the cached answer meanwhile.
 * They share the four variables at the top of `createDriverUpdates`.
 */
import type { DriverUpdate } from '@marnu/maker-shared/channels'
import semver from 'semver'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import {
  type DriverRelease,
  fetchLatestRelease,
  fetchRelease,
  getCuaDriverReleaseAssetName,
  isInstallable,
} from './release'

const REFRESH_MS = 6 * 60 * 60_000

type Check = Omit<DriverUpdate, 'updating'>
type Fetch = typeof globalThis.fetch

interface UpdateOptions {
  readonly fetch: Fetch
  readonly readVersion: () => Promise<string | null>
  readonly log: Pick<Logger, 'warn'>
  readonly now?: () => number
}

/** Whether there is a newer driver, asked for no more often than needed. */
export function createDriverUpdates({ fetch, readVersion, log, now = Date.now }: UpdateOptions) {
  let cached: Check | undefined
  let checking: Promise<Check> | undefined
  let fetchedAt = 0
  let isUpdating = false

  // `semver.gt` throws on text that is no version, so an odd `current` has to be sorted out first
  // and gives false.
  const isNewer = (latest: string | null, current: string | null) =>
    Boolean(latest && current && semver.valid(current) && semver.gt(latest, current))

  async function check(skipped?: ReadonlySet<string>): Promise<Check> {
    const currentVersion = await readVersion()
    const base = { currentVersion, latestVersion: null, updateAvailable: false, checkedAt: now() }
    // The version is a filler: only platform and processor decide whether the name is null.
    if (!getCuaDriverReleaseAssetName('0.0.0')) return { ...base, checkStatus: 'unsupported' }
    let latest: DriverRelease | null
    try {
      latest = await fetchLatestRelease(fetch, skipped)
    } catch (error) {
      log.warn("the driver's releases are not known", { error: errorText(error) })
      return { ...base, checkStatus: 'failed' }
    }
    const latestVersion = latest?.version ?? null
    return { ...base, latestVersion, updateAvailable: isNewer(latestVersion, currentVersion), checkStatus: 'ok' }
  }

  /** What was known of the newest one stays known while nobody can be asked. */
  function commit(found: Check): Check {
    const before = cached
    // If 1.3.0 was offered and a later request fails, it stays offered to a driver at 1.2.0, but
    // not once 1.3.0 is installed. The status of the new request is kept.
    const tellsAll = found.latestVersion !== null || found.currentVersion === null || !before
    cached = tellsAll
      ? found
      : {
          ...found,
          latestVersion: before.latestVersion,
          updateAvailable: before.updateAvailable && isNewer(before.latestVersion, found.currentVersion),
        }
    return cached
  }

  function start(): Promise<Check> {
    if (checking) return checking
    const own: Promise<Check> = check()
      .then((found): Check | Promise<Check> => {
        if (checking === own) return commit(found)
        return checking ?? cached ?? start()
      })
      .finally(() => {
        if (checking === own) checking = undefined
        // Also set after a failed request, so an outage doesn't lead to a new request at every
        // call.
        fetchedAt = now()
      })
    checking = own
    return own
  }

  return {
    async check({ force = false } = {}): Promise<DriverUpdate> {
      const isFresh = !force && now() - fetchedAt < REFRESH_MS && !checking
      // During an install even `force` gets the cached answer; with nothing cached, a request is
      // made all the same.
      const found = cached && (isUpdating || isFresh) ? cached : await start()
      return { ...found, updating: isUpdating }
    },
    /** The version to install now: the offered one may be gone. Null: there is none. */
    async revalidateTarget(): Promise<string | null> {
      const target = cached?.updateAvailable ? cached.latestVersion : null
      if (!target) return null
      try {
        const release = await fetchRelease(fetch, target).catch(() => undefined)
        if (release && isInstallable(release)) return target
        // Stored without `commit`, which could bring the skipped version back from the old answer.
        cached = await check(new Set([target]))
        return cached.updateAvailable ? cached.latestVersion : null
      } finally {
        fetchedAt = now()
      }
    },
    /** While one is installed, what is known stays as it is. */
    async during<T>(install: () => Promise<T>): Promise<T> {
      isUpdating = true
      try {
        return await install()
      } finally {
        isUpdating = false
        // Another version is there now, or the old one still.
        fetchedAt = 0
      }
    },
  }
}
