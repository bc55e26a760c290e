import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { InteractionDecision, InteractionRequest } from '@marnu/maker-shared/interactions'
import type { InputCoordinator, SessionHost } from '../../engine'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { HostText, Logger } from '../../foundation/types'

export interface AgentSwitchOptions {
  readonly captureOwner: CaptureOwner
  readonly router: Pick<Router, 'serve'>
  readonly host: Pick<
    SessionHost,
    'listAvailableAgents' | 'getCapabilities' | 'findUsableSession' | 'closeSession' | 'onSession'
  >
  readonly coordinator: Pick<InputCoordinator, 'onProjection' | 'noteModelChosen'>
  /** Asks the user in the conversation, beside the agent. */
  readonly questions: {
    ask(sessionId: string, request: InteractionRequest): Promise<InteractionDecision>
    dismiss(sessionId: string, requestId: string, reason: string): void
  }
  /** In tokens, when the catalog knows it. */
  readonly contextWindowOf: (agentKind: AgentKind, model: string, providerId: string | null) => number | undefined
  /** Below it lie the pictures of the conversations. */
  readonly userDataDir: string
  readonly text: HostText
  readonly logger?: Logger
}
