/*
 * Turns loosely typed provider settings into a config that holds known fields alone, and drops
 * model metadata that an address change has made stale. Parsing goes from provider to runtime to
 * model and rebuilds each level instead of copying it. Faults in the provider or a runtime's
 * required parts throw, while a plain model field that fails its rule in `pick` is just left out.
 * Stored rows take the same way as fresh input, so a stricter rule here also hits providers saved
 * earlier.
 */
import { isDeepStrictEqual } from 'node:util'
import { AGENT_KINDS, type AgentKind, isAgentKind } from '@marnu/maker-shared/agentKinds'
import type {
  CustomProviderConfig,
  CustomProviderModel,
  CustomProviderRuntime,
} from '@marnu/maker-shared/channels/providers'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { ModelCost, ModelMetadata } from '@marnu/maker-shared/modelCatalog'
import { isRecord, type JsonRecord } from '@marnu/maker-shared/records'
import { isProviderRequestPath, normalizedUpstream, parseProviderUrl } from '@marnu/model-providers/addresses'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import {
  parseStoredModelRoute,
  parseStoredReasoningCapability,
  validateNoAuthLoopbackBoundary,
} from '@marnu/model-providers/customProviders'
import { isReasoningEffort } from '@marnu/model-providers/registry'
import { isWireProtocolForAgent } from '@marnu/model-providers/wireProtocols'
import { requireEnum, requireObject, requireString } from '../foundation/arguments'
import {
  MAX_ADDRESS_LENGTH,
  MAX_HEADERS,
  MAX_MODEL_ID_LENGTH,
  MAX_MODELS_PER_RUNTIME,
  MAX_PROVIDER_NAME_LENGTH,
} from './limits'

/**
 * Where later code needs a narrowed type, callers write `return invalid(...)`: the compiler
 * doesn't treat a bare call of this arrow function as the end of a path.
 */
const invalid = (detail: string): never => throwIpcError('INVALID_PARAMS', detail)

/** What a page sends or a row holds, with known fields only. Fails with INVALID_PARAMS and names the field. */
export function parseCustomProviderConfig(value: unknown): CustomProviderConfig {
  const { id, name, auth, runtimes } = requireObject(value, 'provider')
  if (!isProviderId(id)) return invalid('provider id must have 1 to 128 letters, digits, ".", "_" or "-"')
  const label = requireString(name, 'provider name', { maxLength: MAX_PROVIDER_NAME_LENGTH }).trim()
  if (!label) invalid('provider name must not be empty')
  // A key set to undefined counts as absent, so { codex: undefined } is a provider without a
  // runtime and fails below.
  const entries = Object.entries(requireObject(runtimes, 'runtimes')).filter(([, runtime]) => runtime !== undefined)
  if (!entries.length) invalid('a provider needs at least one runtime')
  const config: CustomProviderConfig = {
    id,
    name: label,
    ...(auth === undefined || auth === null ? {} : { auth: parseAuth(auth) }),
    runtimes: Object.fromEntries(
      entries.map(([agent, runtime]) => {
        if (!isAgentKind(agent)) return invalid(`runtime '${agent}' is of no known agent`)
        return [agent, parseRuntime(agent, runtime)]
      }),
    ),
  }
  // Login method and addresses must fit each other, which can be tested only once both are parsed.
  // The answer is the text of the fault, if there is one.
  const fault = validateNoAuthLoopbackBoundary(config.auth, config.runtimes)
  return fault ? invalid(fault) : config
}

function parseAuth(value: unknown): NonNullable<CustomProviderConfig['auth']> {
  // An auth object without a method means 'apiKey'; no auth at all stays absent.
  const { method = 'apiKey' } = requireObject(value, 'auth')
  return { method: requireEnum(method, ['apiKey', 'none', 'oauth'], 'auth method') }
}

function parseRuntime(agent: AgentKind, value: unknown): CustomProviderRuntime {
  const label = `runtime '${agent}'`
  const runtime = requireObject(value, label)
  const { wireProtocol, requestPath, headers, headersState, supportsImageGeneration, models = [] } = runtime
  const baseUrl = parseAddress(runtime.baseUrl, `${label} baseUrl`)
  if (wireProtocol !== undefined && !isWireProtocolForAgent(agent, wireProtocol)) {
    invalid(`${label} wireProtocol is unknown`)
  }
  // An empty path passes as not given; the result below then leaves the field out.
  if (requestPath && !isProviderRequestPath(requestPath)) invalid(`${label} requestPath is not a valid path`)
  if (!Array.isArray(models) || models.length > MAX_MODELS_PER_RUNTIME) {
    return invalid(`${label} models must be a list of at most ${MAX_MODELS_PER_RUNTIME}`)
  }
  const given = headers === undefined ? undefined : parseHeaders(headers, `${label} headers`)
  // A form can't show headers that can't be read; its empty list doesn't mean that they are to go.
  const unseen = headersState === 'unknown' && !Object.keys(given ?? {}).length
  // Unseen headers go on as their state without a `headers` key, which differs from an empty
  // `headers` object, meaning none. Headers that were given win over an 'unknown' state, which is
  // then dropped.
  return {
    baseUrl,
    ...(isWireProtocolForAgent(agent, wireProtocol) ? { wireProtocol } : {}),
    ...(isProviderRequestPath(requestPath) ? { requestPath } : {}),
    ...(runtime.modelsUrl ? { modelsUrl: parseAddress(runtime.modelsUrl, `${label} modelsUrl`) } : {}),
    ...(unseen ? { headersState } : given && { headers: given }),
    ...pick<CustomProviderRuntime>(runtime, { piCatalogProviderId: isText, catalogPresetId: isText }),
    ...(agent === 'codex' && supportsImageGeneration === true ? { supportsImageGeneration } : {}),
    models: parseModels(models, agent, baseUrl),
  }
}

function parseAddress(value: unknown, name: string): string {
  const address = requireString(value, name, { maxLength: MAX_ADDRESS_LENGTH }).trim()
  // Comes before the URL test so that an unfilled template part such as {region} is named as the
  // cause.
  if (/[{}]/.test(address)) invalid(`${name} still has a placeholder`)
  if (!parseProviderUrl(address)) invalid(`${name} must be an http or https address without user name and password`)
  return address
}

export function parseHeaders(value: unknown, name: string): Record<string, string> {
  const entries = Object.entries(requireObject(value, name))
  if (entries.length > MAX_HEADERS) invalid(`${name} must be at most ${MAX_HEADERS}`)
  return Object.fromEntries(
    entries.map(([header, text]) => {
      if (!/^[\w!#$%&'*+.^`|~-]+$/.test(header)) invalid(`${name} has an invalid header name`)
      // Tab, printable ASCII and the upper Latin-1 range pass, and so does an empty text. Line
      // breaks don't, so one value can't turn into two header lines.
      if (typeof text !== 'string' || !/^[\t\x20-\x7e\x80-\xff]*$/.test(text)) {
        return invalid(`${name} has an invalid value for '${header}'`)
      }
      return [header, text]
    }),
  )
}

/** Rows without an id are those that a form keeps open for the next model. */
function parseModels(values: readonly unknown[], agent: AgentKind, baseUrl: string): CustomProviderModel[] {
  // The first model with an id wins and the order of the list is kept.
  const models = new Map<string, CustomProviderModel>()
  for (const value of values) {
    const model = isRecord(value) ? parseModel(value, agent, baseUrl) : undefined
    if (model && !models.has(model.id)) models.set(model.id, model)
  }
  return [...models.values()]
}

/**
 * Gives undefined for a missing or overlong id, so that one bad row is skipped without failing the
 * whole provider. A blank name falls back to the id.
 */
function parseModel(value: JsonRecord, agent: AgentKind, baseUrl: string): CustomProviderModel | undefined {
  const id = typeof value.id === 'string' ? value.id.trim() : ''
  if (!id || id.length > MAX_MODEL_ID_LENGTH) return undefined
  const name = typeof value.name === 'string' ? value.name.trim() : ''
  const route = parseStoredModelRoute(agent, baseUrl, value.route)
  const cost = isRecord(value.discoveredCost) ? parseModelCost(value.discoveredCost) : undefined
  return {
    id,
    name: name || id,
    ...pick<CustomProviderModel>(value, {
      nameExplicit: isFlag,
      contextWindow: isCount,
      contextWindowMax: isCount,
      // Only true is kept here, whereas the fields under `isFlag` also keep an explicit false.
      supportsImageInput: (flag) => flag === true,
      defaultEnabled: isFlag,
      mode: isText,
      modalities: isModalities,
      api: isText,
      piApi: isText,
    }),
    ...parseStoredReasoningCapability(agent, value),
    ...(cost ? { discoveredCost: cost } : {}),
    ...(isRecord(value.discoveredMetadata) ? { discoveredMetadata: parseModelMetadata(value.discoveredMetadata) } : {}),
    ...(route ? { route } : {}),
  }
}

const isText = (value: unknown) => typeof value === 'string' && value !== ''
const isFlag = (value: unknown) => typeof value === 'boolean'
/**
 * Refuses 0, fractions and numeric strings: 8192 passes, "8192" doesn't.
 */
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) > 0
/**
 * Zero is a valid price, unlike a count.
 */
const isPrice = (value: unknown) => typeof value === 'number' && Number.isFinite(value) && value >= 0
/**
 * An empty list passes as well.
 */
const isTextList = (value: unknown) => Array.isArray(value) && value.every(isText)
const isModalities = (value: unknown) => isRecord(value) && isTextList(value.input) && isTextList(value.output)

/** Nothing without both main prices. */
export function parseModelCost(value: JsonRecord): ModelCost | undefined {
  // With input 3, output 15 and cacheRead -1, the answer is { input: 3, output: 15 }. The
  // comparison with undefined below lets a price of 0 through.
  const { input, output, ...cache } = pick<ModelCost>(value, {
    input: isPrice,
    output: isPrice,
    cacheRead: isPrice,
    cacheWrite: isPrice,
  })
  return input === undefined || output === undefined ? undefined : { input, output, ...cache }
}

/** One wrong field would spoil the whole merged catalog, so it is left out. */
export function parseModelMetadata(value: JsonRecord): ModelMetadata {
  return pick<ModelMetadata>(value, {
    name: isText,
    group: isText,
    description: isText,
    sortOrder: (order) => Number.isFinite(order),
    contextWindow: isCount,
    contextWindowMax: isCount,
    maxOutputTokens: isCount,
    // One unknown effort drops the whole list, not just that entry.
    efforts: (efforts) => Array.isArray(efforts) && efforts.every(isReasoningEffort),
    // Null is a value of its own here and is kept, not treated as missing.
    defaultEffort: (effort) => effort === null || isReasoningEffort(effort),
    supportsFastMode: isFlag,
    supportsImageInput: isFlag,
    modalities: isModalities,
    mode: isText,
    reasoningRequired: isFlag,
    contextWindowInherited: isFlag,
  })
}

/**
 * Walks the rules and not the source, so a field without a rule can't get through. A rule is also
 * asked about missing fields and gets undefined for them; what it refuses has no key in the
 * result.
 */
function pick<T>(source: JsonRecord, rules: { readonly [K in keyof T]?: (value: unknown) => boolean }): Partial<T> {
  const entries = Object.entries(rules) as [string, (value: unknown) => boolean][]
  return Object.fromEntries(
    entries.flatMap(([key, fits]) => (fits(source[key]) ? [[key, source[key]]] : [])),
  ) as Partial<T>
}

/** What was discovered at one address says nothing about the models behind another. */
export function dropStaleDiscoveries(stored: CustomProviderConfig, next: CustomProviderConfig): CustomProviderConfig {
  const runtimes = AGENT_KINDS.flatMap((agent) => {
    const runtime = next.runtimes[agent]
    if (!runtime) return []
    const before = stored.runtimes[agent]
    // Addresses are compared in normalized form, so a mere difference in spelling that normalizing
    // removes is no move. A changed preset counts as one even at the same address, and a runtime
    // that wasn't stored before has nothing stale.
    const moved =
      before !== undefined &&
      (normalizedUpstream(before.baseUrl) !== normalizedUpstream(runtime.baseUrl) ||
        before.catalogPresetId !== runtime.catalogPresetId)
    if (!moved) return [[agent, runtime]]
    const known = new Map(before.models.map((model) => [model.id, model.discoveredMetadata]))
    const models = runtime.models.map((model) => {
      const { discoveredMetadata, ...rest } = model
      // Metadata equal to the stored one was merely carried along by the edit and goes; different
      // metadata is taken as newly found and stays. If 8000 was stored as context window, 8000
      // sent with a new address is dropped and 32000 is kept. A model that wasn't stored keeps
      // what it has.
      return discoveredMetadata && isDeepStrictEqual(discoveredMetadata, known.get(model.id)) ? rest : model
    })
    return [[agent, { ...runtime, models }]]
  })
  return { ...next, runtimes: Object.fromEntries(runtimes) }
}
