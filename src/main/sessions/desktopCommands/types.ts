import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CommandPlace, SlashCommand } from '@marnu/maker-shared/channels'
import type { QueuedFile } from '@marnu/maker-shared/inputQueue'
import type { InputCoordinator, InputRecords, SessionHost } from '../../engine'
import type { AgentSkill, AgentSkillQuery } from '../../engine/types'
import type { CaptureOwner } from '../../foundation/ownerWork'
import type { Router } from '../../foundation/router'
import type { HostText, Logger } from '../../foundation/types'
import type { SessionRecords } from '../types'

export interface CommandCall extends CommandPlace {
  readonly sessionId: string
  /** Of the message that calls it. */
  readonly clientId: string
  /** What stands behind the name. */
  readonly args: string
  /** What was sent along. */
  readonly files: readonly QueuedFile[]
}

/** Something that the app does itself when a message asks for it. No agent gets such a message. */
export interface DesktopCommand {
  /** Without the slash. */
  readonly name: string
  readonly description: () => string
  /** Where it isn't, it can't be called either. */
  readonly isVisible?: (place: CommandPlace) => boolean
  /** It changes what runs on this computer: no message from another one calls it. */
  readonly isForDesk?: boolean
  /** The message stands in the conversation already. Nothing goes to the session's agent until this resolves. */
  readonly execute: (call: CommandCall) => Promise<unknown>
}

export type ListedCommand = Pick<SlashCommand, 'name' | 'kind' | 'description'>

export interface DesktopCommandsOptions {
  readonly router: Pick<Router, 'serve'>
  readonly captureOwner: CaptureOwner
  readonly text: HostText
  readonly host: Pick<SessionHost, 'getSession' | 'closeSession'> & {
    listAgentSkills(kind: AgentKind, query: AgentSkillQuery): Promise<readonly AgentSkill[]>
  }
  readonly readCreateOptions: InputRecords['readCreateOptions']
  readonly coordinator: Pick<InputCoordinator, 'onProjection' | 'getProjection' | 'compact' | 'forgetUndelivered'>
  readonly questions: Pick<SessionRecords['questions'], 'ask' | 'dismiss'>
  /** Resolves when all that agents have said until now is stored. */
  readonly whenStored: () => Promise<void>
  /** Those that an agent will find, before it runs. */
  readonly findSkillFiles: (agentKind: AgentKind, workingDir: string) => Promise<readonly AgentSkill[]>
  /** What the user reads of a skill that comes with the app. */
  readonly describeShipped: (name: string) => string | undefined
  /** Those of other subsystems. */
  readonly commands: readonly DesktopCommand[]
  readonly logger?: Logger
}
