/*
 * Describes one group of settings kept per computer, with two ways for a value to come in. What
 * was stored goes through a lenient parse that always yields a full set, while a change from the
 * settings page goes through a strict check and becomes a patch of one member. Both ways measure
 * by the same cap, tiers and defaults, so a new member has to be taken up in each of them.
 */
import type { AgentResourceSettings } from '@marnu/maker-shared/channels'
import { settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { requireObject } from '../arguments'
import type { SettingsGroup } from './settingsGroup'
import { clampedIntegerOr, membersOf, oneOfOr } from './values'

const MAX_CONCURRENT_COMMANDS_CAP = 32
const PROCESS_PRIORITY_TIERS = ['normal', 'low', 'lowest'] as const

const DEFAULTS: AgentResourceSettings = {
  /** No limit. */
  maxConcurrentCommands: 0,
  processPriority: 'normal',
  capToolchainThreads: false,
}

/**
 * Each member is mended by itself, so a bad one does not cost the others their stored values.
 */
function parse(value: unknown): AgentResourceSettings {
  const { maxConcurrentCommands, processPriority, capToolchainThreads } = membersOf(value)
  // Only a literal true switches capToolchainThreads on: "true" or 1 reads as false.
  return {
    maxConcurrentCommands: clampedIntegerOr(
      maxConcurrentCommands,
      0,
      MAX_CONCURRENT_COMMANDS_CAP,
      DEFAULTS.maxConcurrentCommands,
    ),
    processPriority: oneOfOr(processPriority, PROCESS_PRIORITY_TIERS, DEFAULTS.processPriority),
    capToolchainThreads: capToolchainThreads === true,
  }
}

/** A value from the settings page. Unlike a stored one it is refused, not mended, when it does not fit. */
function validateAgentResourceSettingValue(key: keyof AgentResourceSettings, value: unknown): void {
  const refuse = (message: string) => throwIpcError('INVALID_PARAMS', message)
  if (key === 'maxConcurrentCommands') {
    // Number.isInteger also turns away NaN, Infinity and 1.5. From 0, which means no limit, to 32
    // all whole numbers pass; 33 is refused.
    if (typeof value !== 'number' || !Number.isInteger(value)) refuse(`${key} must be an integer`)
    else if (value < 0) refuse(`${key} must be >= 0`)
    else if (value > MAX_CONCURRENT_COMMANDS_CAP) refuse(`${key} must be <= ${MAX_CONCURRENT_COMMANDS_CAP}`)
  } else if (key === 'processPriority') {
    const tiers: readonly unknown[] = PROCESS_PRIORITY_TIERS
    if (!tiers.includes(value)) refuse(`${key} must be one of ${PROCESS_PRIORITY_TIERS.join('/')}`)
  } else if (typeof value !== 'boolean') refuse(`${key} must be a boolean`)
}

/**
 * The key has to be checked before the value, because the validation takes every key it does not
 * name for a switch and would ask for a boolean.
 */
function parseChange(change: unknown): Partial<AgentResourceSettings> {
  const { key, value } = requireObject(change, 'change')
  if (typeof key !== 'string' || !key) throwIpcError('INVALID_PARAMS', 'key required')
  if (!isAgentResourceKey(key)) throwIpcError('INVALID_PARAMS', `unknown key: ${key}`)
  validateAgentResourceSettingValue(key, value)
  return { [key]: value }
}

function isAgentResourceKey(key: string): key is keyof AgentResourceSettings {
  // The defaults double as the list of known keys. Object.hasOwn leaves out inherited names, so
  // "toString" is unknown here.
  return Object.hasOwn(DEFAULTS, key)
}

export const agentResources: SettingsGroup<AgentResourceSettings> = {
  name: 'agent-resource',
  defaults: DEFAULTS,
  parse,
  whose: 'computer',
  pages: { channels: settingsChannels.agentResources, parsePatch: parseChange },
}
