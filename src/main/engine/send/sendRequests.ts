import { sessionChannels } from '@marnu/maker-shared/channels'
import { isIpcError, throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { Unsubscribe } from '../../../shell/types'
import { requireString } from '../../foundation/arguments'
import { errorText } from '../../foundation/errorCode'
import type { Router } from '../../foundation/router'
import type { InputCoordinator, SessionHost } from '../contracts'
import { stopTurnOfOthers } from './guestTurns'
import { parseIncomingInput, parseQueuedContent } from './incomingInput'
import { hasRoom } from './queueRoom'
import type { SendTransaction } from './sendTransaction'

export interface SendRequestDeps {
  readonly router: Pick<Router, 'serve'>
  readonly coordinator: InputCoordinator
  readonly transaction: SendTransaction
  readonly host: Pick<SessionHost, 'findUsableSession' | 'closeSession'>
}

/** Serves what windows and linked devices ask of a session's inputs. The answer takes all of it back. */
export function registerSendRequests(deps: SendRequestDeps): Unsubscribe {
  const { router, coordinator, transaction, host } = deps
  const { send, stopTurn, stopAgentTask, stopSessionBackgroundTasks, compact, input } = sessionChannels.maker
  const change = (sessionId: unknown, act: (id: string) => void) => {
    const id = requireSessionId(sessionId)
    act(id)
    return coordinator.getProjection(id)
  }
  return router.serve(
    { send, stopTurn, stopAgentTask, stopSessionBackgroundTasks, compact, input },
    {
      send: (caller, sessionId, sent) =>
        transaction.sendToAgentAccepted(requireSessionId(sessionId), parseIncomingInput(caller, sent)),
      async stopTurn(caller, sessionId) {
        const id = requireSessionId(sessionId)
        if (caller.kind === 'guest') {
          if (coordinator.getProjection(id).activeGuestId !== caller.memberId) {
            throwIpcError('PERMISSION_DENIED', 'only who has begun the turn can stop it')
          }
          return stopTurnOfOthers(coordinator, id, transaction.stop)
        }
        await transaction.stop(id)
        return coordinator.getProjection(id)
      },
      async stopAgentTask(_, sessionId, taskId) {
        const id = requireSessionId(sessionId)
        const task = requireId(taskId, 'taskId required')
        const session = await host.findUsableSession(id)
        await session?.stopBackgroundTask(task).catch(throwStopTaskFailure)
        return { ok: true } as const
      },
      async stopSessionBackgroundTasks(_, sessionId) {
        await host.closeSession(requireSessionId(sessionId))
        return { ok: true } as const
      },
      async compact(_, sessionId) {
        const id = requireSessionId(sessionId)
        const compacted = await coordinator.compact(id)
        return { compacted, projection: coordinator.getProjection(id) }
      },
      input: {
        async getProjection(_, sessionId) {
          const id = requireSessionId(sessionId)
          // A queue that can't be read is logged; the page still gets what is known.
          await coordinator.ensureQueueRestored(id).catch(() => {})
          return coordinator.getProjection(id)
        },
        async drop(caller, sessionId, clientId) {
          const id = requireSessionId(sessionId)
          const client = requireString(clientId, 'clientId')
          const waiting = coordinator.getProjection(id).pendingQueue.find((input) => input.clientId === client)
          if (caller.kind === 'guest' && waiting?.sharedTaskAuthor?.memberId !== caller.memberId) {
            throwIpcError('PERMISSION_DENIED', 'only who has written it can take it back')
          }
          const dropped = coordinator.drop(id, client)
          // What can't be stored now is written with the queue's next change.
          await coordinator.whenStored(id).catch(() => {})
          return { dropped, projection: coordinator.getProjection(id) }
        },
        async updateContent(caller, sessionId, clientId, content) {
          const id = requireSessionId(sessionId)
          const client = requireString(clientId, 'clientId')
          const said = parseQueuedContent(caller, client, content)
          const others = coordinator.getProjection(id).pendingQueue.filter((input) => input.clientId !== client)
          if (!hasRoom(others, JSON.stringify(said).length, caller.kind === 'guest')) {
            throwIpcError('INVALID_PARAMS', 'Too much is waiting in this session for so long a message.')
          }
          const updated = coordinator.updateContent(id, client, said)
          await coordinator.whenStored(id).catch(() => {})
          return { updated, projection: coordinator.getProjection(id) }
        },
        move: (_, sessionId, clientId, position) =>
          change(sessionId, (id) => coordinator.move(id, requireString(clientId, 'clientId'), requireIndex(position))),
        setHeld: (_, sessionId, clientId, isHeld) =>
          change(sessionId, (id) => coordinator.setHeld(id, requireString(clientId, 'clientId'), isHeld === true)),
        setEditLock: (_, sessionId, clientId, isLocked) =>
          change(sessionId, (id) =>
            coordinator.setEditLock(id, requireString(clientId, 'clientId'), isLocked === true),
          ),
        steer(_, sessionId, clientId) {
          const id = requireSessionId(sessionId)
          const found = coordinator.steer(id, requireString(clientId, 'clientId'))
          return { found, projection: coordinator.getProjection(id) }
        },
        resume: (_, sessionId) => ({ projection: coordinator.resume(requireSessionId(sessionId)) }),
        clearError: (_, sessionId) => coordinator.clearError(requireSessionId(sessionId)),
        retryLastError: (_, sessionId) => ({ projection: coordinator.retryLastError(requireSessionId(sessionId)) }),
      },
    },
  )
}

function requireSessionId(value: unknown): string {
  return requireId(value, 'sessionId required')
}

function requireId(value: unknown, complaint: string): string {
  return typeof value === 'string' && value ? value : throwIpcError('INVALID_PARAMS', complaint)
}

function requireIndex(value: unknown): number {
  return Number.isInteger(value) ? Number(value) : throwIpcError('INVALID_PARAMS', 'position required')
}

function throwStopTaskFailure(error: unknown): never {
  if (isIpcError(error)) throw error
  const text = errorText(error)
  if ((error instanceof Error && error.name === 'NotSupportedError') || /not supported/i.test(text)) {
    throwIpcError('UNSUPPORTED_CAPABILITY', 'stopBackgroundTask is not supported for this session')
  }
  throwIpcError('INTERNAL', `failed to stop background task: ${text}`)
}
