/*
 * Joins the parts for one provider and routes what the relay says to them. A dispatched task runs
 * in tasks; its end goes through progress to turnEnds, which reports back to tasks when the relay
 * has it or it is given up. The parts reach the relay through one function that yields the
 * connection only while it is up, so they outlive any single connection. Each time it comes up,
 * onConnection catches up on what could not be said before. Settings are the shared state and
 * decide whether connect opens anything.
 */
import type { HookProviderView } from '@marnu/maker-shared/hookControl'
import { groupLaneOf } from '@marnu/slack-hook-protocol/lanes'
import type { BrokenMessage, FromDesktop, RelayMessage } from '@marnu/slack-hook-protocol/messages'
import { HOOK_FEATURE_LIFECYCLE_ANNOUNCEMENT, type RelayProvider } from '@marnu/slack-hook-protocol/values'
import type { AccessTokens } from '../../cloud'
import { errorText } from '../../foundation/errorCode'
import type { ImHost } from '../types'
import { createTelegramBehavior } from './behavior'
import { createCards } from './cards'
import { openRelayConnection, type RelayConnection } from './connection'
import { createLinkedBinding } from './linkedBinding'
import { createWorkspacePrefs } from './prefs'
import { createProgress } from './progress'
import { answerQuery } from './queries'
import { createReach, type ReachDeps } from './reach'
import type { RelaySettingsStore } from './settings'
import { createSlackBinding } from './slackBinding'
import { createTasks, type TaskDeps } from './tasks'
import { createTurnEnds } from './turnEnds'

/**
 * What createService makes itself is taken out of these types, so a caller cannot pass a second
 * version of it.
 */
type TasksNeed = Omit<TaskDeps, 'provider' | 'settings' | 'reach' | 'acknowledge' | 'deliver'>
type CardsNeed = Pick<Parameters<typeof createCards>[0], 'records' | 'workingDirOf'>
type ReachNeeds = Omit<ReachDeps, 'provider' | 'settings' | 'prefs'>

export interface ServiceDeps
  extends Omit<TasksNeed, 'records'>,
    Omit<ReachNeeds, 'records'>,
    Omit<CardsNeed, 'records'> {
  readonly provider: RelayProvider
  readonly settings: RelaySettingsStore
  /**
   * One object serves three parts, so it has to satisfy the needs of all of them at once.
   */
  readonly records: TasksNeed['records'] & CardsNeed['records'] & ReachNeeds['records']
  readonly host: Pick<ImHost, 'network' | 'onWake'>
  readonly sessionHost: Parameters<typeof createProgress>[0]['sessionHost']
  readonly tokens: Pick<AccessTokens, 'ready'>
  /** Empty where the account has none. */
  readonly address: () => string
  /**
   * The folders are left out here because connect adds them from what is in reach at the time of
   * the call.
   */
  readonly hello: () => Omit<FromDesktop['hello'], 'workspaces'>
  /** The files that a call would change; empty where it does anything else. */
  readonly changedFiles: (
    sessionId: string,
    request: Parameters<Parameters<typeof createCards>[0]['mayAllow']>[1],
  ) => readonly string[]
  readonly onChange: () => void
}

/** One service of the relay: its connection, who is bound there, and the tasks that come from there. */
export function createService(deps: ServiceDeps) {
  const { provider, settings, host, tokens, address, hello, changedFiles, onChange, t, log } = deps
  let connection: RelayConnection | undefined
  // Grows with every disconnect, so dispose waits for all earlier connections too, for instance
  // after off, on and off again in quick succession.
  let closed: Promise<void> = Promise.resolve()
  // A connection that is still trying counts as none. Callers therefore need only one check, and
  // have to ask again after each wait instead of keeping the result.
  const current = () => (connection?.isConnected() ? connection : undefined)
  const prefs = createWorkspacePrefs({ provider, settings, connection: current, log })
  const reach = createReach({ ...deps, prefs })
  // tasks is declared further down. This works because the callback runs only once an end is over,
  // long after createService has got past that declaration.
  const turnEnds = createTurnEnds({ connection: current, onOver: (requestId) => void tasks.end(requestId), log })
  const tasks = createTasks({
    ...deps,
    reach,
    acknowledge: (ack) => void current()?.send('task.ack', ack),
    deliver(end) {
      progress?.end(end.requestId)
      turnEnds.deliver(end)
    },
  })
  // X has no place for it: whatever is written there is published.
  const progress = provider === 'x' ? undefined : createProgress({ ...deps, tasks, connection: current })
  // A call can be allowed only outside a group and when its files are in reach. One that does more
  // than change files gives an empty list, which areFilesThere refuses.
  const cards = createCards({
    ...{ provider, tasks, connection: current, records: deps.records, workingDirOf: deps.workingDirOf, t, log },
    // For X there is no progress, so this does nothing there.
    setWaitsFor: (sessionId, waitsFor) => progress?.setWaitsFor(sessionId, waitsFor),
    // In a group, others could make the user press it.
    mayAllow: (sessionId, request) =>
      !groupLaneOf(tasks.activeIn(sessionId)?.userId ?? '') && reach.areFilesThere(changedFiles(sessionId, request)),
  })
  // Exactly one of slack and linked exists, and binding is whichever it is. That is why the
  // messages meant for the other kind end in an optional call that does nothing. Giving up on
  // Slack switches the whole service off.
  const slack =
    provider === 'slack'
      ? createSlackBinding({ settings, connection: current, onChange, onGivenUp: () => setEnabled(false) })
      : undefined
  const linked =
    provider === 'slack' ? undefined : createLinkedBinding({ provider, settings, connection: current, onChange })
  const binding = slack ?? linked
  const behavior =
    provider === 'telegram'
      ? createTelegramBehavior({
          ...{ connection: current, onChange, log },
          bindingId: () => settings.get().bindings.telegram?.bindingId,
        })
      : undefined

  // Nothing is awaited here, so a slow task or query does not hold up the messages after it.
  // Answers can therefore leave in another order than the questions came.
  function onMessage(message: RelayMessage): void {
    switch (message.type) {
      case 'task.dispatch':
        return void tasks.dispatch(message.payload)
      case 'task.cancel':
        return void tasks.cancel(message.payload.requestId)
      case 'turn.delivery':
        return void turnEnds.note(message.payload)
      case 'interaction.decision':
        return void cards.press(message.payload)
      case 'query.request':
        // The connection is asked for when the answer is ready. If it was replaced meanwhile, the
        // answer takes the new one; if there is none, it is dropped.
        return void answerQuery(message.payload, { ...deps, reach }).then((answer) =>
          current()?.send('query.response', answer),
        )
      case 'bind.state':
        return void slack?.onState(message.payload)
      case 'bind.progress':
        return void slack?.onProgress(message.payload)
      case 'provider.bind.state':
        linked?.onState(message.payload)
        void behavior?.read()
        // What was chosen before can be told now.
        return void prefs.tellAll()
      case 'prefs.state':
      case 'provider.prefs.state':
        prefs.takeIn(message.payload.prefs)
        return void onChange()
      default:
        log.debug('the relay has said what nobody needs here', { provider, type: message.type })
    }
  }

  // Only a dispatch with a known request id can be refused, since somebody waits for that one by
  // its id. Other broken messages end here.
  function onBroken({ named: { type, requestId } }: BrokenMessage): void {
    if (type === 'task.dispatch' && requestId !== null) tasks.refuse(requestId, 'invalid')
  }

  // Called when the connection comes up and when it goes. Catching up needs a live relay, but the
  // view has to be refreshed in both cases because the status has changed.
  function onConnection(): void {
    const relay = current()
    if (relay) {
      if (relay.has(HOOK_FEATURE_LIFECYCLE_ANNOUNCEMENT)) {
        relay.send('lifecycle.set', { enabled: settings.get().lifecycleAnnouncement })
      }
      binding?.onWelcome()
      prefs.tellAll()
      void behavior?.read()
      // Ends that were delivered while the relay was out of reach go out now, without waiting for
      // their next turn.
      turnEnds.sendAll()
      tasks.resume().catch((error) => log.warn('earlier tasks wait', { provider, error: errorText(error) }))
    }
    onChange()
  }

  // Does nothing if there is a connection already, if the account has no address, or if the
  // provider is off, so it may be called again whenever one of these has changed.
  function connect(): void {
    const url = address()
    if (connection || !url || !settings.get().enabled[provider]) return
    connection = openRelayConnection({
      ...{ provider, url, tokens, onMessage, onBroken, onChange: onConnection, host: { ...host, log } },
      hello: () => ({ ...hello(), workspaces: reach.workspaces() }),
    })
  }

  // The variable is emptied before the closing is over. From then on the parts see no relay, and
  // connect can open a new connection while the old one is still leaving.
  function disconnect(): void {
    const leaving = connection
    connection = undefined
    closed = Promise.all([closed, leaving?.close()]).then(() => {})
  }

  function setEnabled(isOn: boolean): void {
    // Has to come before connect, which reads this setting and would otherwise still find the
    // provider off. The other providers are copied because change replaces the record as a whole.
    settings.change({ enabled: { ...settings.get().enabled, [provider]: isOn } })
    if (isOn) {
      connect()
      // The connection was only just opened, so start usually cannot send yet. The Slack binding
      // remembers the wish and starts on the welcome.
      if (!binding?.accounts().length) binding?.start()
    } else {
      // Has to come before disconnect: taking back a running attempt is a message, and it needs
      // the connection.
      binding?.cancel()
      disconnect()
    }
    onChange()
  }

  return {
    provider,
    binding,
    prefs,
    behavior,
    connect,
    setEnabled,
    // Nothing is stored here. If the relay is out of reach the call has no effect, and
    // onConnection sends the stored setting on the next welcome.
    tellLifecycle(enabled: boolean): void {
      const relay = current()
      if (relay?.has(HOOK_FEATURE_LIFECYCLE_ANNOUNCEMENT)) relay.send('lifecycle.set', { enabled })
    },
    /** Null where the account's cloud has no such relay. */
    view(): HookProviderView | null {
      // No address means that there is nothing to show, which is different from a provider that is
      // merely switched off.
      if (!address()) return null
      const enabled = settings.get().enabled[provider]
      return {
        ...{ provider, enabled, status: enabled ? statusOf(connection) : 'disabled' },
        accounts: binding?.accounts() ?? [],
        pendingBind: binding?.pending() ?? null,
        canAdd: binding?.canAdd() ?? false,
        defaultWorkspace: settings.get().defaultWorkspaces[provider] ?? null,
        behavior: behavior?.get() ?? null,
      }
    },
    // The connection is taken away first, so the parts find no relay while they are disposed. The
    // wait for the closing comes last, after all timers and callbacks are gone.
    async dispose(): Promise<void> {
      disconnect()
      cards.dispose()
      progress?.dispose()
      tasks.dispose()
      turnEnds.dispose()
      binding?.dispose()
      await closed
    },
  }
}

/**
 * Without a connection object this gives 'connecting', so view asks for it only when the provider
 * is on.
 */
const statusOf = (connection: RelayConnection | undefined): HookProviderView['status'] =>
  connection?.isConnected() ? 'connected' : connection?.isFailing() ? 'error' : 'connecting'

export type Service = ReturnType<typeof createService>
