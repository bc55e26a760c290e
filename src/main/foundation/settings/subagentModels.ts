/*
 * Keeps an owner's choice of a subagent model, its provider and the routing switch, under the rule
 * that a provider means nothing without a model. Stored content goes through parse, which replaces
 * what does not fit, while changes from pages go through parsePatch, which throws. readTidied
 * wraps reading and also repairs the file itself.
 */
import { type SubagentModelSettings, settingsChannels } from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { createLogger } from '../logger'
import type { OverrideSettingsFile, OverrideSettingsState } from '../overrideSettings'
import type { SettingsGroup } from './settingsGroup'
import { membersOf } from './values'

/**
 * The keys of this object also serve as the list of known keys in parsePatch and readTidied, so a
 * new setting must be added here to be accepted.
 */
const DEFAULTS: SubagentModelSettings = {
  claudeCode: null,
  claudeCodeProviderId: null,
  codexSmartSubagentRouting: false,
}

function parse(value: unknown): SubagentModelSettings {
  const { claudeCode, claudeCodeProviderId, codexSmartSubagentRouting } = membersOf(value)
  // The model is settled first because the provider below depends on it: with an unusable model,
  // even a valid provider id becomes null.
  const model = isIdText(claudeCode) ? claudeCode : null
  return {
    claudeCode: model,
    claudeCodeProviderId: model !== null && isIdText(claudeCodeProviderId) ? claudeCodeProviderId : null,
    codexSmartSubagentRouting: codexSmartSubagentRouting === true,
  }
}

/** What a page wants to change. */
function parsePatch(value: unknown): Partial<SubagentModelSettings> {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) {
    return throwIpcError('INVALID_PARAMS', 'subagent model settings patch required (object)')
  }
  const members = membersOf(value)
  for (const key of ['claudeCode', 'claudeCodeProviderId'] as const) {
    // Undefined means that the page leaves the value alone, and null that it clears it; only other
    // values must be id texts.
    if (members[key] === undefined || members[key] === null || isIdText(members[key])) continue
    throwIpcError('INVALID_PARAMS', `subagent model ${key} must be a valid string or null`)
  }
  const { codexSmartSubagentRouting: routing } = members
  if (routing !== undefined && typeof routing !== 'boolean') {
    throwIpcError('INVALID_PARAMS', 'subagent codexSmartSubagentRouting must be boolean')
  }
  // Unknown keys and undefined values are left out of the patch, while null stays in and clears a
  // choice.
  const known = Object.keys(DEFAULTS).filter((key) => members[key] !== undefined)
  return Object.fromEntries(known.map((key) => [key, members[key]]))
}

/** Reads afresh, and tidies up a provider without its model and keys that are no longer known. */
export function readTidied(
  store: OverrideSettingsFile<SubagentModelSettings>,
): OverrideSettingsState<SubagentModelSettings> {
  store.invalidateIfChanged()
  const state = store.readState()
  // The parsed value already hides an orphaned provider as null, so only customizedKeys can reveal
  // that the file still holds one.
  const orphanedProvider = state.value.claudeCode === null && state.customizedKeys.includes('claudeCodeProviderId')
  const unknownKey = state.customizedKeys.some((key) => !Object.hasOwn(DEFAULTS, key))
  if (!orphanedProvider && !unknownKey) return state
  try {
    // With only unknown keys to remove, the patch is empty and the write is made just for its
    // tidying.
    store.writePatch(orphanedProvider ? { claudeCodeProviderId: null } : {})
  } catch (error) {
    createLogger('settings').warn('subagent model settings could not be tidied up', error)
  }
  // The state is read again because the one above predates the write. After a failed write the
  // caller still gets an answer.
  return store.readState()
}

function isIdText(value: unknown): value is string {
  // Accepts 1 to 256 code points without control characters and without white space at either end:
  // 'a b' passes, ' a' and '' do not.
  return typeof value === 'string' && /^[^\s\p{Cc}](?:[^\p{Cc}]{0,254}[^\s\p{Cc}])?$/u.test(value)
}

export const subagentModels: SettingsGroup<SubagentModelSettings> = {
  name: 'subagent-model',
  defaults: DEFAULTS,
  parse,
  whose: 'owner',
  pages: { channels: settingsChannels.subagentModels, parsePatch },
}
