import { groupBy } from '@marnu/maker-shared/groupBy'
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

let rowsByAddress: ReadonlyMap<string, readonly ProviderModelRecord[]> | undefined

/** Grouped once: every model of the user's providers is looked up whenever the catalog is merged. */
function rowsAt(upstream: string): readonly ProviderModelRecord[] {
  rowsByAddress ??= groupBy(Object.values(PROVIDER_MODEL_CATALOG.providers).flat(), (row) =>
    normalizedUpstream(row.upstream),
  )
  return rowsByAddress.get(normalizedUpstream(upstream)) ?? []
}

/** A model that no row knows is taken for its predecessor, as far as that can be said without a price. */
function providerModelGenerationRecord(
  modelId: string,
  upstream: string,
  candidates: readonly ProviderModelRecord[],
): ProviderModelRecord | undefined {
  const row = candidates.findLast(({ id }) => id === modelId) ?? previousGenerations(modelId, candidates).at(-1)
  if (!row) return undefined
  const { cost: _, execution, ...facts } = row
  // A newer model may well see images where this one didn't.
  const { supportsImageInput: _images, modalities: _modalities, ...others } = facts
  const known = facts.supportsImageInput ? facts : others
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
export const findProviderModel = (modelId: string, ...provider: Parameters<typeof providerModelFinder>) =>
  providerModelFinder(...provider)(modelId)

/** The same for many models of one provider. */
export function providerModelFinder(
  upstream: string,
  wireProtocol: WireProtocol,
  sourceProviderId = '',
): (modelId: string) => ProviderModelRecord | undefined {
  const speaksIt = (row: ProviderModelRecord) => row.execution.pi.api === apiOf(wireProtocol)
  const siblings = rowsOf(sourceProviderId)
  const served = rowsAt(upstream).filter(speaksIt)
  let candidates: readonly ProviderModelRecord[] | undefined
  return (modelId) => {
    const [exact, ...others] = served.filter(({ id }) => id === modelId)
    if (exact && !others.length) return exact
    const sibling = siblings.find(({ id }) => id === modelId)
    if (!sibling) {
      candidates ??= [...MANUFACTURERS.flatMap(rowsOf), ...siblings, ...served].filter(speaksIt)
      return providerModelGenerationRecord(modelId, upstream, candidates)
    }
    if (speaksIt(sibling)) return sibling
    const { efforts: _, defaultEffort: _default, ...rest } = sibling
    return rest
  }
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
