import type { HostSendFailureCode, SendOutcome } from '@marnu/maker-shared/channels'
import type { QueuedAgentInput } from '@marnu/maker-shared/inputQueue'
import { errorCode, errorText } from '../../foundation/errorCode'
import { createLogger } from '../../foundation/logger'
import type { Logger } from '../../foundation/types'
import type { InputCoordinator, InputRecords } from '../contracts'
import { MAX_INPUT_SIZE } from '../limits'
import { hasRoom } from './queueRoom'
import { createSendLocks, type SendLocks } from './sendLocks'

export interface SendTransactionDeps {
  readonly coordinator: Pick<
    InputCoordinator,
    'hooks' | 'ensureQueueRestored' | 'getProjection' | 'enqueue' | 'takeBack' | 'whenStored' | 'stop'
  >
  readonly records: Pick<InputRecords, 'readCreateOptions'>
  /** Shared with whoever restarts sessions. */
  readonly locks?: Pick<SendLocks, 'isSending' | 'withSendToSessionLock'>
  readonly logger?: Logger
}

export interface SendTransaction {
  /** Puts an input in line. An accepted one is stored; a refused one is still the sender's. */
  sendToAgentAccepted(sessionId: string, input: QueuedAgentInput): Promise<SendOutcome>
  /** Stops the session's turn. An input that was sent before counts as stopped, too. */
  stop(sessionId: string): Promise<void>
}

/** The way of every input into a session, whoever sends it. */
export function createSendTransaction(deps: SendTransactionDeps): SendTransaction {
  const { coordinator, records, locks = createSendLocks(), logger = createLogger('send') } = deps

  async function send(sessionId: string, input: QueuedAgentInput): Promise<SendOutcome> {
    const { clientId } = input
    if (!input.text.trim() && !input.files?.length) return refuse('SEND_FAILED', 'The message is empty.')
    if (input.files?.some(({ path }) => path === undefined)) {
      return refuse('SEND_FAILED', 'An attachment has no file on this computer. Remove it or attach it again.')
    }
    const size = JSON.stringify(input).length
    if (size > MAX_INPUT_SIZE) {
      return refuse('SEND_FAILED', 'The message is too long. Save its text as a file and attach that instead.')
    }
    await coordinator.ensureQueueRestored(sessionId)
    if (!(await records.readCreateOptions(sessionId)))
      return refuse('SESSION_NOT_FOUND', 'This session no longer exists.')
    if (coordinator.hooks.isElsewhere.call(sessionId)) {
      return refuse('SEND_FAILED', 'This session goes on on another computer.')
    }
    const { pendingQueue } = coordinator.getProjection(sessionId)
    if (!hasRoom(pendingQueue, size, input.sharedTaskAuthor !== undefined)) {
      return refuse('SEND_FAILED', 'Too many messages are waiting in this session.')
    }
    coordinator.enqueue(sessionId, input)
    const isWaiting = coordinator.getProjection(sessionId).pendingQueue.some((waiting) => waiting.clientId === clientId)
    try {
      await coordinator.whenStored(sessionId)
    } catch (error) {
      if (coordinator.takeBack(sessionId, clientId)) throw error
    }
    return { accepted: true, clientId, queued: isWaiting }
  }

  return {
    async sendToAgentAccepted(sessionId, input) {
      try {
        return await locks.withSendToSessionLock(sessionId, () => send(sessionId, input))
      } catch (error) {
        logger.warn('send refused', { sessionId, clientId: input.clientId, error })
        return refuse(refusalCodeOf(error), errorText(error))
      }
    },
    async stop(sessionId) {
      const stops = [coordinator.stop(sessionId)]
      if (locks.isSending(sessionId)) {
        // What was sent a moment ago may get into line only now. New inputs don't wait for the agent to stop.
        const stopAgain = async () => void stops.push(coordinator.stop(sessionId))
        await locks.withSendToSessionLock(sessionId, stopAgain).catch((error) => {
          logger.info('a stop did not wait for the sends before it', { sessionId, error })
        })
      }
      await Promise.all(stops)
    },
  }
}

function refusalCodeOf(error: unknown): HostSendFailureCode {
  const code = errorCode(error) ?? ''
  if (code === 'SESSION_RUNNING') return code
  // The disk takes nothing: waiting a moment does not help, and the error's own words say what would.
  return /^(?:SQLITE_|ENOSPC|EDQUOT|EIO)/.test(code) ? 'SEND_FAILED' : 'HOST_NOT_READY'
}

function refuse(code: HostSendFailureCode, message: string): SendOutcome {
  return { accepted: false, code, message }
}
