/*
 * Keeps the list of providers that are lent out in a settings file of the owner, and beside it, in
 * memory, one abort controller for each provider in use. Work done for another computer holds the
 * signal from whileLent, and set aborts that signal when the permission is withdrawn.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isRecord } from '@marnu/maker-shared/records'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'

const MAX_ENTRIES = 500

interface Stored {
  readonly allowedProviders: Readonly<Record<string, true>>
}

interface LentProvidersOptions {
  readonly filePath: () => string
  readonly hasOwner: () => boolean
  readonly log: Logger
}

/** Which providers of this computer the account's other ones may use. None, until the user says so here. */
export function createLentProviders({ filePath, hasOwner, log }: LentProvidersOptions) {
  const file = createOverrideSettingsFile<Stored>({
    filePath,
    defaults: { allowedProviders: {} },
    normalize: (value) => ({ allowedProviders: readAllowed(isRecord(value) ? value.allowedProviders : undefined) }),
    log,
    label: 'remote provider access',
  })
  function read(): Stored['allowedProviders'] {
    if (!hasOwner()) return {}
    file.invalidateIfChanged()
    return file.read().allowedProviders
  }
  /** For many providers with one look at the file. */
  function reader(): (providerId: string) => boolean {
    const allowed = read()
    // Answers from the list as it was when the reader was made; a later change needs a new reader.
    return (providerId) => Object.hasOwn(allowed, providerId)
  }
  const lent = new Map<string, AbortController>()
  return {
    reader,
    /** Aborted once it is lent no more; nothing for one that isn't. */
    whileLent(providerId: string): AbortSignal | undefined {
      if (!reader()(providerId)) return undefined
      // Everyone who asks while the provider is lent shares one controller, so a single abort
      // reaches them all.
      const known = lent.get(providerId) ?? new AbortController()
      lent.set(providerId, known)
      return known.signal
    },
    async set(providerId: string, isLent: boolean): Promise<void> {
      await file.updateAtomic(({ value: { allowedProviders } }) => {
        const { [providerId]: known, ...others } = allowedProviders
        // Already as wanted, so no change is handed back and the limit isn't checked.
        if ((known ?? false) === isLent) return {}
        // With 499 others one more fits; with 500 the update throws and nothing is aborted or
        // logged.
        if (isLent && Object.keys(others).length >= MAX_ENTRIES) {
          throwIpcError('PRECONDITION_FAILED', 'remote provider access limit reached')
        }
        return { allowedProviders: isLent ? { ...others, [providerId]: true } : others }
      })
      // This comes after the write, so a failed write leaves running work alone. Deleting the
      // controller matters: lending the provider again must give a fresh signal, not one already
      // aborted.
      if (!isLent) {
        lent.get(providerId)?.abort(new Error(`"${providerId}" is not open to other computers any more`))
        lent.delete(providerId)
      }
      log.info('remote provider access updated', { providerId, isLent })
    },
  }
}

function readAllowed(value: unknown): Stored['allowedProviders'] {
  const entries = Object.entries(isRecord(value) ? value : {})
  // Only a literal true allows a provider; any other value counts as not lent.
  const allowed = entries.flatMap(([id, isAllowed]) =>
    isAllowed === true && isProviderId(id) ? [[id, true] as const] : [],
  )
  return Object.fromEntries(allowed.slice(0, MAX_ENTRIES))
}
