/*
 * Binds Slack teams to this computer and keeps at most one attempt at a time in memory, while the
 * bound teams live in the settings. An attempt begins with start, or on the next welcome if the
 * relay was out of reach. The relay then reports how it goes through onProgress and who is bound
 * through onState, whose list replaces the stored one. If the app is not installed, a timer ends
 * the attempt, and onGivenUp is called when no team is connected.
 */
import type { HookAccount, HookPage, HookPendingBind } from '@marnu/maker-shared/hookControl'
import type { BindProgress, BindState, SlackBinding } from '@marnu/slack-hook-protocol/bindings'
import { validateSlackExternalUrl } from '@marnu/slack-hook-protocol/links'
import {
  HOOK_BIND_REASON_NOT_INSTALLED,
  HOOK_FEATURE_MULTI_TEAM,
  HOOK_FEATURE_SLACK_COMMUNICATIONS,
} from '@marnu/slack-hook-protocol/values'
import { type Clock, systemClock } from '../../foundation/clock'
import type { RelayConnection } from './connection'
import type { RelaySettingsStore } from './settings'

/** For so long the user can install the app in Slack. */
const DEFAULT_INSTALL_WAIT_TIMEOUT_MS = 10 * 60_000

/** Who reaches this computer through one service, and how somebody comes to. */
export interface Binding {
  accounts(): readonly HookAccount[]
  pending(): HookPendingBind | null
  canAdd(): boolean
  /** The relay has said welcome. */
  onWelcome(): void
  /** False where the relay is out of reach. */
  start(): boolean
  /** Checked: it leads to the service itself. */
  pageToOpen(page: HookPage): string | undefined
  cancel(): void
  unbind(accountId: string): Promise<boolean>
  dispose(): void
}

interface SlackDeps {
  readonly settings: RelaySettingsStore
  readonly connection: () => RelayConnection | undefined
  readonly onChange: () => void
  /** Nobody has installed the app in time, and nobody is connected. */
  readonly onGivenUp: () => void
  readonly clock?: Clock
}

export function createSlackBinding({ settings, connection, onChange, onGivenUp, clock = systemClock }: SlackDeps) {
  let progress: BindProgress | null = null
  // Remembers a start that could not be sent, until the relay says welcome or the wish is dropped.
  let isWanted = false
  // Begins as a function that does nothing, so it can be called without asking whether a timer
  // runs.
  let cancelWait = () => {}
  const bindings = () => settings.get().slackBindings
  // Teams that another computer has taken over are shown but do not count as connected.
  const live = () => bindings().filter(({ displaced }) => !displaced)

  function keep(next: readonly SlackBinding[]): void {
    settings.change({ slackBindings: next })
    onChange()
  }

  // Stops the timer as well, or it would later end an attempt that began after this one. It tells
  // nobody, so callers that change what is shown call onChange themselves.
  function drop(): void {
    cancelWait()
    progress = null
    isWanted = false
  }

  function start(teamId?: string): boolean {
    const relay = connection()
    if (!relay?.send('bind.start', teamId === undefined ? {} : { teamId })) {
      isWanted = true
      return false
    }
    isWanted = false
    const nothing = { message: null, authorizeUrl: null, installUrl: null, reason: null }
    // Shown at once, before the relay has answered, so the user sees that something has begun.
    progress = { state: 'pending', teamId: teamId ?? null, ...nothing }
    onChange()
    return true
  }

  const binding: Binding & {
    readonly onState: (state: BindState) => void
    readonly onProgress: (progress: BindProgress) => void
  } = {
    accounts: () =>
      bindings().map(({ teamId, teamName, slackUserId, slackUserName, displaced }) => ({
        ...{ id: teamId, name: teamName ?? teamId, userName: slackUserName ?? slackUserId },
        ...(displaced && { isDisplaced: true }),
      })),
    pending: () =>
      progress && {
        state: progress.state === 'failed' ? 'failed' : progress.authorizeUrl ? 'waiting' : 'pending',
        message: progress.message,
        canOpen: Boolean(progress.authorizeUrl ?? progress.installUrl),
      },
    // A further team can be added only when no attempt is open and the relay can handle several;
    // without a relay the answer is no.
    canAdd: () => !progress && (connection()?.has(HOOK_FEATURE_MULTI_TEAM) ?? false),
    onWelcome() {
      // The relay tells by itself who is connected.
      if (isWanted && !live().length) start()
    },
    onState({ bindings: confirmed, communications = [] }) {
      // Compared with the stored list, so it has to come before keep. A repeat of known teams
      // leaves a running attempt alone, while a displaced team that is confirmed again counts as
      // new and ends it.
      const isNew = confirmed.some(({ teamId }) => !live().some((known) => known.teamId === teamId))
      if (isNew) drop()
      // A team that is known for communications but not bound here stays in the list as displaced,
      // so it keeps its name and can still be removed.
      const others = communications.filter(({ teamId }) => !confirmed.some((known) => known.teamId === teamId))
      keep([...confirmed.map(plain), ...others.map((other): SlackBinding => ({ ...plain(other), displaced: true }))])
    },
    onProgress(next) {
      // Each report ends the wait of the one before, so at most the latest has a timer.
      cancelWait()
      // Confirmed clears the attempt only; the account itself comes with onState.
      progress = next.state === 'confirmed' ? null : next
      if (next.state === 'failed' && next.reason === HOOK_BIND_REASON_NOT_INSTALLED) {
        cancelWait = clock.setTimer(() => {
          // Takes back only the open attempt, so teams that are connected keep their binding at
          // the relay.
          connection()?.send('bind.revoke', { pendingOnly: true })
          drop()
          if (live().length) onChange()
          else onGivenUp()
        }, DEFAULT_INSTALL_WAIT_TIMEOUT_MS)
      }
      onChange()
    },
    start: () => start(),
    pageToOpen(page) {
      // Authorizing goes before installing where both are offered. Other pages than 'bind' have no
      // address here.
      const address = page === 'bind' ? (progress?.authorizeUrl ?? progress?.installUrl) : undefined
      return address ? validateSlackExternalUrl(address) : undefined
    },
    cancel() {
      // The relay is told only about an attempt it may know of. A start that was merely remembered
      // is forgotten without a message.
      if (progress) connection()?.send('bind.revoke', { pendingOnly: true })
      drop()
      onChange()
    },
    // True means that the team is gone, also when it was not there to begin with. On false it
    // stays in the list, since the relay has not let go of it.
    async unbind(teamId) {
      const found = bindings().find((one) => one.teamId === teamId)
      if (!found) return true
      const relay = connection()
      if (!relay) return false
      if (!found.displaced) {
        const isMultiTeam = relay.has(HOOK_FEATURE_MULTI_TEAM)
        // A relay that knows only one team gets no id, as there is nothing to choose from.
        if (!relay.send('bind.revoke', isMultiTeam ? { teamId } : {})) return false
      } else if (relay.has(HOOK_FEATURE_SLACK_COMMUNICATIONS)) {
        const { ok, error } = await relay.ask('tool.request', (requestId) => ({
          ...{ requestId, tool: 'communications.remove', args: {}, teamId },
        }))
        // NOT_BOUND means that the relay has already forgotten the team, so the entry here can go
        // as well.
        if (!ok && error?.code !== 'NOT_BOUND') return false
      }
      // Reads the list again, since onState may have replaced it while the answer was awaited.
      keep(bindings().filter((one) => one.teamId !== teamId))
      return true
    },
    dispose: drop,
  }
  return binding
}

/**
 * Copies only these four fields, so extras that the relay sends, such as enabled, do not get into
 * the settings.
 */
const plain = ({ teamId, teamName, slackUserId, slackUserName }: SlackBinding): SlackBinding => ({
  ...{ teamId, teamName, slackUserId, slackUserName },
})
