/*
 * Stores, for each owner, the name and the removed flag that providers are shown with. Reads and
 * updates go through one settings file; an update hands the current presentation to a callback,
 * saves what it answers and then reports a change. What is loaded or set is cut down to its valid
 * fields.
 */
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import { errorText } from '../../foundation/errorCode'
import { createOverrideSettingsFile } from '../../foundation/overrideSettings'
import type { Logger } from '../../foundation/types'
import type { ProviderPresentation, ProviderPresentationStore } from './types'

/** "openai" was there before the others and has the top level for itself. */
interface Document extends ProviderPresentation {
  readonly providers: Readonly<Record<string, ProviderPresentation>>
}

export interface PresentationOptions {
  readonly filePath: () => string
  readonly hasOwner: () => boolean
  readonly log: Logger
  readonly onChanged: () => void
}

/** How the user wants a provider that ships to be shown. */
export function createPresentationStore(options: PresentationOptions): ProviderPresentationStore {
  const { log } = options
  const file = createOverrideSettingsFile<Document>({
    filePath: options.filePath,
    defaults: { providers: {} },
    normalize,
    log,
    label: 'provider presentation',
    logLoadedValue: false,
  })

  function read(providerId: string): ProviderPresentation {
    if (!options.hasOwner()) return {}
    file.invalidateIfChanged()
    return presentationOf(file.read(), providerId)
  }

  async function update(providerId: string, change: (current: ProviderPresentation) => ProviderPresentation | null) {
    await file.updateAtomic(({ value }) => {
      const next = change(presentationOf(value, providerId))
      // Null leaves the stored values as they are; the notice below is still sent.
      if (!next) return {}
      // The patch goes over the top level, so a field missing in the new value has to be cleared
      // by name, or the old one would stay.
      if (providerId === 'openai') return { name: undefined, removed: undefined, ...next }
      return { providers: { ...value.providers, [providerId]: next } }
    })
    options.onChanged()
  }

  return {
    readProviderPresentation: read,
    async setProviderPresentation(providerId, presentation) {
      const { name } = presentation
      if (!isProviderId(providerId)) throwIpcError('INVALID_PARAMS', 'Invalid provider id')
      if (name !== undefined && (typeof name !== 'string' || !name.trim() || name.length > 128)) {
        throwIpcError('INVALID_PARAMS', 'Invalid provider name')
      }
      // A field left out keeps its value, while a name given as undefined is taken away: with Work
      // stored, setting just the removed flag keeps Work.
      await update(providerId, (current) => readPresentation({ ...current, ...presentation }))
    },
    async retainInvalidatedProviderPresentation(providerId) {
      try {
        // Only an undecided provider is marked; a removal by the user stays true.
        await update(providerId, (current) => (current.removed === undefined ? { ...current, removed: false } : null))
      } catch (error) {
        log.warn('Failed to retain invalidated provider', { providerId, error: errorText(error) })
      }
    },
  }
}

function presentationOf(document: Document, providerId: string): ProviderPresentation {
  // Reading the top level as a presentation picks name and removed and leaves the other providers
  // out.
  return providerId === 'openai' ? readPresentation(document) : (document.providers[providerId] ?? {})
}

function normalize(value: unknown): Document {
  const { providers, ...own } = value as Readonly<Record<string, unknown>>
  const entries = typeof providers === 'object' && providers !== null ? Object.entries(providers) : []
  return {
    ...readPresentation(own),
    providers: Object.fromEntries(
      entries.filter(([id]) => isProviderId(id)).map(([id, presentation]) => [id, readPresentation(presentation)]),
    ),
  }
}

function readPresentation(value: unknown): ProviderPresentation {
  const { name, removed } = (value ?? {}) as Readonly<Record<string, unknown>>
  // Each field is judged alone, so a bad name does not cost the removed flag. The limits match
  // those checked on setting, so an accepted name is not lost on loading.
  return {
    ...(typeof name === 'string' && name.trim() && name.length <= 128 ? { name } : {}),
    ...(typeof removed === 'boolean' ? { removed } : {}),
  }
}
