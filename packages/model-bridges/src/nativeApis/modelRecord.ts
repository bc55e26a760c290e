/*
 * Merges what the model list and the provider catalog say of a model into one record, and cuts
 * that record down to what an adapter call needs. invocationModelRecord settles the API and the
 * defaults or gives nothing, so toNativeModel can read a record without checking it again.
 */
import type { CatalogModel } from '@marnu/maker-shared/modelCatalog'
import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'

type ThinkingLevelMap = Readonly<Record<string, string | null>>

/** The model as its adapter needs it. */
export interface NativeModel {
  readonly id: string
  readonly api: string
  /**
   * Has no trailing slashes, so a path can be appended directly.
   */
  readonly baseUrl: string
  /**
   * When this is empty, the handler sends no thinking options at all.
   */
  readonly efforts: CatalogModel['efforts']
  readonly seesImages: boolean
}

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
  /**
   * True exactly when `efforts` isn't empty.
   */
  readonly reasoning: boolean
  readonly efforts: CatalogModel['efforts']
  readonly defaultEffort?: CatalogModel['defaultEffort']
  readonly execution: { readonly pi: { readonly api: string; readonly thinkingLevelMap?: ThinkingLevelMap } }
}

/**
 * The last resort when neither the model nor the catalog names any modalities.
 */
const TEXT_ONLY = { input: ['text'], output: ['text'] }

/** The model as an adapter is called with it; nothing when nobody knows its API. */
export function invocationModelRecord(
  model: CatalogModel,
  upstream: string,
  api?: string,
  record?: AdapterRecord,
): InvocationModelRecord | undefined {
  const own = record?.execution?.pi
  // The model's own API wins, then the one passed in, then the catalog's: with no model.api, "a"
  // passed in and "b" in the catalog, the result is "a". An empty string ends the search too and
  // then counts as unknown.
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

export const toNativeModel = (record: InvocationModelRecord): NativeModel => ({
  id: record.id,
  api: record.execution.pi.api,
  baseUrl: withoutTrailingSlashes(record.upstream),
  efforts: record.efforts,
  seesImages: record.supportsImageInput,
})
