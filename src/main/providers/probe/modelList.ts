/*
 * Asks a provider for its models and turns the many shapes of answer into one list of
 * `CustomProviderModel`. `fetchModelList` drives the paging: each page is fetched under a time
 * limit, read up to a byte limit, parsed into a record, and mapped entry by entry. The same record
 * then yields the address of the next page. Entries that can't be used are dropped without a word,
 * while a page that can't be read fails the whole list. Nothing is kept between calls.
 */
import type { CustomProviderModel } from '@marnu/maker-shared/channels/providers'
import { type ModelCost, type ModelMetadata, REASONING_EFFORTS } from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { readBodyWithLimit } from '@marnu/model-bridges/shared/bodies'
import { parseModelCost, parseModelMetadata } from '../customProviderConfig'
import {
  FIRST_PAGE_TIMEOUT_MS,
  FURTHER_PAGES_TIMEOUT_MS,
  MAX_MODEL_ID_LENGTH,
  MAX_MODEL_LIST_BYTES,
  MAX_MODEL_LIST_PAGES,
  MAX_MODELS_PER_RUNTIME,
} from '../limits'
import { ask } from './ask'
import { modelListAddress, type ProviderEndpoint } from './endpoint'
import { tidyImageModels } from './imageModels'
import { classifyNetworkError, ProviderFailure } from './probeFailures'

/** All models that a provider lists, page by page. Fails as `ProviderFailure`. */
export async function fetchModelList(
  fetch: typeof globalThis.fetch,
  endpoint: ProviderEndpoint,
  followsRedirects: boolean,
): Promise<readonly CustomProviderModel[]> {
  const address = modelListAddress(endpoint)
  const models = new Map<string, CustomProviderModel>()
  // Holds the addresses of further pages only, not the first one. It ends the loop when a provider
  // hands out the same cursor twice, and its size counts the pages.
  const asked = new Set<string>()
  let page = await fetchPage(fetch, address, endpoint, FIRST_PAGE_TIMEOUT_MS, followsRedirects)
  // The clock for further pages starts once the first one has been read, so a slow first page
  // takes nothing from them.
  const deadline = Date.now() + FURTHER_PAGES_TIMEOUT_MS
  while (true) {
    // The first entry with an id wins, and the map keeps the order in which the provider listed
    // them.
    for (const model of page.models) if (!models.has(model.id)) models.set(model.id, model)
    const next = nextPageAddress(address, page.body)
    const isEnd =
      !next || asked.has(next) || asked.size === MAX_MODEL_LIST_PAGES || models.size >= MAX_MODELS_PER_RUNTIME
    // Reaching a limit is no failure: what was gathered is cut to size and returned. Image models
    // are tidied only here, as entries that belong together may come on different pages.
    if (isEnd) return tidyImageModels([...models.values()].slice(0, MAX_MODELS_PER_RUNTIME))
    asked.add(next)
    const left = deadline - Date.now()
    // Running out of time, unlike running into a limit, discards the models gathered so far.
    if (left <= 0) throw new ProviderFailure('TIMEOUT', 'catalog deadline exceeded')
    page = await fetchPage(fetch, next, endpoint, Math.min(left, FIRST_PAGE_TIMEOUT_MS), followsRedirects)
  }
}

async function fetchPage(
  fetch: typeof globalThis.fetch,
  address: string,
  { headers }: ProviderEndpoint,
  timeoutMs: number,
  followsRedirects: boolean,
): Promise<{ readonly body: JsonRecord; readonly models: CustomProviderModel[] }> {
  // One signal covers both the request and the reading of its body, so a server that answers at
  // once and then stalls is still cut off.
  const signal = AbortSignal.timeout(timeoutMs)
  const response = await ask(fetch, address, {
    method: 'GET',
    headers: { accept: 'application/json', ...headers },
    signal,
    followsRedirects,
  })
  const body = parsePage(await readText(response, signal))
  return { body, models: readModelList(body, response.status) }
}

/** The models that an answer lists. */
export function readModelList(body: JsonRecord, status?: number): CustomProviderModel[] {
  // The first array wins even when it is empty: with `data: []`, a filled `models` is not looked
  // at.
  const list = [body.data, body.models].find(Array.isArray)
  if (!list) throw new ProviderFailure('INVALID_RESPONSE', 'the answer holds no list of models', status)
  // Some list what the account doesn't offer, and some accounts have no model marked as offered.
  const offered = list.filter((model) => !isRecord(model) || model.model_picker_enabled !== false)
  // If every entry is marked as not offered, the mark says nothing, and the full list is read
  // instead.
  return (offered.length ? offered : list).flatMap(readListedModel)
}

async function readText(response: Response, signal: AbortSignal): Promise<string> {
  try {
    return await readBodyWithLimit(response.body, MAX_MODEL_LIST_BYTES, 'models response exceeds byte limit')
  } catch (error) {
    // A timeout breaks off the body with an error as well, so the signal is asked first. Otherwise
    // a slow provider would be reported as `INVALID_RESPONSE` instead of `TIMEOUT`.
    if (signal.aborted) throw classifyNetworkError(signal.reason)
    throw new ProviderFailure('INVALID_RESPONSE', error instanceof Error ? error.message : String(error))
  }
}

function parsePage(text: string): JsonRecord {
  try {
    const value: unknown = JSON.parse(text)
    // A bare array is wrapped so that later steps can count on a record. It has no cursor, so it
    // is also the last page.
    if (Array.isArray(value)) return { data: value }
    if (isRecord(value)) return value
  } catch {
    // Told below, like every other answer that is no list.
  }
  throw new ProviderFailure('INVALID_RESPONSE', 'the answer is not JSON')
}

/** Every page lies at the address of the first one. */
function nextPageAddress(address: string, body: JsonRecord): string | undefined {
  // Starts from the first address each time, so cursors replace each other instead of piling up.
  // The answer supplies only a query value and can't change the host: `last_id: 'b'` gives
  // `after_id=b`.
  const url = new URL(address)
  const { has_more: hasMore, last_id: lastId, nextPageToken } = body
  if (hasMore === true && typeof lastId === 'string' && lastId) url.searchParams.set('after_id', lastId)
  else if (typeof nextPageToken === 'string' && nextPageToken) url.searchParams.set('pageToken', nextPageToken)
  else return undefined
  return url.href
}

/**
 * Gives one model or none, as an array, so that `flatMap` drops unusable entries.
 */
function readListedModel(value: unknown): CustomProviderModel[] {
  if (!isRecord(value) || value.lifecycle === 'retired') return []
  if (isRecord(value.policy) && value.policy.state === 'disabled') return []
  const named = [value.id, value.name, value.model].find(
    (text): text is string => typeof text === 'string' && text !== '',
  )
  const id = named?.replace(/^models\//, '')
  // Checked after the prefix is gone, so a bare `models/` counts as empty. An id with a control
  // character, such as a tab, is dropped too.
  if (!id || id.length > MAX_MODEL_ID_LENGTH || /\p{Cc}/u.test(id)) return []
  const title = [value.display_name, value.displayName, value.name].find(
    (text) => typeof text === 'string' && text !== '',
  )
  // Compared with the text before its prefix was cut: for `{ name: 'models/m' }` both are
  // `models/m`, so the name shown is `m`.
  const name = title === named || title === undefined ? id : String(title)
  const discoveredCost = readCost(value.pricing) ?? readTokenPrices(value)
  return [
    { id, name, discoveredMetadata: readMetadata(value, id, name), ...(discoveredCost ? { discoveredCost } : {}) },
  ]
}

/** Gateways tell dollars per token, as text. */
function readCost(pricing: unknown): ModelCost | undefined {
  if (!isRecord(pricing)) return undefined
  // Turns a price per token into one per million: `'0.000002'` becomes 2. The empty text is ruled
  // out first because `Number('')` is 0, which would read as free.
  const price = (value: unknown) => (typeof value === 'string' && value ? Number(value) * 1_000_000 : Number.NaN)
  const cost = { input: price(pricing.prompt), output: price(pricing.completion) }
  return parseModelCost({
    ...cost,
    cacheRead: price(pricing.input_cache_read),
    cacheWrite: price(pricing.input_cache_write),
  })
}

/** xAI tells US cents for 100 million tokens. */
function readTokenPrices(value: JsonRecord): ModelCost | undefined {
  // Dividing by 100 makes dollars of cents, and by another 100 makes one million tokens of 100
  // million: 20,000 becomes 2 dollars.
  const price = (cents: unknown) => (typeof cents === 'number' ? cents / 10_000 : Number.NaN)
  return parseModelCost({
    input: price(value.prompt_text_token_price),
    output: price(value.completion_text_token_price),
    cacheRead: price(value.cached_prompt_text_token_price),
  })
}

/** Nothing where the provider doesn't say whether the model reasons, or only that it does. */
function readEfforts({ capabilities, supports_reasoning: reasons }: JsonRecord): readonly string[] | undefined {
  const effort = isRecord(capabilities) ? capabilities.effort : undefined
  // Filtering our own levels fixes their order and ignores levels that we don't know.
  if (isRecord(effort)) return REASONING_EFFORTS.filter((level) => isSupported(effort[level]))
  return reasons === false ? [] : undefined
}

const isSupported = (capability: unknown) => isRecord(capability) && capability.supported === true

/** The names under which providers tell the same things. */
function readMetadata(value: JsonRecord, id: string, name: string): ModelMetadata {
  const { architecture, capabilities, top_provider: top } = value
  // Takes the first positive whole number, so a 0, a null or a number given as text falls through
  // to the next field.
  const first = (...candidates: unknown[]) =>
    candidates.find((count) => Number.isSafeInteger(count) && Number(count) > 0)
  const told = isRecord(architecture) ? architecture : value
  const input = told.input_modalities ?? told.inputModalities
  const output = told.output_modalities ?? told.outputModalities
  const able = isRecord(capabilities) ? capabilities : {}
  const { vision, image_input: images } = isRecord(able.supports) ? able.supports : able
  // Capabilities come either as `{ supported: … }` or as a plain flag. This counts only where no
  // list of input modalities is given.
  const seesImages = isRecord(images) ? images.supported : (vision ?? value.supports_image_in)
  const limits = isRecord(able.limits) ? able.limits : {}
  const mode = modeOf(value, id, output)
  return parseModelMetadata({
    name,
    contextWindow: first(
      value.context_length,
      value.context_window,
      value.max_context_length,
      value.max_model_len,
      value.max_input_tokens,
      value.inputTokenLimit,
      limits.max_context_window_tokens,
    ),
    maxOutputTokens: first(
      value.max_completion_tokens,
      value.max_tokens,
      value.outputTokenLimit,
      limits.max_output_tokens,
      isRecord(top) ? top.max_completion_tokens : undefined,
    ),
    modalities: { input, output },
    supportsImageInput: Array.isArray(input) ? input.includes('image') : seesImages,
    efforts: readEfforts(value),
    ...(mode ? { mode } : {}),
  })
}

/**
 * The first pattern that fits decides, so their order matters. Short names need a border around
 * them: `tts-1` is audio, `watts-1` is not.
 */
const MODES: readonly (readonly [RegExp, string])[] = [
  [/embed|(?:^|[-/])bge-/i, 'embedding'],
  [/rerank/i, 'rerank'],
  [/moderation/i, 'moderation'],
  [/whisper|transcribe|(?:^|[-_/])tts(?:[-_]|$)|[-_]audio|realtime/i, 'audio'],
  [/dall-e|gpt-image|imagen-|[-_]image(?:[-_]|$)/i, 'image_generation'],
  [/(?:^|[-/])(?:sora|veo)-|[-_]video(?:[-_]|$)/i, 'video_generation'],
]

/** Plain lists name everything that a provider serves; what no agent can talk to is told apart by its name. */
function modeOf({ type, mode }: JsonRecord, id: string, output: unknown): string | undefined {
  if (typeof mode === 'string') return mode
  if (type === 'embedding' || type === 'embeddings') return 'embedding'
  // Only a sole output decides. A model that makes text and images is still judged by its name.
  const [made] = Array.isArray(output) && output.length === 1 ? output : []
  if (made === 'image' || made === 'video') return `${made}_generation`
  return MODES.find(([pattern]) => pattern.test(id))?.[1]
}
