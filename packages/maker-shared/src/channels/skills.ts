import type { AgentKind } from '../agentKinds'
import { push, request } from './define'

/** "app": the user's own, which the app keeps for all agents. "user" and "project": found where agents look for skills. */
export type SkillOrigin = 'built-in' | 'app' | 'user' | 'project'

export interface Skill {
  readonly name: string
  readonly description?: string
  readonly origin: SkillOrigin
  /** Its folder, by which requests name it. */
  readonly folder: string
  /** Those that have it in a session of the app. */
  readonly agents: readonly AgentKind[]
  /** False: no agent gets it. */
  readonly isEnabled: boolean
  /** Its description can't be read. */
  readonly problem?: string
  /** Of one that the app keeps: what it was imported from. */
  readonly source?: string
  /** Of one that was installed from the hub that is set now. */
  readonly hubVersion?: string
  /** Of one that the app keeps: links in the folders of the agents lead to it, so that a terminal has it, too. */
  readonly isInTerminals?: boolean
}

export interface SkillDraft {
  readonly name: string
  readonly description: string
  /** What the agent reads when it uses the skill. */
  readonly instructions: string
}

export type SkillFailure =
  | 'busy'
  | 'name'
  | 'description'
  | 'taken'
  | 'gone'
  | 'no-skill'
  | 'several-skills'
  | 'damaged'
  | 'unsafe'
  | 'too-large'
  | 'changed-here'
  | 'in-the-way'
  | 'unreachable'
  | 'altered'

export interface SkillRefusal {
  readonly ok: false
  readonly failure: SkillFailure
  /** The file that it is about. */
  readonly path?: string
}

export type SkillResult = { readonly ok: true; readonly name: string } | SkillRefusal

/** What an import would bring. */
export interface SkillPreview {
  readonly ok: true
  /** As it calls itself; no agent may take that for a name. */
  readonly name: string
  readonly description: string
  readonly instructions: string
  readonly files: readonly string[]
  /** What it wants to run or to be allowed without a question. */
  readonly wishes: readonly string[]
}

/** What a hub tells of a skill that others have published there. */
export interface HubSkill {
  /** By which agents know it, once it is installed. */
  readonly name: string
  readonly displayName: string
  readonly description: string
  readonly latestVersion: string
  readonly authorName?: string
  /** The address of a picture. */
  readonly icon?: string
  readonly githubUrl?: string
  readonly publishedAt?: string
  readonly downloads: number
}

export interface HubPage {
  readonly ok: true
  readonly skills: readonly HubSkill[]
  /** There are more. */
  readonly nextCursor?: string
}

export interface HubQuery {
  readonly query: string
  readonly category?: string
  readonly cursor?: string
}

export interface HubCategory {
  readonly id: string
  readonly name: string
}

/** The latest version of a skill, as it would be installed. */
export interface HubPackage {
  readonly ok: true
  readonly skill: HubSkill
  readonly preview: SkillPreview
  /** Stands for every byte of it. */
  readonly sha256: string
}

/** The skills of this computer. Those that the app keeps serve every agent. */
export const skillChannels = {
  skills: {
    /** Those of the user and of these folders. */
    list: request<(workingDirs: readonly string[]) => readonly Skill[]>('skills:list'),
    read: request<(folder: string) => SkillDraft>('skills:read'),
    setEnabled: request<(folder: string, isEnabled: boolean) => void>('skills:set-enabled'),
    create: request<(draft: SkillDraft) => SkillResult>('skills:create'),
    /** Changes its text; another name moves it. */
    save: request<(name: string, draft: SkillDraft) => SkillResult>('skills:save'),
    /** Looks at a folder, a zip archive or a Markdown file. */
    preview: request<(source: string) => SkillPreview | SkillRefusal>('skills:preview'),
    importFrom: request<(source: string, name: string, replaces: boolean) => SkillResult>('skills:import'),
    /** Reads it from where it came from. What the user has changed since is only replaced when they say so. */
    update: request<(name: string, replacesChanges: boolean) => SkillResult>('skills:update'),
    remove: request<(name: string) => SkillResult>('skills:remove'),
    setInTerminals: request<(name: string, isThere: boolean) => SkillResult>('skills:set-in-terminals'),
    onChanged: push('skills:changed'),
  },
  /** Skills that others have published. Without an address there is none of this. */
  skillhub: {
    getAddress: request<() => string | null>('skillhub:get-address'),
    /** Answers it as it is stored. Null takes it away. */
    setAddress: request<(address: string | null) => string | null>('skillhub:set-address'),
    list: request<(query: HubQuery) => HubPage | SkillRefusal>('skillhub:list'),
    listCategories: request<() => readonly HubCategory[]>('skillhub:list-categories'),
    /** Of the installed skills, those that have a later version. */
    sync: request<() => readonly HubSkill[]>('skillhub:sync'),
    /** Fetches the latest version, to be looked at before it is installed. */
    info: request<(name: string) => HubPackage | SkillRefusal>('skillhub:info'),
    /** Installs exactly what was looked at. */
    install: request<(sha256: string, replaces: boolean) => SkillResult>('skillhub:install'),
  },
}
