import type { AgentKind } from '../agentKinds'
import type { FolderProgram } from '../interactions'
import { push, request } from './define'

/** What the user has said of the programs that a folder brings along. */
export interface FolderAnswer {
  readonly folder: string
  /** Without credentials that stand in their commands. */
  readonly allowed: readonly AnsweredProgram[]
  readonly refused: readonly AnsweredProgram[]
}

export type AnsweredProgram = Pick<FolderProgram, 'kind' | 'name' | 'command'>

export const CUSTOMIZATION_KINDS = ['skill', 'command', 'agent', 'hook', 'mcp', 'instructions'] as const
export type CustomizationKind = (typeof CUSTOMIZATION_KINDS)[number]

/** Something that an agent finds for a folder, and where it comes from. */
export interface Customization {
  readonly agentKind: AgentKind
  readonly kind: CustomizationKind
  /** "global" and "user": the user's own, for all folders. "project" and "repo": it comes with the folder. */
  readonly scope: 'global' | 'project' | 'user' | 'repo'
  readonly name: string
  readonly description?: string
  /** What the definition of a subagent asks for. */
  readonly model?: string
  /** The folder of a skill, or the file that it stands in. */
  readonly absolutePath: string
  /** Why its file can't be read as what it should be. */
  readonly parseError?: string
  /** The folder for which it was found. */
  readonly workingDir?: string
}

/** What the list leaves out. */
export interface CustomizationProblem {
  readonly agentKind: AgentKind
  /** "outside": a link leads out of the project. "too-many": only the first are listed. */
  readonly reason: 'outside' | 'too-many' | 'unreadable'
  readonly path: string
  readonly message: string
}

export interface CustomizationList<Item = Customization> {
  readonly items: readonly Item[]
  readonly errors: readonly CustomizationProblem[]
}

/** The agents between which the files of a project can be carried over. */
export type ConversionTarget = Extract<AgentKind, 'claude-code' | 'codex'>

/** Files of one agent that can become files of another, and what would come of it. */
export interface ConversionItem {
  readonly id: string
  readonly kind: 'agents-md' | 'hooks' | 'mcp' | 'agents'
  readonly direction: 'to-claude' | 'to-codex'
  readonly label: string
  readonly source: string
  readonly target: string
  /** The definitions of subagents, one by one. */
  readonly subItems?: readonly ConversionSubItem[]
  readonly files: readonly ConversionFile[]
  readonly notes: readonly ConversionNote[]
  /** Why nothing can be written. */
  readonly obstacle?: string
}

export interface ConversionSubItem {
  readonly name: string
  readonly sourcePath: string
  readonly targetPath: string
}

export interface ConversionFile {
  readonly path: string
  /** False: the file is there, and this is added to it. */
  readonly isNew: boolean
  /** Without the secrets in it. Null when it is no text. */
  readonly text: string | null
}

/** What is not carried over, or not in full. */
export interface ConversionNote {
  readonly reason:
    | 'already-there'
    | 'turned-off'
    | 'turned-on'
    | 'unknown-kind'
    | 'variables'
    | 'settings'
    | 'unreadable'
    | 'imports'
  readonly name: string
  /** The settings that are left out. */
  readonly settings?: readonly string[]
}

/** Every window hears of the steps of all of them. */
export interface ConversionStep {
  readonly workingDir: string
  readonly agentKind: ConversionTarget
  readonly itemId: string
  readonly status: 'running' | 'success' | 'skipped' | 'failed'
  readonly detail?: string
}

export interface ConversionResult {
  readonly total: number
  readonly successCount: number
  readonly skippedCount: number
  readonly failedCount: number
}

/** Skills, commands, subagents, hooks and servers of a folder, and how they carry over between agents. */
export const customizationChannels = {
  folderTrust: {
    /** The latest answer comes first. */
    list: request<() => readonly FolderAnswer[]>('folder-trust:list'),
    /** Takes the answer back: the next session there asks again. */
    askAgain: request<(folder: string) => readonly FolderAnswer[]>('folder-trust:ask-again'),
  },
  customizations: {
    /** All that the agents find for this folder, the user's own among it. */
    list: request<(workingDir: string) => CustomizationList>('customizations:list'),
  },
  crossAgent: {
    /** What the files of the other agents can become for this one. */
    detect:
      request<(workingDir: string, agentKind: ConversionTarget) => { readonly items: readonly ConversionItem[] }>(
        'maker:cross-agent:detect',
      ),
    /** Takes items as they were detected, and writes what they show. */
    convert:
      request<(workingDir: string, agentKind: ConversionTarget, items: readonly ConversionItem[]) => ConversionResult>(
        'maker:cross-agent:convert',
      ),
    onStep: push<ConversionStep>('maker:cross-agent:step'),
  },
}
