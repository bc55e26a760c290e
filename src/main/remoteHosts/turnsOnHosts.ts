import { setTimeout as wait } from 'node:timers/promises'
import type { InputCoordinator, SessionHost } from '../engine'
import { errorCode, errorText } from '../foundation/errorCode'
import type { Logger } from '../foundation/types'
import type { SessionRecords, TurnOnHost } from '../sessions/types'
import type { AgentHosts } from './agentHosts'

const RETRY_FIRST_MS = 2000
const RETRY_MOST_MS = 60_000
/** These pass with the line. */
const PASSING: readonly unknown[] = ['SSH_CONNECT_FAILED', 'SSH_NOT_CONNECTED']

export interface TurnsOnHostsOptions {
  readonly records: Pick<SessionRecords, 'listTurnsOnHosts' | 'reportInterrupted' | 'inputRecords'>
  readonly sessionHost: Pick<SessionHost, 'getSession' | 'createSession'>
  readonly coordinator: Pick<InputCoordinator, 'offerContinuation'>
  readonly hosts: () => Promise<Pick<AgentHosts, 'goesOn'>>
  readonly log: Logger
}

/** Finds the agents again that have worked on hosts while the app was away. Those that are gone are told as interrupted. */
export async function resumeTurnsOnHosts(options: TurnsOnHostsOptions, signal: AbortSignal): Promise<void> {
  const turns = await options.records.listTurnsOnHosts()
  await Promise.all(turns.map((turn) => resume(turn, options, signal)))
}

async function resume(
  { sessionId, hostId }: TurnOnHost,
  { records, sessionHost, coordinator, hosts, log }: TurnsOnHostsOptions,
  signal: AbortSignal,
): Promise<void> {
  for (let tries = 0; !signal.aborted; tries++) {
    // Who has written meanwhile has found it.
    if (sessionHost.getSession(sessionId)) return
    try {
      const options = await records.inputRecords.readCreateOptions(sessionId)
      const goesOn = options && (await (await hosts()).goesOn(hostId, sessionId, options.agentKind))
      signal.throwIfAborted()
      if (goesOn) return void (await sessionHost.createSession(options))
      const ended = await records.reportInterrupted(sessionId)
      for (const turn of ended) await coordinator.offerContinuation(turn.sessionId)
      return
    } catch (error) {
      if (signal.aborted) return
      log.info('nobody knows yet how a turn on a host goes on', { sessionId, hostId, error: errorText(error) })
      // Who is refused once is refused again. The user's next message finds the agent.
      const code = errorCode(error)
      if (code?.startsWith('SSH_') && !PASSING.includes(code)) return
    }
    await wait(Math.min(RETRY_FIRST_MS * 2 ** tries, RETRY_MOST_MS), undefined, { signal, ref: false }).catch(() => {})
  }
}
