import { narrowest, rightsOfMode, type TurnRights } from '@marnu/maker-shared/authority'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createId } from '@paralleldrive/cuid2'
import type { InputCoordinator, SessionHost } from '../engine'
import type { SessionRecords } from '../sessions'
import { sessionInput } from '../tools/helper'

export type Delivery = 'steered' | 'queued' | 'started'

export interface DeliveryOptions {
  readonly clientId?: string
  /** It waits with a session that rests until the user lets that go on. */
  readonly isPaused?: boolean
  /** Without them the sender's turn counts. */
  readonly rights?: TurnRights
  /** Who has said it, where the sender only stands for a session of another computer. */
  readonly senderSessionId?: string
}

export interface DeliveryDeps {
  readonly coordinator: Pick<
    InputCoordinator,
    'ensureQueueRestored' | 'enqueue' | 'follow' | 'joinTurn' | 'getProjection' | 'shouldQueueNewTurn'
  >
  readonly sessionHost: Pick<SessionHost, 'getSession'>
  readonly records: Pick<SessionRecords, 'inputRecords'>
}

/** Brings what sessions say to each other. What reaches no agent has no turn whose end could be told: of that `onFailed` hears. */
export function createDelivery(
  { coordinator, sessionHost, records }: DeliveryDeps,
  onFailed: (sessionId: string, error: string) => void,
) {
  /** How far the turn of a session goes, or went. */
  async function rightsOf(sessionId: string): Promise<TurnRights> {
    const session = sessionHost.getSession(sessionId)
    if (session) return session.rights
    const { inputRecords } = records
    const [last, options] = await Promise.all([
      inputRecords.readLastRights(sessionId),
      inputRecords.readCreateOptions(sessionId),
    ])
    return narrowest(last, rightsOfMode(options?.permissionMode))
  }

  /** Gives a word to a session. One that works hears it at the next safe moment, if its agent can. */
  async function deliver(
    fromSessionId: string,
    toSessionId: string,
    message: string,
    { clientId = createId(), isPaused = false, rights: given, senderSessionId = fromSessionId }: DeliveryOptions = {},
  ): Promise<Delivery> {
    const rights = given ?? (await rightsOf(fromSessionId))
    await coordinator.ensureQueueRestored(toSessionId)
    const [createOpts, sender] = await Promise.all(
      [toSessionId, fromSessionId].map((id) => records.inputRecords.readCreateOptions(id)),
    )
    if (!createOpts) return throwIpcError('NOT_FOUND', 'there is no such session')
    const isBusy = coordinator.shouldQueueNewTurn(toSessionId)
    const caller = { sessionId: senderSessionId }
    const input = sessionInput({ clientId, message, createOpts, caller, title: sender?.title, rights })
    coordinator.enqueue(toSessionId, input, { isPaused })
    void coordinator.follow(toSessionId, clientId).then(({ kind, wasTaken, message: error = '' }) => {
      if (kind === 'error' && !wasTaken) onFailed(toSessionId, error)
    })
    if (!isBusy) return isPaused ? 'queued' : 'started'
    const session = sessionHost.getSession(toSessionId)
    return session?.isTurnRunning() && session.canSteer() && coordinator.joinTurn(toSessionId, clientId)
      ? 'steered'
      : 'queued'
  }

  return { deliver, rightsOf }
}
