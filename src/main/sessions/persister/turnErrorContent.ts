import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { redactSensitiveText } from '@marnu/maker-shared/redactSensitiveText'

/** An error as it may be stored and shown: agents quote requests, and requests hold keys. */
export function redactTurnError(data: AgentErrorData): AgentErrorData {
  return {
    ...data,
    message: redactSensitiveText(data.message),
    ...(data.sdkError && { sdkError: redactSensitiveText(data.sdkError) }),
  }
}

export function turnErrorContent({
  message,
  reason,
  sdkError,
  resetAtMs,
  toolLoop,
  isTerminal = true,
}: AgentErrorData): string {
  return JSON.stringify({
    message,
    ...(reason && { reason }),
    ...(sdkError && { sdkError }),
    ...(resetAtMs && { resetAtMs }),
    ...(toolLoop && { toolLoop }),
    isTerminal,
  })
}
