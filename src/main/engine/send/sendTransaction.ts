import type { HostSendFailureCode, SendOutcome } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { Logger } from '../../foundation/types'
import type { InputCoordinator, InputRecords } from '../contracts'
import { MAX_WAITING_INPUTS } from './limits'
import { createSendLocks, type SendLocks } from './sendLocks'

export interface SendTransactionDeps {
  readonly coordinator: Pick<InputCoordinator, 'ensureQueueRestored' | 'getProjection' | 'enqueue' | 'whenStored'>
  readonly records: Pick<InputRecords, 'readCreateOptions'>
  /** Shared with whoever restarts sessions. */
  readonly locks?: Pick<SendLocks, 'withSendToSessionLock'>
  readonly logger?: Logger
}

export interface SendTransaction {
  /** Puts an input in line. An accepted one is stored; a refused one is still the sender's. */
  sendToAgentAccepted(sessionId: string, input: QueuedAgentInput): Promise<SendOutcome>
}

/** The way of every input into a session, whoever sends it. */
export function createSendTransaction(deps: SendTransactionDeps): SendTransaction {
  const { coordinator, records, locks = createSendLocks(), logger = createLogger('send') } = deps

  async function send(sessionId: string, input: QueuedAgentInput): Promise<SendOutcome> {
    const { clientId } = input
    if (input.files?.some(({ path }) => path === undefined)) {
      return refuse('SEND_FAILED', 'An attachment has no file on this computer. Remove it or attach it again.')
    }
    await coordinator.ensureQueueRestored(sessionId)
    const row = await records.readCreateOptions(sessionId)
    if (!row) return refuse('SESSION_NOT_FOUND', 'This session no longer exists.')
    if (coordinator.getProjection(sessionId).pendingQueue.length >= MAX_WAITING_INPUTS) {
      return refuse('SEND_FAILED', 'Too many messages are waiting in this session.')
    }
    const { extraDirs = row.extraDirs, writableDirs = row.writableDirs } = input.createOpts
    const grants = { ...(extraDirs && { extraDirs }), ...(writableDirs && { writableDirs }) }
    coordinator.enqueue(sessionId, { ...input, createOpts: { ...input.createOpts, ...grants } })
    const isWaiting = coordinator.getProjection(sessionId).pendingQueue.some((waiting) => waiting.clientId === clientId)
    await coordinator.whenStored(sessionId)
    return { accepted: true, clientId, queued: isWaiting }
  }

  return {
    async sendToAgentAccepted(sessionId, input) {
      try {
        return await locks.withSendToSessionLock(sessionId, () => send(sessionId, input))
      } catch (error) {
        logger.warn('send refused', { sessionId, clientId: input.clientId, error })
        return refuse(errorCode(error) === 'SESSION_RUNNING' ? 'SESSION_RUNNING' : 'HOST_NOT_READY', errorText(error))
      }
    },
  }
}

function refuse(code: HostSendFailureCode, message: string): SendOutcome {
  return { accepted: false, code, message }
}
