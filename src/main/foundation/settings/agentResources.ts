import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireObject } from '../arguments'
import type { Router } from '../router'
import { registerSettingsGroup, type SettingsStore } from './settingsGroup'
import { clampedIntegerOr, membersOf, oneOfOr } from './values'

const MAX_CONCURRENT_COMMANDS_CAP = 32
const PROCESS_PRIORITY_TIERS = ['normal', 'low', 'lowest'] as const

export const AGENT_RESOURCE_DEFAULTS: AgentResourceSettings = {
  /** No limit. */
  maxConcurrentCommands: 0,
  processPriority: 'normal',
  capToolchainThreads: false,
}

export function normalizeAgentResourceSettings(value: unknown): AgentResourceSettings {
  const { maxConcurrentCommands, processPriority, capToolchainThreads } = membersOf(value)
  const defaults = AGENT_RESOURCE_DEFAULTS
  return {
    maxConcurrentCommands: clampedIntegerOr(
      maxConcurrentCommands,
      0,
      MAX_CONCURRENT_COMMANDS_CAP,
      defaults.maxConcurrentCommands,
    ),
    processPriority: oneOfOr(processPriority, PROCESS_PRIORITY_TIERS, defaults.processPriority),
    capToolchainThreads: capToolchainThreads === true,
  }
}

/** A value from the settings page. Unlike a stored one it is refused, not mended, when it does not fit. */
function validateAgentResourceSettingValue(key: keyof AgentResourceSettings, value: unknown): void {
  const refuse = (message: string) => throwIpcError('INVALID_PARAMS', message)
  if (key === 'maxConcurrentCommands') {
    if (typeof value !== 'number' || !Number.isInteger(value)) refuse(`${key} must be an integer`)
    else if (value < 0) refuse(`${key} must be >= 0`)
    else if (value > MAX_CONCURRENT_COMMANDS_CAP) refuse(`${key} must be <= ${MAX_CONCURRENT_COMMANDS_CAP}`)
  } else if (key === 'processPriority') {
    const tiers: readonly unknown[] = PROCESS_PRIORITY_TIERS
    if (!tiers.includes(value)) refuse(`${key} must be one of ${PROCESS_PRIORITY_TIERS.join('/')}`)
  } else if (typeof value !== 'boolean') refuse(`${key} must be a boolean`)
}

/** The answer takes the handlers away again. */
export function registerAgentResourceRequests(
  router: Pick<Router, 'handle'>,
  store: SettingsStore<AgentResourceSettings>,
): () => void {
  return registerSettingsGroup(router, settingsChannels.agentResources, {
    label: 'agent resource settings',
    store,
    parsePatch(change) {
      const { key, value } = requireObject(change, 'change')
      if (typeof key !== 'string' || !key) throwIpcError('INVALID_PARAMS', 'key required')
      if (!isAgentResourceKey(key)) throwIpcError('INVALID_PARAMS', `unknown key: ${key}`)
      validateAgentResourceSettingValue(key, value)
      return { [key]: value }
    },
  })
}

function isAgentResourceKey(key: string): key is keyof AgentResourceSettings {
  return Object.hasOwn(AGENT_RESOURCE_DEFAULTS, key)
}
