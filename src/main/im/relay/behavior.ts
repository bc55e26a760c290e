import type { HookBehavior } from '@marnu/maker-shared/hookControl'
import type { BehaviorPatch } from '@marnu/slack-hook-protocol/bindings'
import { HookNotConnectedError } from '@marnu/slack-hook-protocol/errors'
import { HOOK_FEATURE_PROVIDER_BEHAVIOR } from '@marnu/slack-hook-protocol/values'
import { errorText } from '../../foundation/errorCode'
import type { Logger } from '../../foundation/types'
import type { RelayConnection } from './connection'

interface BehaviorDeps {
  readonly connection: () => RelayConnection | undefined
  /** Of the account that is bound now. */
  readonly bindingId: () => string | undefined
  readonly onChange: () => void
  readonly log: Logger
}

/** How the company's Telegram bot behaves towards this user. The relay keeps it. */
export function createTelegramBehavior({ connection, bindingId, onChange, log }: BehaviorDeps) {
  let known: { readonly bindingId: string; readonly behavior: HookBehavior } | undefined

  /** Whom to ask, and about whom. */
  function reach() {
    const relay = connection()
    const id = bindingId()
    return relay?.has(HOOK_FEATURE_PROVIDER_BEHAVIOR) && id !== undefined ? { relay, id } : undefined
  }

  function note(id: string, { emojiReactions, replyQuoteDm, replyQuoteGroup }: Required<BehaviorPatch>): void {
    // Another account can have been bound since the question.
    if (bindingId() !== id) return
    const behavior = {
      emojiReactions: emojiReactions !== 'off',
      replyQuoteDm: replyQuoteDm === 'always',
      replyQuoteGroup: replyQuoteGroup !== 'off',
    }
    known = { bindingId: id, behavior }
    onChange()
  }

  return {
    /** Null while it isn't known, and where the relay offers no choice. */
    get: (): HookBehavior | null => (known && known.bindingId === reach()?.id ? known.behavior : null),
    /** An account was bound, or the relay is there again. */
    async read(): Promise<void> {
      const found = reach()
      if (!found) return
      const { relay, id } = found
      try {
        const answer = relay.ask('provider.behavior.get', (requestId) => ({
          ...{ requestId, provider: 'telegram', bindingId: id },
        }))
        note(id, await answer)
      } catch (error) {
        log.info('how the bot behaves is not known', { error: errorText(error) })
      }
    },
    async set(patch: Partial<HookBehavior>): Promise<void> {
      const found = reach()
      if (!found) throw new HookNotConnectedError('telegram')
      const { relay, id } = found
      const { emojiReactions, replyQuoteDm, replyQuoteGroup } = patch
      const answer = relay.ask('provider.behavior.set', (requestId) => ({
        ...{ requestId, provider: 'telegram', bindingId: id },
        ...(emojiReactions !== undefined && { emojiReactions: emojiReactions ? 'status' : 'off' }),
        ...(replyQuoteDm !== undefined && { replyQuoteDm: replyQuoteDm ? 'always' : 'off' }),
        ...(replyQuoteGroup !== undefined && { replyQuoteGroup: replyQuoteGroup ? 'always' : 'off' }),
      }))
      note(id, await answer)
    },
  }
}
