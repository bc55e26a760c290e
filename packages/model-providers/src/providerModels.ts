import type { ModelCost, ModelMetadata, ReasoningEffort, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import catalogDocument from '../../../resources/models/provider-models.json'
import { normalizedUpstream } from './addresses'
import { previousGenerations } from './generation'
import { pickModelMetadata } from './modelMetadata'

// What pi's published list knows of the models behind each address, and how pi has to speak to them.

export interface ProviderModelRecord {
  readonly id: string
  readonly name: string
  /** The base address. */
  readonly upstream: string
  readonly contextWindow?: number
  readonly maxOutput?: number
  readonly modalities?: { readonly input: readonly string[]; readonly output: readonly string[] }
  readonly reasoning: boolean
  readonly cost?: ModelCost
  readonly efforts?: readonly ReasoningEffort[]
  readonly defaultEffort?: ReasoningEffort
  readonly supportsImageInput?: boolean
  readonly supportsFastMode?: boolean
  readonly execution: { readonly pi: PiExecution }
  /** The row of an older model that this one was made from. */
  readonly inheritedFrom?: string
}

interface PiExecution {
  readonly api: string
  readonly headers?: Readonly<Record<string, string>>
  readonly thinkingLevelMap?: Readonly<Record<string, string | null>>
  readonly compat?: Readonly<Record<string, unknown>>
}

interface ProviderModelCatalog {
  readonly generatedAt: string
  readonly providers: Readonly<Record<string, readonly ProviderModelRecord[]>>
}

const PROVIDER_MODEL_CATALOG = catalogDocument as unknown as ProviderModelCatalog

/** Those who make the models that they serve. */
const MANUFACTURERS = ['anthropic', 'openai', 'xai', 'google', 'deepseek', 'mistral', 'moonshotai', 'zai', 'minimax']

const rowsOf = (providerId: string) => PROVIDER_MODEL_CATALOG.providers[providerId] ?? []
const apiOf = (protocol: WireProtocol) => (protocol === 'openai-chat' ? 'openai-completions' : protocol)

let rowsByAddress: Map<string, ProviderModelRecord[]> | undefined

/** Grouped once: every model of the user's providers is looked up whenever the catalog is merged. */
function rowsAt(upstream: string): readonly ProviderModelRecord[] {
  rowsByAddress ??= groupByAddress()
  return rowsByAddress.get(normalizedUpstream(upstream)) ?? []
}

function groupByAddress(): Map<string, ProviderModelRecord[]> {
  const groups = new Map<string, ProviderModelRecord[]>()
  for (const row of Object.values(PROVIDER_MODEL_CATALOG.providers).flat()) {
    const address = normalizedUpstream(row.upstream)
    const group = groups.get(address)
    if (group) group.push(row)
    else groups.set(address, [row])
  }
  return groups
}

/** The row of a model behind an address, when there is exactly one. */
function providerModelRecord(
  modelId: string,
  upstream: string,
  wireProtocol: WireProtocol,
): ProviderModelRecord | undefined {
  const api = apiOf(wireProtocol)
  const rows = rowsAt(upstream).filter((row) => row.id === modelId && row.execution.pi.api === api)
  return rows.length === 1 ? rows[0] : undefined
}

/** A model that no row knows is taken for its predecessor, as far as that can be said without a price. */
function providerModelGenerationRecord(
  modelId: string,
  upstream: string,
  wireProtocol: WireProtocol,
  sourceProviderId?: string,
): ProviderModelRecord | undefined {
  const candidates = [
    ...MANUFACTURERS.flatMap(rowsOf),
    ...(sourceProviderId ? rowsOf(sourceProviderId) : []),
    ...rowsAt(upstream),
  ].filter((row) => row.execution.pi.api === apiOf(wireProtocol))
  const row = candidates.findLast(({ id }) => id === modelId) ?? previousGenerations(modelId, candidates).at(-1)
  if (!row) return undefined
  const { cost: _, execution, ...known } = row
  const { headers: _headers, ...pi } = execution.pi
  return {
    ...known,
    id: modelId,
    name: modelId,
    upstream,
    inheritedFrom: row.id,
    execution: { pi: structuredClone(pi) },
  }
}

/**
 * The best that is known of a model at an address: its own row, else the row of the same provider behind another address,
 * else its predecessor's. How a model reasons is said for one protocol only.
 */
export function findProviderModel(
  modelId: string,
  upstream: string,
  wireProtocol: WireProtocol,
  sourceProviderId?: string,
): ProviderModelRecord | undefined {
  const exact = providerModelRecord(modelId, upstream, wireProtocol)
  if (exact) return exact
  const sibling = rowsOf(sourceProviderId ?? '').find(({ id }) => id === modelId)
  if (!sibling) return providerModelGenerationRecord(modelId, upstream, wireProtocol, sourceProviderId)
  if (sibling.execution.pi.api === apiOf(wireProtocol)) return sibling
  const { efforts: _, defaultEffort: _default, ...rest } = sibling
  return rest
}

export function providerModelMetadata(record: ProviderModelRecord): ModelMetadata {
  return {
    ...withoutInheritedName(record),
    ...(record.execution.pi.thinkingLevelMap?.off === null ? { reasoningRequired: true } : {}),
  }
}

/** A row that was made from an older model has only the id for a name, and a window that nobody vouches for. */
function withoutInheritedName(record: ProviderModelRecord): ModelMetadata {
  const { name, ...metadata } = pickModelMetadata(record)
  return record.inheritedFrom ? { ...metadata, contextWindowInherited: true } : { ...metadata, name }
}
