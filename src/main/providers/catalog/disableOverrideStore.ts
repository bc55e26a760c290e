/*
 * Keeps which providers and models the owner has switched off, in a settings file of that owner.
 * The setters read the current sections, work out new ones without touching the old, and pass
 * whole sections to one write function, which saves them and then reports the change so that the
 * catalog is merged anew. Calls that alter nothing end before the write.
 */
import {
  bareModelId,
  type DisableOverrides,
  isModelDisabled,
  isProviderDisabled,
  isUniqueBareId,
  modelDisableKey,
} from '@marnu/model-providers/disableOverrides'
import { errorText } from '../../foundation/errorCode'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import { MAX_ENTRIES_PER_SECTION, MAX_OVERRIDES_BYTES } from './limits'
import type { DisableOverrideStore } from './types'

type Section = Readonly<Record<string, true>>
const NOTHING: DisableOverrides = { disabledProviders: {}, disabledModels: {} }

export interface DisableOverrideOptions {
  /** Throws while there is no owner. */
  readonly filePath: () => string
  readonly hasOwner: () => boolean
  readonly log: Logger
  readonly onChanged: () => void
}

export function createDisableOverrideStore(options: DisableOverrideOptions): DisableOverrideStore {
  const { log } = options
  const file = createOverrideSettingsFile<DisableOverrides>({
    filePath: options.filePath,
    defaults: NOTHING,
    normalize,
    log,
    label: 'model access',
    maxBytes: MAX_OVERRIDES_BYTES,
    logLoadedValue: false,
  })

  function read(): DisableOverrides {
    // Has to come first, as the file has no path without an owner.
    if (!options.hasOwner()) return NOTHING
    file.invalidateIfChanged()
    return file.read()
  }

  function write(patch: Partial<DisableOverrides>): void {
    file.writePatch(patch)
    // Comes after the write, so that listeners read the new state and hear nothing of a write that
    // threw.
    options.onChanged()
  }

  // Answers exactly what it took out, so that the entries can be put back, or null when there was
  // nothing and no write was needed.
  function clear(providerId: string): DisableOverrides | null {
    const { disabledProviders, disabledModels } = read()
    // The key of an empty model id is the provider's prefix: p: takes p:m1 along but not px:m1.
    const isOwn = (key: string) => key.startsWith(modelDisableKey(providerId, ''))
    const [own, others] = split(disabledModels, isOwn)
    const [flag, rest] = split(disabledProviders, (id) => id === providerId)
    if (!Object.keys(own).length && !Object.keys(flag).length) return null
    write({ disabledProviders: rest, disabledModels: others })
    return { disabledProviders: flag, disabledModels: own }
  }

  return {
    read,
    setProviderDisabled(providerId, disabled) {
      const overrides = read()
      if (isProviderDisabled(overrides, providerId) === disabled) return
      const { next, dropped } = withKeys(overrides.disabledProviders, [providerId], disabled)
      const cap = MAX_ENTRIES_PER_SECTION
      if (dropped) return log.warn('provider disable entry dropped: section at hard cap', { providerId, cap })
      write({ disabledProviders: next })
      log.info('provider access override written', { providerId, disabled })
    },
    setModelsDisabled(providerId, modelIds, disabled) {
      const { disabledModels } = read()
      const keys = modelIds.filter(Boolean).map((id) => modelDisableKey(providerId, id))
      const { next, dropped, changed } = withKeys(disabledModels, keys, disabled)
      if (dropped) {
        const cap = MAX_ENTRIES_PER_SECTION
        log.warn('model disable entries dropped: section at hard cap', { providerId, dropped, cap })
      }
      // Some keys may fit while others are dropped, so a warning and a write can both happen in
      // one call.
      if (!changed) return
      write({ disabledModels: next })
      log.info('model access override written', { providerId, disabled, changed })
    },
    migrateLegacyNamespacedModelDisableOverrides(providerId, modelIds) {
      const overrides = read()
      // An id moves only when it differs from its bare form, the bare entry is switched off and
      // the bare id is unique in the list.
      const moved = [...new Set(modelIds)].filter((id) => {
        const bare = bareModelId(id)
        return bare !== id && isModelDisabled(overrides, providerId, bare) && isUniqueBareId(bare, modelIds)
      })
      if (!moved.length) return
      const key = (id: string) => modelDisableKey(providerId, id)
      const bareKeys = moved.map((id) => key(bareModelId(id)))
      // Taking the bare keys out first makes room: with 5000 entries and two ids to move, the
      // section goes to 4998 and back to 5000. Adding first would hit the cap and lose the new
      // entries.
      const without = withKeys(overrides.disabledModels, bareKeys, false).next
      write({ disabledModels: withKeys(without, moved.map(key), true).next })
      log.info('legacy namespaced model disable overrides migrated', { providerId, count: moved.length })
    },
    clearProviderDisableOverrides(providerId) {
      if (clear(providerId)) log.info('provider disable overrides cleared on delete', { providerId })
    },
    stageProviderDisableOverridesClear(providerId) {
      const cleared = clear(providerId)
      return () => {
        if (!cleared) return true
        try {
          // Read afresh, so that entries switched off since the removal are kept beside the
          // restored ones.
          const { disabledProviders, disabledModels } = read()
          write({
            disabledProviders: { ...disabledProviders, ...cleared.disabledProviders },
            disabledModels: { ...disabledModels, ...cleared.disabledModels },
          })
          return true
        } catch (error) {
          log.warn('restore provider disable overrides failed', { providerId, error: errorText(error) })
          return false
        }
      }
    },
  }
}

function withKeys(section: Section, keys: readonly string[], disabled: boolean) {
  const next: Record<string, true> = { ...section }
  let size = Object.keys(next).length
  let changed = 0
  let dropped = 0
  for (const key of keys) {
    // A key that is already as wanted counts neither as changed nor as dropped, so it passes even
    // in a full section.
    if (Object.hasOwn(next, key) === disabled) continue
    // With 4999 entries and two new keys, the first brings the size to 5000 and the second is
    // dropped. Removals are not capped.
    if (disabled && size >= MAX_ENTRIES_PER_SECTION) {
      dropped++
      continue
    }
    if (disabled) next[key] = true
    else delete next[key]
    size += disabled ? 1 : -1
    changed++
  }
  return { next, changed, dropped }
}

function split(section: Section, isOwn: (key: string) => boolean): [own: Section, others: Section] {
  const entries = Object.entries(section)
  return [
    Object.fromEntries(entries.filter(([key]) => isOwn(key))),
    Object.fromEntries(entries.filter(([key]) => !isOwn(key))),
  ]
}

function normalize(value: unknown): DisableOverrides {
  const { disabledProviders, disabledModels } = value as Readonly<Record<string, unknown>>
  return { disabledProviders: readSection(disabledProviders), disabledModels: readSection(disabledModels) }
}

function readSection(value: unknown): Section {
  const entries = typeof value === 'object' && value !== null ? Object.entries(value) : []
  // Filtering before cutting keeps invalid entries from using up places under the cap.
  const set = entries.filter(([key, flag]) => key && flag === true).slice(0, MAX_ENTRIES_PER_SECTION)
  return Object.fromEntries(set) as Section
}
