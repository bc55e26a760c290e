import type { HostSendFailureCode } from '@marnu/maker-shared/channels'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'
import { errorCode, errorText } from '../../foundation/errorCode'
import { AgentNotAuthenticatedError } from '../types'

/** Why an input did not reach the agent. */
export class DispatchFailure extends Error {
  override readonly name = 'DispatchFailure'
  constructor(
    readonly code: HostSendFailureCode | 'AGENT_NOT_AUTHENTICATED',
    message: string,
    /** The agent ended while it was being given the input. */
    readonly mayHaveArrived = false,
  ) {
    super(redactSensitiveText(message))
  }
}

/** Runs one step of the dispatch and names its failure, unless that has a name already. */
export async function step<T>(code: HostSendFailureCode, run: () => Promise<T> | T): Promise<T> {
  try {
    return await run()
  } catch (error) {
    throw toDispatchFailure(error, code)
  }
}

export function toDispatchFailure(error: unknown, code: HostSendFailureCode): DispatchFailure {
  if (error instanceof DispatchFailure) return error
  if (error instanceof AgentNotAuthenticatedError) return new DispatchFailure('AGENT_NOT_AUTHENTICATED', error.message)
  const own = errorCode(error)
  const isBusy = own === 'SESSION_RUNNING' || own === 'CREDENTIAL_SWITCH_BUSY'
  const hasEnded = own === 'agent_process_ended' || own === 'SESSION_NOT_ACTIVE'
  return new DispatchFailure(isBusy ? own : code, errorText(error), hasEnded)
}

/** The input can go as soon as something else has ended: nothing to show, nothing for the user to do. */
export function isWaitable({ code }: DispatchFailure): boolean {
  return code === 'SESSION_RUNNING' || code === 'CREDENTIAL_SWITCH_BUSY'
}
