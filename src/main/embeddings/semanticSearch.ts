/*
 * Holds at most one embedder, made for the owner captured at its start, and starts it only if the
 * stored setting allows it. Switching the setting off revokes, which also forgets the cutoff, so a
 * later permission begins anew. A change of owner or disposing merely stops the embedder, and its
 * owner can go on from the same cutoff later.
 */
import { isRecord } from '@marnu/maker-shared/records'
import { createLogger } from '../foundation/logger'
import { createOverrideSettingsFile } from '../foundation/overrideSettings'
import type { CaptureOwner } from '../foundation/ownerWork'
import { type ChatHistoryEmbedder, createChatHistoryEmbedder } from '.'
import type { EmbeddingClientOptions } from './embeddingClient'

export interface SemanticSearchOptions {
  readonly gateway: EmbeddingClientOptions
  readonly captureOwner: CaptureOwner
  readonly settingsPath: () => string
}

/** Search by meaning for the owner whose turn it is, as long as that one allows it. */
export function createSemanticSearch({ gateway, captureOwner, settingsPath }: SemanticSearchOptions) {
  const log = createLogger('embeddings')
  const settings = createOverrideSettingsFile<{ readonly enabled: boolean }>({
    filePath: settingsPath,
    defaults: { enabled: false },
    // Only a stored true counts; "true" or 1 leaves it off.
    normalize: (value) => ({ enabled: isRecord(value) && value.enabled === true }),
    log,
    label: 'chat embedding',
  })
  let embedder: ChatHistoryEmbedder | undefined

  function readSetting() {
    settings.invalidateIfChanged()
    return { enabled: settings.read().enabled, host: gateway.baseUrl.host }
  }

  function take(): ChatHistoryEmbedder | undefined {
    // Cleared before the caller awaits the stop, so that current() doesn't hand out an embedder
    // that is ending.
    const last = embedder
    embedder = undefined
    return last
  }

  function start(): void {
    if (!embedder && readSetting().enabled) embedder = createChatHistoryEmbedder(captureOwner(), gateway)
  }

  return {
    readSetting,
    async allow(enabled: boolean): Promise<void> {
      // Written first, because start reads the setting again.
      settings.write('enabled', enabled)
      if (enabled) start()
      else await take()?.revoke()
    },
    /** Another owner is there, with a permission of their own. */
    async changeOwner(): Promise<void> {
      await take()?.stop()
      start()
    },
    /** Nothing while it isn't allowed. */
    current: () => embedder,
    dispose: () => take()?.stop(),
  }
}
