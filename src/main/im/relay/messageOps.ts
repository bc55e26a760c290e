import type { FromDesktop, MessageOpResult } from '@marnu/slack-hook-protocol/messages'
import { MESSAGE_OP_ERROR_RATE_LIMITED } from '@marnu/slack-hook-protocol/values'
import type { RelayConnection } from './connection'

/** The chat has refused a message. */
export class TelegramMsgOpError extends Error {
  override readonly name = 'TelegramMsgOpError'
  readonly status: number | undefined
  /** Seconds. */
  readonly retryAfter: number | undefined
  readonly errorCode: string | undefined
  constructor({ opId, errorCode, error, channelErrorCode, retryAfterMs }: MessageOpResult) {
    const isRateLimited = errorCode === MESSAGE_OP_ERROR_RATE_LIMITED || typeof retryAfterMs === 'number'
    const status = channelErrorCode ?? (isRateLimited ? 429 : undefined)
    super(`telegram msg.op ${opId} failed: ${status ?? ''} ${error || errorCode || 'unknown'}`.trim())
    this.status = status
    this.retryAfter = typeof retryAfterMs === 'number' ? retryAfterMs / 1000 : undefined
    this.errorCode = errorCode ?? undefined
  }
}

/** Writes, changes or deletes a message in the chat of a task. Answers its id there, and the one with which it went out. */
export async function writeMessage(
  relay: RelayConnection | undefined,
  message: Omit<FromDesktop['msg.op'], 'opId'>,
): Promise<{ readonly opId: string; readonly messageId: string }> {
  if (!relay) throw new Error('the relay is out of reach')
  const result = await relay.ask('msg.op', (opId) => ({ opId, ...message }))
  if (result.error || result.errorCode) throw new TelegramMsgOpError(result)
  return { opId: result.opId, messageId: result.messageId ?? message.messageId ?? '' }
}
