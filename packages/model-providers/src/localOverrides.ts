/*
 * Checks the user's document once, turns each well-formed entry into a LocalOverride, and later
 * lays such an entry over a catalog model for one agent. Parsing drops a malformed entry in
 * silence, while building a model answers with a reason that the caller can report. Fields given
 * for one agent win over the entry's base fields. Additions and patches both end in applyFields,
 * so the same rules for windows and deprecated models hold for either.
 */
import { AGENT_KINDS, type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { consistentModel } from './modelMetadata'
import { type RegistryFields, readRegistryFields } from './registry'

// The user's own document of models to add and fields to change, keyed by provider and model.

export interface LocalOverride {
  readonly providerId: string
  readonly modelId: string
  /**
   * When left out, the merge picks the agents: the provider's roots for an addition, all its
   * agents for a patch.
   */
  readonly agents?: readonly AgentKind[]
  readonly base: RegistryFields
  readonly perAgent: Readonly<Partial<Record<AgentKind, RegistryFields>>>
}

export interface LocalOverrides {
  readonly additions: readonly LocalOverride[]
  readonly patches: readonly LocalOverride[]
  /** By the id of a base model of the registry. */
  readonly baseModels: ReadonlyMap<string, RegistryFields>
}

export const NO_LOCAL_OVERRIDES: LocalOverrides = { additions: [], patches: [], baseModels: new Map() }

/** An entry with a part that is wrong is refused whole. */
export function parseLocalOverrides(value: unknown): LocalOverrides {
  if (!isRecord(value)) return NO_LOCAL_OVERRIDES
  // A section that is not a record counts as empty, and a refused entry adds nothing to the list.
  const entries = (section: unknown) =>
    Object.entries(isRecord(section) ? section : {}).flatMap(([key, entry]) => parseEntry(key, entry) ?? [])
  const baseModels = Object.entries(isRecord(value.baseModels) ? value.baseModels : {})
  return {
    additions: entries(value.additions),
    patches: entries(value.patches),
    baseModels: new Map(baseModels.flatMap(([id, fields]) => (isRecord(fields) ? [[id, readFields(fields)]] : []))),
  }
}

function parseEntry(key: string, value: unknown): LocalOverride | undefined {
  // Only the first colon splits, so a model id may hold more of them: "openai:qwen:7b" gives
  // "openai" and "qwen:7b". Without a colon the provider part is empty and the entry is refused
  // below.
  const colon = key.indexOf(':')
  // Decoding lets a provider id hold a colon, written as %3A. The model id is taken literally.
  const providerId = decode(key.slice(0, Math.max(colon, 0)))
  const modelId = key.slice(colon + 1)
  if (!providerId || !modelId || !isRecord(value)) return undefined
  const { agents, base, perAgent, ...others } = value
  if (Object.keys(others).length || (agents ?? base ?? perAgent) === undefined) return undefined
  // An empty list is refused, not read as "no agent", and so is a list that names an agent twice.
  const validAgents = (list: unknown): list is AgentKind[] =>
    Array.isArray(list) && list.length > 0 && list.every(isAgentKind) && new Set(list).size === list.length
  if (agents !== undefined && !validAgents(agents)) return undefined
  if ((base !== undefined && !isRecord(base)) || (perAgent !== undefined && !isRecord(perAgent))) return undefined
  const own = Object.entries(perAgent ?? {})
  // Fields for an agent outside the entry's own list refuse the whole entry.
  const membership: readonly string[] = agents ?? AGENT_KINDS
  if (!own.every(([agent, fields]) => membership.includes(agent) && isRecord(fields))) return undefined
  return {
    providerId,
    modelId,
    ...(agents ? { agents } : {}),
    base: readFields(base ?? {}),
    perAgent: Object.fromEntries(own.map(([agent, fields]) => [agent, readFields(fields as JsonRecord)])),
  }
}

function decode(text: string): string {
  // decodeURIComponent throws on a broken escape such as "%zz"; the empty result makes parseEntry
  // refuse the key.
  try {
    return decodeURIComponent(text)
  } catch {
    return ''
  }
}

/**
 * The user's fields can't set mode, api or modalities, whatever the registry reader accepts.
 */
function readFields(raw: JsonRecord): RegistryFields {
  const { mode: _mode, api: _api, modalities: _modalities, ...fields } = readRegistryFields(raw)
  return fields
}

const fieldsFor = (entry: LocalOverride, agent: AgentKind): RegistryFields => ({
  ...entry.base,
  ...entry.perAgent[agent],
})

export type OverlayResult = { readonly model: CatalogModel } | { readonly reason: string }

/** The whole model that an addition describes; it must say what can't be guessed. */
export function additionModelFor(entry: LocalOverride, agent: AgentKind): OverlayResult {
  const fields = fieldsFor(entry, agent)
  const { name, contextWindow, efforts, defaultEffort } = fields
  // A window of 0 counts as missing, but an empty efforts list is enough.
  if (!name || !contextWindow || !efforts) return { reason: 'an addition needs name, contextWindow and efforts' }
  if (defaultEffort && !efforts.includes(defaultEffort)) return { reason: 'defaultEffort is not one of efforts' }
  return { model: applyFields({ id: entry.modelId, name, efforts }, fields) }
}

/** A retired model can't be revived. */
export function applyLocalPatch(model: CatalogModel, entry: LocalOverride, agent: AgentKind): OverlayResult {
  const { status, ...fields } = fieldsFor(entry, agent)
  // A patch that brings efforts is checked against those, otherwise against the model's.
  const efforts = fields.efforts ?? model.efforts
  if (fields.defaultEffort && !efforts.includes(fields.defaultEffort)) {
    return { reason: 'defaultEffort is not one of efforts' }
  }
  // pi may be asked to use less than the model has; what it has stays known.
  const keepsMaximum = agent === 'pi' && fields.contextWindow && model.contextWindowMax === undefined
  // A window of 100,000 patched to 7 for pi gives contextWindow 7 and contextWindowMax 100,000. A
  // maximum that is already known stays.
  const known = keepsMaximum && model.contextWindow ? { ...model, contextWindowMax: model.contextWindow } : model
  return { model: applyFields(known, model.status === 'retired' || !status ? fields : { ...fields, status }) }
}

/**
 * The order of the spreads matters: a deprecated status switches defaultEnabled off even when the
 * same fields set it to true.
 */
function applyFields(model: CatalogModel, fields: RegistryFields): CatalogModel {
  return consistentModel({
    ...model,
    ...fields,
    ...(fields.contextWindow ? { contextWindowVerified: true } : {}),
    ...(fields.status === 'deprecated' ? { defaultEnabled: false } : {}),
  })
}
