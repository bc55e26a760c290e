import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { Customization, CustomizationKind, CustomizationList } from '@marnu/maker-shared/channels'
import type { JsonRecord } from '@marnu/maker-shared/records'
import type { AgentHomes } from '../pastSessions/types'

export interface CustomizationItem extends Customization {
  /** The file that defines it. */
  readonly mdPath: string
  /** What lies directly in the folder of a skill. */
  readonly files: readonly SkillFile[]
  readonly frontmatter?: JsonRecord
  readonly runtimeStatus?: 'discovered'
}

export interface SkillFile {
  readonly name: string
  readonly kind: 'dir' | 'file'
}

export type CustomizationItems = CustomizationList<CustomizationItem>

export interface CustomizationRequest {
  /** Without one: of all agents. */
  readonly agentKind?: AgentKind
  /** Whole paths; others are passed over. What belongs to the user is found without any. */
  readonly workingDirs?: readonly string[]
  /** None, or an empty list: skills, commands and subagents. */
  readonly kinds?: readonly CustomizationKind[]
}

/** A folder that is looked through for things of one kind. */
export interface CustomizationSource
  extends Pick<CustomizationItem, 'agentKind' | 'scope' | 'workingDir' | 'runtimeStatus'> {
  readonly kind: 'skill' | 'command' | 'agent'
  readonly dir: string
  /** Who filled a project may not be the user: no link in there leads out of this folder. */
  readonly containWithin?: string
}

/** What the scan is told of this computer. */
export type ScanHomes = AgentHomes
