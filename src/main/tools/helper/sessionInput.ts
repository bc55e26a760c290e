import { createAppInput } from '@marnu/maker-shared/appInput'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'
import { describeMessageSourceSender } from '@marnu/maker-shared/references/messageSource'

interface SessionInputRequest {
  readonly clientId: string
  readonly message: string
  readonly createOpts: SessionCreateOptions
  readonly caller: { readonly sessionId: string }
  readonly title: string | undefined
}

/** A message that one session's agent sends to another's. Its reader is told that the user did not write it. */
export function sessionInput({ clientId, message, createOpts, caller, title }: SessionInputRequest): QueuedAgentInput {
  const { sessionId } = caller
  const sender = describeMessageSourceSender({ kind: 'session', sessionId, ...(title && { title }) })
  return createAppInput({
    clientId,
    text: `[${sender}]\n${message}`,
    kept: message,
    createOpts,
    origin: { kind: 'session', senderSessionId: sessionId, ...(title && { senderSessionTitle: title }) },
  })
}
