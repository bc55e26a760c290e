import type { AgentCapabilities } from '@marnu/maker-shared/agentCapabilities'
import type { AgentAdapter, AgentStartOptions } from '../../engine/types'
import type { HostText } from '../../foundation/types'
import type { UsedConversations } from '../../localDb/types'
import type { ModelProxy } from '../../modelProxy'
import type { FindSkills } from '../../skills/types'
import type { ConnectTools } from '../../tools'
import type { RegisterAgentProcess } from '../processes'
import type { FolderTrust } from '../shared/folderTrust'
import type { AgentDeps, NoteReviewed, ReviewPermission } from '../types'
import type { ClaudeLogin } from './login'
import type { StartClaudeQuery } from './protocol'
import type { ClaudeSession } from './session'
import type { SubscriptionWatch } from './subscriptionUsage'
import type { ResolveReviewPath } from './toolGuards'

export interface ClaudeAdapterOptions {
  /** The program's path; it is fetched when there is none. */
  readonly binary: () => Promise<string>
  readonly modelRoute: Pick<ModelProxy, 'prepareClaudeCode'>
  /** What every agent process starts with. */
  readonly environment: () => Promise<Readonly<Record<string, string>>>
  /** What it and its commands need beside that to get out, on the network of this moment. */
  readonly networkEnvironment?: () => Promise<Readonly<Record<string, string>>>
  /** Missing: Claude Code is asked for its own login. */
  readonly login?: ClaudeLogin
  readonly subscription?: SubscriptionWatch
  readonly registerProcess?: RegisterAgentProcess
  readonly folderTrust: FolderTrust
  /** A folder with nothing in it. Claude Code reads the settings of projects there that the user doesn't trust. */
  readonly emptyFolder: string
  /** The models with their context windows, for the capability record. */
  readonly availableModels?: () => AgentCapabilities['availableModels']
  /** The context window that the user has set for a model on a route. */
  readonly contextLimit?: (providerId: string | null, model: string) => number | null
  /** The context window of a model on a route. */
  readonly contextWindow?: (providerId: string | null, model: string) => number | undefined
  /** The text that is added to Claude Code's own system prompt. */
  readonly systemPrompt?: (session: AgentStartOptions) => Promise<string | undefined> | string | undefined
  /** Where the app remembers which records it has made. */
  readonly transcriptsFile: string
  /** Tells what a record is still needed for. It reads every database. */
  readonly usedConversations: () => Promise<UsedConversations>
  readonly text: HostText
  readonly openAddress?: AgentDeps['openAddress']
  readonly connectTools?: ConnectTools
  readonly findSkills?: FindSkills
  /** Missing: there is no automatic mode. */
  readonly reviewPermission?: ReviewPermission
  readonly noteReviewed?: NoteReviewed
  /** Changes with each permission that is taken back. */
  readonly takenBack?: () => number
  /** What a read-only session may see; missing: its working and extra folders. */
  readonly reviewAccess?: (session: AgentStartOptions) => ResolveReviewPath
  /** The model of subagents on this route, or nothing to leave the choice to Claude Code. */
  readonly subagentModel?: (providerId: string | null, usesOwnLogin: boolean) => string | undefined
  /** At which part of the context window it compacts by itself, in percent. */
  readonly autoCompactPct?: () => number
  /** Missing: only conversations on this computer. */
  readonly openHost?: AgentDeps['openHost']
  /** Runs the conversation elsewhere than in a process of the SDK. */
  readonly startQuery?: StartClaudeQuery
}

export interface ClaudeAdapter extends AgentAdapter {
  readonly kind: 'claude-code'
  startSession(options: AgentStartOptions): Promise<ClaudeSession>
}
