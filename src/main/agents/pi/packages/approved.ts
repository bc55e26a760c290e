import { errorText } from '../../../foundation/errorCode'
import type { Logger } from '../../../foundation/types'
import { type PiPackageSetting, settingFor, textSettingFor } from './packageSetting'
import { kindOf } from './packageSources'
import { PackageStore, type StoredPackage } from './packageStore'
import { fingerprintOf, listTree, markOfFiles } from './packageTree'

export interface ApprovedPackages {
  /** Changes when a new process would load something else. */
  readonly state: () => string
  readonly load: () => Promise<LoadablePackages>
}

export interface LoadablePackages {
  readonly settings: readonly PiPackageSetting[]
  /** One is left out, since it isn't any more what the user has approved. */
  readonly hasChanged: boolean
}

/** What the user has installed and approved, as each new pi process gets it. */
export function createApprovedPackages(runtimeRoot: string, log: Pick<Logger, 'warn'>): ApprovedPackages {
  const store = new PackageStore(runtimeRoot)

  function readEnabled(): readonly StoredPackage[] {
    try {
      return store.read().filter(({ isEnabled, needsApproval, approved }) => isEnabled && (!needsApproval || approved))
    } catch (error) {
      log.warn('pi starts without its packages', { error: errorText(error) })
      return []
    }
  }

  /** Nothing for one that may not be loaded. */
  async function settingOf(entry: StoredPackage): Promise<PiPackageSetting | undefined> {
    const about = [store.placeOf(entry), kindOf(entry.source)] as const
    try {
      // Whatever it may have become meanwhile, nothing of it runs.
      if (!entry.approved) return await textSettingFor(...about)
      if (await isAsApproved(store, entry)) return await settingFor(...about)
      log.warn('a pi package has changed and waits for its approval', { source: entry.source })
    } catch (error) {
      log.warn('a pi package can not be loaded', { source: entry.source, error: errorText(error) })
    }
    return undefined
  }

  return {
    state: () => JSON.stringify(readEnabled().map(({ place, approved }) => [place, approved?.fingerprint])),
    async load() {
      const found = await Promise.all(readEnabled().map(settingOf))
      const settings = found.filter((setting) => setting !== undefined)
      return { settings, hasChanged: settings.length < found.length }
    },
  }
}

async function isAsApproved(store: PackageStore, entry: StoredPackage): Promise<boolean> {
  const files = await listTree(store.treeOf(entry))
  const { approved } = entry
  return approved?.mark === markOfFiles(files) || approved?.fingerprint === (await fingerprintOf(files))
}
