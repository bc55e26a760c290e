/*
 * Turns a request from one session into queued app input: its authority is passed on from the
 * rights of the turn that wrote it, and its origin names the sending session.
 */
import { createAppInput } from '@marnu/maker-shared/appInput'
import { passOn, type TurnRights } from '@marnu/maker-shared/authority'
import type { QueuedAgentInput, SessionCreateOptions } from '@marnu/maker-shared/inputQueue'

interface SessionInputRequest {
  readonly clientId: string
  readonly message: string
  readonly createOpts: SessionCreateOptions
  readonly caller: { readonly sessionId: string }
  /**
   * Undefined or empty, it is left out of the origin altogether, so `senderSessionTitle` is never
   * an empty string.
   */
  readonly title: string | undefined
  /** Of the turn in which it was written. */
  readonly rights: TurnRights
}

/** A message that one session's agent sends to another's. */
export function sessionInput(request: SessionInputRequest): QueuedAgentInput {
  const { clientId, message, createOpts, caller, title, rights } = request
  return createAppInput({
    authority: passOn('agent', rights),
    clientId,
    text: message,
    kept: message,
    createOpts,
    origin: { kind: 'session', senderSessionId: caller.sessionId, ...(title && { senderSessionTitle: title }) },
  })
}
