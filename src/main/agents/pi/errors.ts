import type { AgentErrorData } from '@marnu/maker-shared/agentEvents'
import { CONTEXT_OVERFLOW, CONTEXT_OVERFLOW_REASON } from '@marnu/maker-shared/contextOverflow'
import { extractNonSecretErrorSignals } from '@marnu/maker-shared/redactSensitiveText'
import type { PiEvent } from './protocol'
import { redactCredentialText } from './rpc/diagnostics'

/** What the answer of a model says that is an error. Whether a pause mends it is read from the text. */
export function piAssistantErrorOf(text: string): AgentErrorData {
  const message = redactCredentialText(text)
  const { errorStatus, usageLimit } = extractNonSecretErrorSignals(text)
  return {
    message,
    sdkError: usageLimit ? 'rate_limit' : message,
    ...(errorStatus && { errorStatus }),
    ...(CONTEXT_OVERFLOW.test(message) && { reason: CONTEXT_OVERFLOW_REASON }),
  }
}

/** pi sends the request again by itself. */
export function retryNotice({ attempt = 1, maxAttempts = attempt, delayMs = 0, errorMessage = '' }: PiEvent) {
  const { message: cause, ...about } = piAssistantErrorOf(errorMessage)
  const seconds = Math.max(1, Math.round(delayMs / 1000))
  const again = `Trying again in ${seconds} s (${attempt}/${maxAttempts}).`
  const message = `The model request failed${cause ? ` (${cause})` : ''}. ${again}`
  return { ...about, message, isTerminal: false, willRetry: true }
}
