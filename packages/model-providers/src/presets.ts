import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { isAgentKind } from '@marnu/maker-shared/agentKinds'
import type { PresetRuntime, ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { effortsForAgent } from './agentEfforts'
import { isReasoningEffort } from './registry'
import { validateProviderAccess } from './registryValidation'
import { isWireProtocolForAgent } from './wireProtocols'

/** What the choice of a service needs to know of it beside its connection. */
export interface ServiceFacts {
  /** Where the service hands out its keys. */
  readonly keyPage?: string
  /** The lower, the earlier it is offered; those without one come after all others. */
  readonly rank?: number
  /** The user can sign in there in place of typing a key. */
  readonly hasLogin?: boolean
}

/** A preset can list its models once, for all its runtimes; this gives each runtime its own list. */
function expandPresetModels(preset: unknown): unknown {
  if (!isRecord(preset) || !Array.isArray(preset.models) || !isRecord(preset.runtimes)) return preset
  const { models, runtimes, ...rest } = preset
  const agents = Object.keys(runtimes)
  if (!models.every((model: unknown) => hasSoundEngineFields(model, agents))) return preset
  const expanded = Object.entries(runtimes).map(([agent, runtime]) => [
    agent,
    isRecord(runtime)
      ? { ...runtime, models: models.flatMap((model: JsonRecord) => modelForEngine(model, agent)) }
      : runtime,
  ])
  return { ...rest, runtimes: Object.fromEntries(expanded) }
}

function hasSoundEngineFields(model: unknown, agents: readonly string[]): boolean {
  if (!isRecord(model)) return false
  const { engines, engineOverrides } = model
  const known = (names: readonly unknown[]) => names.every((name) => agents.some((agent) => agent === name))
  return (
    (engines === undefined || (Array.isArray(engines) && known(engines))) &&
    (engineOverrides === undefined ||
      (isRecord(engineOverrides) &&
        known(Object.keys(engineOverrides)) &&
        Object.values(engineOverrides).every(isRecord)))
  )
}

function modelForEngine({ engines, engineOverrides, ...model }: JsonRecord, agent: string): JsonRecord[] {
  if (Array.isArray(engines) && !engines.includes(agent)) return []
  const overrides = isRecord(engineOverrides) ? engineOverrides[agent] : undefined
  return [{ ...model, ...(isRecord(overrides) ? overrides : {}) }]
}

/** The presets of a document that can be used; the others are passed over. */
export function sanitizePresets(value: unknown): (ProviderPreset & ServiceFacts)[] {
  const presets = new Map<string, ProviderPreset & ServiceFacts>()
  for (const raw of Array.isArray(value) ? value : []) {
    const preset = expandPresetModels(raw)
    if (!isValidPreset(preset) || presets.has(preset.id)) continue
    const { regionHint, nameEn, nameZhTW, access, keyPage: _, rank: _rank, ...rest } = preset
    presets.set(preset.id, {
      ...rest,
      ...serviceFacts(preset),
      ...(regionHint === 'cn' || regionHint === 'global' ? { regionHint } : {}),
      ...(isText(nameEn) ? { nameEn } : {}),
      ...(isText(nameZhTW) ? { nameZhTW } : {}),
      ...(access && !validateProviderAccess(preset.id, access) ? { access } : {}),
    })
  }
  return [...presets.values()]
}

/** A fetched document may be silent on what this app knows of the same presets. */
export function backfillPresets(presets: readonly ProviderPreset[], shipped: readonly ProviderPreset[]) {
  const known = new Map(shipped.map((preset) => [preset.id, preset]))
  return presets.map((preset) => {
    const { nameZhTW, access } = known.get(preset.id) ?? {}
    return {
      ...(nameZhTW ? { nameZhTW } : {}),
      ...(access ? { access } : {}),
      ...serviceFacts(known.get(preset.id) ?? {}),
      ...preset,
    }
  })
}

const isText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''

/** Those of a preset or of a shipped provider. The page is opened in the user's browser, so it must be a safe one. */
export function serviceFacts(service: object): ServiceFacts {
  const { keyPage, rank, hasLogin } = service as ServiceFacts
  return {
    ...(isText(keyPage) && keyPage.startsWith('https://') ? { keyPage } : {}),
    ...(typeof rank === 'number' && Number.isFinite(rank) ? { rank } : {}),
    ...(hasLogin === true ? { hasLogin } : {}),
  }
}

function isValidPreset(value: unknown): value is ProviderPreset & ServiceFacts {
  if (!isRecord(value) || 'models' in value || !isText(value.id) || !isText(value.name)) return false
  const runtimes = isRecord(value.runtimes) ? Object.entries(value.runtimes) : []
  return (
    runtimes.length > 0 && runtimes.every(([agent, runtime]) => isAgentKind(agent) && isValidRuntime(runtime, agent))
  )
}

function isValidRuntime(value: unknown, agent: AgentKind): boolean {
  if (!isRecord(value) || typeof value.baseUrl !== 'string') return false
  if (value.wireProtocol !== undefined && !isWireProtocolForAgent(agent, value.wireProtocol)) return false
  const models = value.models ?? []
  return (
    Array.isArray(models) &&
    models.every((model) => isRecord(model) && isText(model.id) && isText(model.name) && isValidReasoning(model, agent))
  )
}

/** Only pi takes reasoning from a preset: a model without it has no efforts, one with it names them. */
function isValidReasoning(model: JsonRecord, agent: AgentKind): boolean {
  const { reasoning, reasoningEfforts: efforts, reasoningDefaultEffort: preferred } = model
  if (reasoning === undefined && efforts === undefined && preferred === undefined) return true
  if (agent !== 'pi' || typeof reasoning !== 'boolean') return false
  if (!reasoning) return efforts === undefined && preferred === undefined
  if (!Array.isArray(efforts) || !efforts.length || !efforts.every(isReasoningEffort)) return false
  return (
    new Set(efforts).size === efforts.length &&
    effortsForAgent('pi', efforts).length === efforts.length &&
    (preferred === undefined || efforts.some((effort) => effort === preferred))
  )
}

const MINIMAX_ENDPOINTS: Readonly<Record<string, string>> = {
  minimax: 'https://api.minimax.io/anthropic',
  'minimax-cn': 'https://api.minimaxi.com/anthropic',
}

/** The runtimes as a provider takes them over. MiniMax gives its best answers through Anthropic's protocol. */
export function presetRuntimesForCatalog(preset: ProviderPreset): ProviderPreset['runtimes'] {
  const endpoint = MINIMAX_ENDPOINTS[preset.id.trim().toLowerCase()]
  const runtimes = Object.entries(preset.runtimes).map(([agent, runtime]) => [
    agent,
    { ...(endpoint ? throughAnthropic(runtime, endpoint, agent) : runtime), catalogPresetId: preset.id },
  ])
  return Object.fromEntries(runtimes)
}

function throughAnthropic(runtime: PresetRuntime, endpoint: string, agent: string): PresetRuntime {
  const api = 'anthropic-messages'
  return {
    ...runtime,
    baseUrl: endpoint,
    wireProtocol: api,
    modelsUrl: `${endpoint}/v1/models`,
    ...(runtime.models && {
      models: runtime.models.map(({ route: _, ...model }) => ({
        ...model,
        api,
        ...(agent === 'pi' ? { piApi: api } : {}),
      })),
    }),
  }
}
