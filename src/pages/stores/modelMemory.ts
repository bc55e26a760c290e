/*
 * Keeps the effort and fast mode last chosen for each model, in one preference per data owner that
 * maps slot keys to slots. rememberModel writes into the slot of one agent and provider,
 * rememberedFor combines that slot with the shared one, and the forget functions go through all
 * slots of an agent. Nothing is changed in place: a write builds new objects and hands them to the
 * preference. Stored data and the result of forgetting pass through the same normalizing, which
 * drops unusable values and empty slots.
 */
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { ownerPreference } from './ownerPreference'

/** What the user last chose for the models of one provider, or of all ("*"), under one agent. */
interface ModelPrefsSlot {
  readonly effortByModel: Readonly<Record<string, string>>
  readonly fastByModel: Readonly<Record<string, boolean>>
}

/** Slots by agent and provider id, joined by ":". */
export type ProviderModelMemory = Readonly<Record<string, ModelPrefsSlot>>

type ValueField = keyof ModelPrefsSlot

const emptySlot: ModelPrefsSlot = { effortByModel: {}, fastByModel: {} }

/**
 * With codex, null gives codex:* and provider a gives codex:a. The forget function finds an
 * agent's slots by the part up to the colon, so the two must change together.
 */
const modelSlotKey = (agent: AgentKind, providerId: string | null) => `${agent}:${providerId ?? '*'}`

/** The changed slot alone. */
function withModelPrefsSlotValue<Field extends ValueField>(
  memory: ProviderModelMemory,
  slotKey: string,
  field: Field,
  modelId: string,
  value: ModelPrefsSlot[Field][string],
): ProviderModelMemory {
  const slot = memory[slotKey] ?? emptySlot
  // The caller has to spread this over the whole memory, or the other slots are lost.
  return { [slotKey]: { ...slot, [field]: { ...slot[field], [modelId]: value } } }
}

export interface RememberedModel {
  readonly effort?: string
  readonly fast?: boolean
}

export function rememberedFor(
  memory: ProviderModelMemory,
  agent: AgentKind,
  providerId: string | null,
  modelId: string,
): RememberedModel {
  const slots = [memory[modelSlotKey(agent, null)], memory[modelSlotKey(agent, providerId)]]
  // Effort and fast are resolved apart, so they can come from different slots. Comparing with
  // undefined lets a remembered false count as an answer.
  const effort = slots.map((slot) => slot?.effortByModel[modelId]).find((value) => value !== undefined)
  const fast = slots.map((slot) => slot?.fastByModel[modelId]).find((value) => value !== undefined)
  return { ...(effort === undefined ? {} : { effort }), ...(fast === undefined ? {} : { fast }) }
}

function normalizeProviderModelMemory(stored: unknown): ProviderModelMemory {
  const slots = entriesOf(stored).flatMap(([key, value]) => {
    const { effortByModel, fastByModel } = (value ?? {}) as Record<string, unknown>
    const slot: ModelPrefsSlot = {
      effortByModel: pick(effortByModel, (effort): effort is string => typeof effort === 'string' && effort !== ''),
      fastByModel: pick(fastByModel, (fast) => typeof fast === 'boolean'),
    }
    return Object.values(slot).some((map) => Object.keys(map).length) ? [[key, slot] as const] : []
  })
  return Object.fromEntries(slots)
}

const entriesOf = (value: unknown) => (typeof value === 'object' && value !== null ? Object.entries(value) : [])

function pick<T>(map: unknown, isSound: (value: unknown) => value is T): Record<string, T> {
  return Object.fromEntries(entriesOf(map).filter((entry): entry is [string, T] => isSound(entry[1])))
}

/** The user's last effort and fast mode for each model. */
export const modelMemory = ownerPreference('modelMemory', normalizeProviderModelMemory)

export function rememberModel(
  agent: AgentKind,
  providerId: string | null,
  modelId: string,
  { effort, fast }: RememberedModel,
): void {
  const preference = modelMemory()
  const key = modelSlotKey(agent, providerId)
  const remember = <Field extends ValueField>(field: Field, value: ModelPrefsSlot[Field][string]) => {
    // Read anew for each field: the second write has to build on the first, or storing fast would
    // bring back the slot without the new effort.
    const memory = preference.getSnapshot()
    preference.set({ ...memory, ...withModelPrefsSlotValue(memory, key, field, modelId, value) })
  }
  // An empty effort is not stored, while fast is stored even when it is false.
  if (effort) remember('effortByModel', effort)
  if (fast !== undefined) remember('fastByModel', fast)
}

/** The effort that is recommended for the model counts again, whoever provides it. */
export const forgetEffort = (agent: AgentKind, modelId: string): void => forget(agent, modelId, ['effortByModel'])

/** Everything that is recommended for the model counts again. */
export const forgetModel = (agent: AgentKind, modelId: string): void =>
  forget(agent, modelId, ['effortByModel', 'fastByModel'])

function forget(agent: AgentKind, modelId: string, fields: readonly ValueField[]): void {
  const preference = modelMemory()
  const without = (slot: ModelPrefsSlot) =>
    fields.map((field) => [field, Object.fromEntries(Object.entries(slot[field]).filter(([id]) => id !== modelId))])
  const slots = Object.entries(preference.getSnapshot()).map(([key, slot]) => [
    key,
    key.startsWith(`${agent}:`) ? { ...slot, ...Object.fromEntries(without(slot)) } : slot,
  ])
  // Slots emptied by the removal vanish here: if codex:a held only an effort for m, forgetting
  // that effort leaves no codex:a.
  preference.set(normalizeProviderModelMemory(Object.fromEntries(slots)))
}
