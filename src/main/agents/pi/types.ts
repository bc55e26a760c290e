import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { AgentAdapter, AgentStartOptions } from '../../engine/types'
import type { HostText } from '../../foundation/types'
import type { ModelProxy } from '../../modelProxy'
import type { FindSkills } from '../../skills/types'
import type { ConnectTools } from '../../tools'
import type { RegisterAgentProcess } from '../processes'
import type { FolderTrust } from '../shared/folderTrust'
import type { AgentDeps, NoteReviewed, ReviewPermission } from '../types'
import type { FindCustomizations } from './offers'
import type { ApprovedPackages } from './packages/approved'
import type { PiProgram } from './rpc/localTransport'
import type { PiSession } from './session'

export interface PiAdapterOptions {
  /** How pi is started; it is fetched when there is none. */
  readonly program: () => Promise<PiProgram>
  /** Holds the records of the conversations, and a configuration for each process. */
  readonly runtimeRoot: string
  readonly modelRoute: Pick<ModelProxy, 'preparePi'>
  /** What every agent process starts with. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  readonly text: HostText
  readonly registerProcess?: RegisterAgentProcess
  readonly usedConversations: AgentDeps['usedConversations']
  readonly folderTrust: FolderTrust
  readonly connectTools?: ConnectTools
  /** Missing: only conversations on this computer. */
  readonly openHost?: AgentDeps['openHost']
  /** Missing: there is no automatic mode. */
  readonly reviewPermission?: ReviewPermission
  readonly noteReviewed?: NoteReviewed
  /** Skills and subagents that are described for any agent. */
  readonly findCustomizations: FindCustomizations
  readonly findSkills?: FindSkills
  /** What the user has added to pi. */
  readonly packages?: ApprovedPackages
  /** The models with their context windows, for the capability record. */
  readonly availableModels?: () => AgentCapabilities['availableModels']
  /** The context window that the user has set for a model on a route. */
  readonly contextLimit?: (providerId: string | null, model: string) => number | null
  /** The context window of a model on a route. */
  readonly contextWindow?: (providerId: string | null, model: string) => number | undefined
  /** At which part of the context window it compacts by itself, in percent. */
  readonly autoCompactPct?: () => number
}

export interface PiAdapter extends AgentAdapter {
  readonly kind: 'pi'
  startSession(options: AgentStartOptions): Promise<PiSession>
}
