import type { AgentKind } from '../agentKinds'
import { push, request } from './define'

/** "app": the user's own, which the app keeps for all agents. "user" and "project": found where agents look for skills. */
export type SkillOrigin = 'built-in' | 'app' | 'plugin' | 'user' | 'project'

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
  readonly hubScope?: HubScope
  /** The plug-in that brings it along. */
  readonly plugin?: string
  /** Of one that the app or a plug-in keeps: links in the folders of the agents lead to it, so that a terminal has it, too. */
  readonly isInTerminals?: boolean
}

/** What agents do on average while they use it. */
export interface SkillVersionUse {
  readonly toolCalls: number
  /** The same call again. */
  readonly repeatedCalls: number
  /** The part of all commands. */
  readonly failedCommands: number
}

/** How agents have used a skill of late. */
export interface SkillUse {
  readonly days: number
  readonly uses: number
  /** Since its text was changed the last time. */
  readonly usesOfText: number
  readonly latest?: number
  /** The text as it is and the one before, once both were used often enough. */
  readonly comparison?: { readonly current: SkillVersionUse; readonly former: SkillVersionUse }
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
  | 'signed-out'
  | 'version'
  | 'refused'
  | 'secret'

export interface SkillRefusal {
  readonly ok: false
  readonly failure: SkillFailure
  /** The file that it is about. */
  readonly path?: string
  /** How the skill hub explains it. */
  readonly said?: string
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

/** The catalogues of a hub: one for everybody, one for the user's organisation. */
export const HUB_SCOPES = ['market', 'team'] as const
export type HubScope = (typeof HUB_SCOPES)[number]

/** Who sees a published skill. People choose the first or the second, organisations the first or the third. */
export const HUB_VISIBILITIES = ['PUBLIC', 'PRIVATE', 'DEPARTMENT_SCOPED'] as const
export type HubVisibility = (typeof HUB_VISIBILITIES)[number]

/** Why a published version isn't there for others yet. */
export type HubReview = 'pending' | 'scanning' | 'quarantine' | 'rejected'

/** What a hub tells of a skill that somebody has published there. */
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
  readonly scope: HubScope
  /** The user has published it. */
  readonly isMine: boolean
  /** It belongs to its author's organisation, not to a person. */
  readonly isOfOrganization: boolean
  /** Of its newest version. Missing when nothing holds it up. */
  readonly review?: HubReview
}

export interface HubPage {
  readonly ok: true
  readonly skills: readonly HubSkill[]
  /** There are more. */
  readonly nextCursor?: string
}

export interface HubQuery {
  readonly query: string
  /** Missing: the one for everybody. */
  readonly scope?: HubScope
  /** Only what the user has published. */
  readonly isMine?: boolean
  readonly category?: string
  readonly cursor?: string
}

export interface HubCategory {
  readonly id: string
  readonly name: string
}

/** Who the user is at the hub. */
export interface HubIdentity {
  readonly name: string
  readonly isOrganization: boolean
  /** What they may choose for a skill that they publish. */
  readonly visibilities: readonly HubVisibility[]
  /** Those of their organisation. */
  readonly departments: readonly HubCategory[]
}

/** "refused": the hub doesn't know the token. */
export type HubAccess =
  | { readonly kind: 'signed-out' | 'refused' | 'unreachable' }
  | { readonly kind: 'signed-in'; readonly identity: HubIdentity }

/** What the checks of the hub have found in a version. */
export interface HubReviewReport {
  readonly ok: true
  readonly review?: HubReview
  readonly reason?: string
  readonly findings: readonly string[]
}

/** What would be published of a skill that the app keeps. */
export interface SkillPublication {
  readonly ok: true
  readonly preview: SkillPreview
  /** Files that may hold secrets. They stay here. */
  readonly leftOut: readonly string[]
  /** What the hub has of it already. */
  readonly published?: HubSkill
  /** "same": it is there as it is here. "elsewhere": the hub's latest version didn't come from here. */
  readonly difference: 'new' | 'same' | 'changed' | 'elsewhere'
  readonly nextVersion: string
  /** Stands for all that is shown. */
  readonly seen: string
}

export interface PublishRequest {
  readonly name: string
  readonly seen: string
  readonly version: string
  readonly displayName: string
  readonly description: string
  readonly changelog: string
  /** This and what follows count for the first version only. */
  readonly categories: readonly string[]
  readonly visibility: HubVisibility
  readonly departments: readonly string[]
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
    /** Of one that the app keeps. */
    readUse: request<(name: string) => SkillUse>('skills:read-use'),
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
    /** What the hub knows the user by. It goes nowhere else. False: this computer keeps no secrets now. */
    setToken: request<(token: string | null) => boolean>('skillhub:set-token'),
    getAccess: request<() => HubAccess>('skillhub:get-access'),
    list: request<(query: HubQuery) => HubPage | SkillRefusal>('skillhub:list'),
    listCategories: request<(scope: HubScope) => readonly HubCategory[]>('skillhub:list-categories'),
    /** Of the installed skills, those that have a later version. */
    sync: request<() => readonly HubSkill[]>('skillhub:sync'),
    /** Fetches the latest version, to be looked at before it is installed. */
    info: request<(name: string, scope: HubScope) => HubPackage | SkillRefusal>('skillhub:info'),
    /** Installs exactly what was looked at. */
    install: request<(sha256: string, replaces: boolean) => SkillResult>('skillhub:install'),
    /** Why the newest version of a skill of the user isn't there for others. */
    getScanStatus:
      request<(name: string, scope: HubScope) => HubReviewReport | SkillRefusal>('skillhub:get-scan-status'),
    preparePublishing: request<(name: string) => SkillPublication | SkillRefusal>('skillhub:prepare-publishing'),
    /** Publishes exactly what was looked at. */
    publish: request<(publication: PublishRequest) => SkillResult>('skillhub:publish'),
  },
}
