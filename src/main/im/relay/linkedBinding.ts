/*
 * Binds one chat account to this computer through the relay and tracks how far that has come. The
 * relay's last report is held in memory, the confirmed account in the settings. A request goes out
 * through start, the relay's reports come in through onState, and these store or remove the
 * account and set a timer for the link. A start that could not be sent is repeated by onWelcome.
 */
import { randomUUID } from 'node:crypto'
import type { ProviderBinding } from '@marnu/slack-hook-protocol/bindings'
import {
  telegramBotUrl,
  validateTelegramExternalUrl,
  validateXExternalUrl,
  xProfileUrl,
} from '@marnu/slack-hook-protocol/links'
import { HOOK_FEATURE_BIND, type LinkedProvider } from '@marnu/slack-hook-protocol/values'
import { type Clock, systemClock } from '../../foundation/clock'
import type { RelayConnection } from './connection'
import type { RelaySettingsStore } from './settings'
import type { Binding } from './slackBinding'

/**
 * The longest wait for an open link, 900,000 ms, even if the relay names a later expiry.
 */
const DEFAULT_PROVIDER_BIND_TIMEOUT_MS = 15 * 60_000

const NOTHING = {
  ...{ attemptId: null, bindingId: null, principalId: null, principalName: null, scopeId: null, scopeName: null },
  ...{ connectUrl: null, expiresAt: null, reason: null, remediationUrl: null, actions: [] },
} as const

const CHECK_LINK = { telegram: validateTelegramExternalUrl, x: validateXExternalUrl }
const isOpen = (binding: ProviderBinding | null) =>
  binding?.state === 'pending' || binding?.state === 'awaiting_confirmation'

interface LinkedDeps {
  readonly provider: LinkedProvider
  readonly settings: RelaySettingsStore
  readonly connection: () => RelayConnection | undefined
  readonly onChange: () => void
  readonly clock?: Clock
}

/** The one account of Telegram or X that reaches this computer. It is bound by a link that the relay gives out. */
export function createLinkedBinding({ provider, settings, connection, onChange, clock = systemClock }: LinkedDeps) {
  let binding: ProviderBinding | null = null
  // True after a start that could not be sent, until a later start succeeds or cancel gives it up.
  let isWanted = false
  let cancelWatchdog = () => {}
  const bound = () => settings.get().bindings[provider]

  // A confirmation that lacks bindingId or scopeName leaves the settings as they are, and so do
  // states such as pending or failed. An account bound earlier thus survives a new attempt that
  // comes to nothing.
  function remember(next: ProviderBinding): void {
    const { [provider]: _, ...others } = settings.get().bindings
    const { state, bindingId, principalName, scopeName } = next
    if (state === 'confirmed' && bindingId && scopeName) {
      settings.change({ bindings: { ...others, [provider]: { bindingId, principalName, scopeName } } })
    } else if (state === 'revoked' || state === 'none' || state === 'superseded') settings.change({ bindings: others })
  }

  function close(state: 'expired' | 'failed', reason: string): void {
    cancelWatchdog()
    if (!binding) return
    binding = { ...binding, state, reason, connectUrl: null, expiresAt: null, actions: ['retry'] }
    onChange()
  }

  function start(): boolean {
    const relay = connection()
    // Without a connection, without the feature or with a failed send, the wish is kept and
    // binding stays untouched.
    isWanted = !(
      relay?.has(HOOK_FEATURE_BIND) && relay.send('provider.bind.start', { requestId: randomUUID(), provider })
    )
    if (isWanted) return false
    binding = { ...NOTHING, provider, state: 'pending' }
    onChange()
    return true
  }

  const own: Binding & { readonly onState: (state: ProviderBinding) => void } = {
    accounts() {
      const known = bound()
      return known ? [{ id: known.bindingId, name: known.scopeName, userName: known.principalName }] : []
    },
    // A confirmed or revoked binding gives null here. An open one is 'waiting' once it has a link
    // and 'pending' before that.
    pending: () =>
      binding && (isOpen(binding) || binding.state === 'failed' || binding.state === 'expired')
        ? {
            state: isOpen(binding) ? (binding.connectUrl ? 'waiting' : 'pending') : readEnd(binding),
            message: null,
            canOpen: binding.connectUrl !== null,
          }
        : null,
    canAdd: () => false,
    onWelcome() {
      if (isWanted && !bound()) start()
    },
    onState(next) {
      if (next.provider !== provider) return
      cancelWatchdog()
      binding = next
      remember(next)
      if (isOpen(next) && next.expiresAt !== null) {
        // With an expiry 10 minutes ahead the timer runs 10 minutes, with one an hour ahead 15,
        // and with one already past 0. When it fires, isOpen is asked again, as the attempt may
        // have ended by then.
        const left = Math.max(0, next.expiresAt - clock.now())
        const expire = () => isOpen(binding) && close('expired', 'expired')
        cancelWatchdog = clock.setTimer(expire, Math.min(DEFAULT_PROVIDER_BIND_TIMEOUT_MS, left))
      }
      onChange()
    },
    start,
    pageToOpen(page) {
      const name = bound()?.scopeName
      const links = {
        bind: binding?.connectUrl,
        account: name && (provider === 'x' ? xProfileUrl(name) : telegramBotUrl(name)),
        group: name && provider === 'telegram' ? `${telegramBotUrl(name)}?startgroup=true` : undefined,
      }
      const link = links[page]
      return link ? CHECK_LINK[provider](link) : undefined
    },
    cancel() {
      isWanted = false
      // There is no attemptId until the relay has reported one, so an earlier cancel is not sent
      // and ends the attempt here alone.
      const { attemptId = null } = binding ?? {}
      if (attemptId && isOpen(binding)) {
        connection()?.send('provider.bind.cancel', { requestId: randomUUID(), provider, attemptId })
      }
      cancelWatchdog()
      binding = null
      onChange()
    },
    // True also for an id that is not bound here, as nothing is left to do. False without a
    // connection.
    async unbind(bindingId) {
      if (bound()?.bindingId !== bindingId) return true
      // It is gone once the relay says so.
      return connection()?.send('provider.bind.revoke', { requestId: randomUUID(), provider, bindingId }) ?? false
    },
    dispose() {
      cancelWatchdog()
      binding = null
    },
  }
  return own
}

const readEnd = ({ state }: ProviderBinding) => (state === 'expired' ? 'expired' : 'failed')
