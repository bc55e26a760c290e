import type { TextTree } from '../texts/merge'
import { push, request, sync } from './define'

/** A group of settings with what the user changed of it. */
export type CustomizableSettings<T> = T & {
  readonly isCustomized: boolean
  readonly customizedKeys: readonly string[]
  readonly defaults: T
}

export interface AgentResourceSettings {
  readonly maxConcurrentCommands: number
  readonly processPriority: 'normal' | 'low' | 'lowest'
  readonly capToolchainThreads: boolean
}

export interface ClaudeCodeCompactionSettings {
  /** How full the context is when Claude Code sums it up by itself, in percent. */
  readonly claudeCodeAutoCompactPct: number
}

export interface PiCompactionSettings {
  /** The same for pi. */
  readonly piAutoCompactPct: number
}

export interface SubagentModelSettings {
  /** The model of Claude Code's subagents; null leaves the choice to the agent. */
  readonly claudeCode: string | null
  readonly claudeCodeProviderId: string | null
  readonly codexSmartSubagentRouting: boolean
}

export interface TurnResumptionSettings {
  /** Turns that something outside of them has cut off go on by themselves. */
  readonly enabled: boolean
}

const settingsGroup = <T>(name: string) => ({
  get: request<() => CustomizableSettings<T>>(`${name}:get`),
  set: request<(patch: Partial<T>) => CustomizableSettings<T>>(`${name}:set`),
  reset: request<() => CustomizableSettings<T>>(`${name}:reset`),
})

/** Facts about this installation that the settings page shows. */
export interface InstallationFacts {
  readonly userDataDir: string
  readonly logsDir: string
  /** Where the key of stored secrets lives. */
  readonly secretStore: 'os-key-store' | 'key-file' | 'unavailable'
}

/** Where the main window shows that a session wants the user. */
export interface MarkedSessions {
  /** The list with every session stands in sight. */
  readonly isListShown: boolean
  /** Those whose conversations do. */
  readonly sessionIds: readonly string[]
}

/** Small settings groups of the whole app. */
export const settingsChannels = {
  agentResources: {
    get: request<() => CustomizableSettings<AgentResourceSettings>>('agent-resources:get'),
    set: request<
      (change: { key: keyof AgentResourceSettings; value: unknown }) => CustomizableSettings<AgentResourceSettings>
    >('agent-resources:set'),
    reset: request<() => CustomizableSettings<AgentResourceSettings>>('agent-resources:reset'),
  },
  claudeCodeCompaction: settingsGroup<ClaudeCodeCompactionSettings>('claude-code-compaction'),
  piCompaction: settingsGroup<PiCompactionSettings>('pi-compaction'),
  subagentModels: settingsGroup<SubagentModelSettings>('subagent-models'),
  turnResumption: settingsGroup<TurnResumptionSettings>('turn-resumption'),
  /** The desktop tells that an agent is done or waits, while the user is elsewhere. */
  turnNotifications: {
    getEnabled: request<() => boolean>('turn-notifications:get-enabled'),
    setEnabled: request<(enabled: boolean) => void>('turn-notifications:set-enabled'),
    /** The user has clicked one: the window shows its session. */
    onClicked: push<{ readonly sessionId: string }>('turn-notifications:clicked'),
  },
  attention: {
    /** Of what the main window shows by itself, the user needs no notification while he looks at it. */
    setMarked: request<(marked: MarkedSessions) => void>('attention:set-marked'),
  },
  appLanguage: {
    /** The language that the user chose, or null to follow the system. */
    getSync: sync<() => { language: string | null }>(
      'app-language:get-sync',
      (value) =>
        typeof value === 'object' && value !== null && 'language' in value
          ? (value as { language: string | null })
          : undefined,
      { language: null },
    ),
    /** The texts of the language that is in force, so that the first view has them; nothing for English. */
    getTexts: sync<() => { locale: string; texts: TextTree } | null>(
      'app-language:get-texts',
      (value) =>
        typeof value === 'object' && value !== null && 'texts' in value
          ? (value as { locale: string; texts: TextTree })
          : undefined,
      null,
    ),
    set: request<(language: string | null) => void>('app-language:set'),
  },
  /** Detailed logs, also of what the agents do on the network. */
  ccSetDebugNet: request<(enabled: boolean) => { ok: true }>('cc:set-debug-net'),
  getInstallationFacts: request<() => InstallationFacts>('app:get-installation-facts'),
}
