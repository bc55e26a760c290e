import path from 'node:path'
import type {
  AgentResourceSettings,
  ClaudeCodeCompactionSettings,
  PiCompactionSettings,
  SubagentModelSettings,
  TurnResumptionSettings,
} from '@marnu/maker-shared/channels'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { requireBoolean } from '../arguments'
import { createLogger } from '../logger'
import { createOverrideSettingsFile, type OverrideSettingsFile } from '../overrideSettings'
import type { Router } from '../router'
import { AGENT_RESOURCE_DEFAULTS, normalizeAgentResourceSettings } from './agentResources'
import { type AppLanguageSettings, normalizeAppLanguage } from './appLanguage'
import {
  createClaudeCodeCompaction,
  createPiCompaction,
  parseClaudeCodeCompactionPatch,
  parsePiCompactionPatch,
} from './compaction'
import { createLspModeReader, type LspModeSettings } from './languageServers'
import { registerSettingsGroup } from './settingsGroup'
import {
  normalizeSubagentModelSettings,
  parseSubagentModelPatch,
  readSubagentModelSettingsState,
  SUBAGENT_MODEL_DEFAULTS,
} from './subagentModels'
import { booleanOr, membersOf, oneOfOr } from './values'

export { registerAgentResourceRequests } from './agentResources'
export { registerAppLanguageRequests } from './appLanguage'

export interface WindowBehaviorSettings {
  /** Swallows the click that brings the window to the front. */
  readonly swallowActivationClick: boolean
  /** Null asks the user at the first close. */
  readonly windowsCloseBehavior: 'tray' | 'quit' | null
  readonly linuxCloseBehavior: 'minimize' | 'quit' | null
}

export interface SmallSettings {
  readonly agentResources: OverrideSettingsFile<AgentResourceSettings>
  readonly claudeCodeCompaction: OverrideSettingsFile<ClaudeCodeCompactionSettings>
  readonly piCompaction: OverrideSettingsFile<PiCompactionSettings>
  readonly subagentModels: OverrideSettingsFile<SubagentModelSettings>
  readonly turnResumption: OverrideSettingsFile<TurnResumptionSettings>
  readonly windowBehavior: OverrideSettingsFile<WindowBehaviorSettings>
  readonly appLanguage: OverrideSettingsFile<AppLanguageSettings>
  readSubagentModelSettingsState(): ReturnType<typeof readSubagentModelSettingsState>
  readLspModeSettings(): LspModeSettings
}

export interface SmallSettingsOptions {
  readonly userDataDir: string
  /** The active owner's directory, or null without an owner. */
  readonly ownerDir: () => string | null
  readonly ownerScopeKey?: () => string
}

/** The small groups of preferences, each a file of its own. Nothing is read before it is asked for. */
export function createSmallSettings({ userDataDir, ownerDir, ownerScopeKey }: SmallSettingsOptions): SmallSettings {
  const group = <T extends object>(label: string, defaults: T, normalize: (value: unknown) => T) =>
    createOverrideSettingsFile<T>({
      filePath: () => path.join(userDataDir, `${label}-settings.json`),
      defaults,
      normalize,
      log: createLogger('settings'),
      label,
    })

  const place = { directory: () => ownerDir() ?? userDataDir, scopeKey: ownerScopeKey }
  const claudeCodeCompaction = createClaudeCodeCompaction(place)
  const subagentModels = group('subagent-model', SUBAGENT_MODEL_DEFAULTS, normalizeSubagentModelSettings)
  return {
    agentResources: group('agent-resource', AGENT_RESOURCE_DEFAULTS, normalizeAgentResourceSettings),
    claudeCodeCompaction,
    piCompaction: createPiCompaction(place, claudeCodeCompaction),
    subagentModels,
    turnResumption: group<TurnResumptionSettings>('interrupted-turn-auto-resume', { enabled: true }, (value) => ({
      enabled: booleanOr(membersOf(value).enabled, true),
    })),
    windowBehavior: group('window-behavior', WINDOW_BEHAVIOR_DEFAULTS, normalizeWindowBehavior),
    appLanguage: group<AppLanguageSettings>('app-language', { language: null }, normalizeAppLanguage),
    readSubagentModelSettingsState: () => readSubagentModelSettingsState(subagentModels),
    readLspModeSettings: createLspModeReader(path.join(userDataDir, 'lsp-mode-settings.json')),
  }
}

/** How Claude Code works, as the settings page changes it. The answer takes the handlers away again. */
export function registerClaudeCodeSettings(
  router: Pick<Router, 'handle'>,
  settings: Pick<SmallSettings, 'claudeCodeCompaction' | 'subagentModels' | 'readSubagentModelSettingsState'>,
): () => void {
  const stops = [
    registerSettingsGroup(router, settingsChannels.claudeCodeCompaction, {
      label: 'compaction settings',
      store: settings.claudeCodeCompaction,
      parsePatch: parseClaudeCodeCompactionPatch,
    }),
    registerSettingsGroup(router, settingsChannels.subagentModels, {
      label: 'subagent model settings',
      store: { ...settings.subagentModels, readState: settings.readSubagentModelSettingsState },
      parsePatch: parseSubagentModelPatch,
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

/** The same for pi. */
export const registerPiSettings = (
  router: Pick<Router, 'handle'>,
  { piCompaction }: Pick<SmallSettings, 'piCompaction'>,
): (() => void) =>
  registerSettingsGroup(router, settingsChannels.piCompaction, {
    label: 'pi compaction settings',
    store: piCompaction,
    parsePatch: parsePiCompactionPatch,
  })

/** Whether turns that were cut off go on by themselves. */
export const registerTurnResumptionSettings = (
  router: Pick<Router, 'handle'>,
  { turnResumption }: Pick<SmallSettings, 'turnResumption'>,
): (() => void) =>
  registerSettingsGroup(router, settingsChannels.turnResumption, {
    label: 'turn resumption settings',
    store: turnResumption,
    parsePatch: (value) => ({ enabled: requireBoolean(membersOf(value).enabled, 'enabled') }),
  })

const WINDOW_BEHAVIOR_DEFAULTS: WindowBehaviorSettings = {
  swallowActivationClick: false,
  windowsCloseBehavior: null,
  linuxCloseBehavior: null,
}

function normalizeWindowBehavior(value: unknown): WindowBehaviorSettings {
  const { swallowActivationClick, windowsCloseBehavior, linuxCloseBehavior } = membersOf(value)
  return {
    swallowActivationClick: booleanOr(swallowActivationClick, false),
    windowsCloseBehavior: oneOfOr(windowsCloseBehavior, ['tray', 'quit'], null),
    linuxCloseBehavior: oneOfOr(linuxCloseBehavior, ['minimize', 'quit'], null),
  }
}
