/*
 * Stores the active owner's own context limits per model in a settings file and answers lookups
 * from it. Reads go through `readAll`, which gives nothing without an owner; writes build a new
 * set of limits inside an atomic update. Numbers pass the same clamp on the way in and when the
 * file is loaded, so both paths keep to the same bounds.
 */
import type { ModelContextTarget } from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Accounts } from '../accounts/types'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { Logger } from '../foundation/types'
import { MAX_CONTEXT_LIMIT, MAX_CONTEXT_LIMIT_ENTRIES, MIN_CONTEXT_LIMIT } from './limits'

interface Document {
  /** By agent, provider id and model id, joined by ":". */
  readonly limits: Readonly<Record<string, number>>
}

export interface ContextLimits {
  /** Null without a limit of the user's own. */
  read(target: ModelContextTarget): number | null
  /** All of them at once; undefined when there are none. */
  reader(): ((target: ModelContextTarget) => number | undefined) | undefined
  /** Null removes the limits. */
  write(targets: readonly ModelContextTarget[], limit: number | null): Promise<void>
}

const keyOf = ({ agent, providerId, modelId }: ModelContextTarget) => `${agent}:${providerId}:${modelId}`

export function createContextLimits(
  accounts: Pick<Accounts, 'ownerScopedUserDataPath' | 'getActiveAppSession'>,
  log: Logger,
): ContextLimits {
  const file = createOverrideSettingsFile<Document>({
    filePath: () => accounts.ownerScopedUserDataPath('model-context-limit-prefs.json'),
    defaults: { limits: {} },
    normalize: (value) => ({ limits: readLimits((value as { limits?: unknown }).limits, log) }),
    log,
    label: 'model context limit',
    logLoadedValue: false,
  })
  const readAll = (): Document['limits'] => {
    // Tested first, so that no file is read while nobody owns the data.
    if (accounts.getActiveAppSession().dataOwnerId === null) return {}
    file.invalidateIfChanged()
    return file.read().limits
  }
  return {
    read: (target) => readAll()[keyOf(target)] ?? null,
    reader() {
      const limits = readAll()
      // The returned function keeps the limits read now, so many lookups cost one read but don't
      // see later writes.
      return Object.keys(limits).length ? (target) => limits[keyOf(target)] : undefined
    },
    async write(targets, limit) {
      // Null means removal and undefined means a bad number, so the two must stay apart.
      const value = limit === null ? null : clampContextLimit(limit)
      if (value === undefined) throwIpcError('INVALID_PARAMS', 'invalid context limit')
      await file.updateAtomic(({ value: { limits } }) => {
        const next: Record<string, number> = { ...limits }
        for (const target of targets) {
          if (value === null) delete next[keyOf(target)]
          else next[keyOf(target)] = value
        }
        // Counted after all targets are applied: replacing a limit at full capacity works, and a
        // throw leaves none of the batch written.
        if (Object.keys(next).length > MAX_CONTEXT_LIMIT_ENTRIES) {
          throwIpcError('PRECONDITION_FAILED', 'context limit capacity exceeded')
        }
        return { limits: next }
      })
    },
  }
}

/**
 * Rounds before it applies the bounds: 0.4 is above zero, rounds to 0 and is then raised to the
 * minimum, whereas 0 itself is refused.
 */
function clampContextLimit(value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return undefined
  return Math.min(MAX_CONTEXT_LIMIT, Math.max(MIN_CONTEXT_LIMIT, Math.round(value)))
}

function readLimits(value: unknown, log: Logger): Record<string, number> {
  const limits = Object.entries(typeof value === 'object' && value !== null ? value : {}).flatMap(([key, limit]) => {
    const valid = clampContextLimit(limit)
    return key && valid !== undefined ? [[key, valid] as const] : []
  })
  // Invalid entries are already gone here, so they don't use up capacity; of the valid ones, those
  // first in key order stay.
  if (limits.length > MAX_CONTEXT_LIMIT_ENTRIES) log.warn('model context limit prefs truncated at hard cap on read')
  return Object.fromEntries(limits.slice(0, MAX_CONTEXT_LIMIT_ENTRIES))
}
