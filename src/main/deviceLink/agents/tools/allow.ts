import { randomUUID } from 'node:crypto'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { LocalAccess } from '../../../agents/types'
import { ToolFault } from './files'

export interface AskedCall {
  readonly toolName: string
  readonly input: JsonRecord
  readonly toolUseId?: string | undefined
  readonly signal: AbortSignal
}

/** Asks as for a tool of a local agent, and answers what was allowed: the user can have changed it. */
export async function allow(
  access: LocalAccess,
  { toolName, input, toolUseId, signal }: AskedCall,
): Promise<JsonRecord> {
  signal.throwIfAborted()
  const requestId = randomUUID()
  const withdraw = () => access.withdraw(requestId)
  signal.addEventListener('abort', withdraw, { once: true })
  try {
    const answer = await access.decide({ toolName, toolCallId: toolUseId ?? requestId, input }, requestId)
    if (answer.behavior === 'deny') throw new ToolFault(answer.reason || 'Not allowed.')
    signal.throwIfAborted()
    return answer.input ?? input
  } finally {
    signal.removeEventListener('abort', withdraw)
  }
}
