import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import type { NativeModel } from './adapters'

type ThinkingLevelMap = NonNullable<NativeModel['thinkingLevelMap']>

/** What the provider model catalog knows of a model and of how the adapter calls it. */
export interface AdapterRecord {
  readonly contextWindow?: number
  readonly maxOutput?: number
  readonly modalities?: CatalogModel['modalities']
  readonly supportsImageInput?: boolean
  readonly execution?: { readonly pi?: { readonly api?: string; readonly thinkingLevelMap?: ThinkingLevelMap } }
}

export interface InvocationModelRecord extends AdapterRecord {
  readonly id: string
  readonly name: string
  readonly upstream: string
  readonly modalities: NonNullable<CatalogModel['modalities']>
  readonly supportsImageInput: boolean
  readonly supportsFastMode?: boolean
  readonly reasoning: boolean
  readonly efforts: CatalogModel['efforts']
  readonly defaultEffort?: CatalogModel['defaultEffort']
  readonly execution: { readonly pi: { readonly api: string; readonly thinkingLevelMap?: ThinkingLevelMap } }
}

const TEXT_ONLY = { input: ['text'], output: ['text'] }

/** The model as an adapter is called with it; nothing when nobody knows its API. */
export function invocationModelRecord(
  model: CatalogModel,
  upstream: string,
  api?: string,
  record?: AdapterRecord,
): InvocationModelRecord | undefined {
  const own = record?.execution?.pi
  const spoken = model.api ?? api ?? own?.api
  if (!spoken) return undefined
  const { thinkingLevelMap } = own ?? {}
  return {
    ...record,
    id: model.id,
    name: model.name,
    upstream,
    contextWindow: model.contextWindowMax ?? model.contextWindow,
    maxOutput: model.maxOutput ?? record?.maxOutput,
    modalities: model.modalities ?? record?.modalities ?? TEXT_ONLY,
    supportsImageInput: model.supportsImageInput ?? record?.supportsImageInput ?? false,
    supportsFastMode: model.supportsFastMode,
    reasoning: model.efforts.length > 0,
    efforts: model.efforts,
    defaultEffort: model.defaultEffort,
    execution: { pi: { ...own, api: spoken, ...(thinkingLevelMap ? { thinkingLevelMap } : {}) } },
  }
}

const DEFAULT_CONTEXT_WINDOW = 128_000
const DEFAULT_MAX_OUTPUT = 32_000

/** The adapter's form of the record. */
export function toNativeModel(record: InvocationModelRecord): NativeModel {
  const { api, thinkingLevelMap } = record.execution.pi
  return {
    id: record.id,
    name: record.name,
    api,
    // A name that the adapters know would make them look for its key in the environment.
    provider: 'marnu-route',
    baseUrl: record.upstream.replace(/\/+$/, ''),
    reasoning: record.reasoning,
    ...(thinkingLevelMap ? { thinkingLevelMap } : {}),
    input: record.supportsImageInput ? ['text', 'image'] : ['text'],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: record.contextWindow ?? DEFAULT_CONTEXT_WINDOW,
    maxTokens: record.maxOutput ?? DEFAULT_MAX_OUTPUT,
  }
}
