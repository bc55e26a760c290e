import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderModel, HostBridge, ProviderProbeCode, ProviderView } from '@marnu/maker-shared/channels'
import type { ProviderPreset, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isLoopbackProviderUrl } from '@marnu/model-providers/addresses'
import { suggestedModels } from '@marnu/model-providers/suggestedModels'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { areHeadersSound, type HeaderRow, headersOf } from './headerRows'
import { newProvider } from './newProvider'
import {
  type Endpoint,
  editableAddress,
  endpointsOfAddress,
  endpointsOfPreset,
  readTypedAddress,
} from './providerAddresses'

/** What the user wants to connect. */
export type ConnectTarget =
  | { readonly kind: 'preset'; readonly preset: ProviderPreset }
  | { readonly kind: 'builtin'; readonly provider: ProviderView }
  | { readonly kind: 'address' }

export interface ConnectInput {
  readonly apiKey: string
  readonly address: string
  /** Asked only where a server doesn't list its models. */
  readonly modelId: string
  /** Some servers want these beside a key, or in place of one. */
  readonly headers: readonly HeaderRow[]
}

export type ProblemCode =
  | ProviderProbeCode
  | 'KEY_MISSING'
  | 'ADDRESS_MISSING'
  | 'KEY_NEEDED_ELSEWHERE'
  | 'HEADERS_INVALID'
  | 'MODELS_UNKNOWN'
  /** The address is right; it's the way there that is missing. */
  | 'NO_CONNECTION'

export interface ConnectProblem {
  readonly code: ProblemCode
  readonly address?: string
  readonly modelId?: string
  /** The server's own words. */
  readonly detail?: string
}

export type ConnectStep = 'models' | 'test' | 'save'

type Host = Pick<
  HostBridge['maker'],
  'fetchProviderModels' | 'probeProvider' | 'saveCustomProvider' | 'storeBuiltinApiKey'
>

export interface ConnectOptions {
  readonly host: Host
  readonly target: ConnectTarget
  readonly input: ConnectInput
  readonly takenIds: readonly string[]
  readonly takenNames: readonly string[]
  readonly onStep: (step: ConnectStep) => void
  readonly signal: AbortSignal
}

export type Connected =
  | { readonly ok: true; readonly providerId: string; readonly name: string }
  | { readonly ok: false; readonly problem: ConnectProblem }

/** Finds the models, sends a short test message, and stores the provider only when both went well. */
export async function connectProvider(options: ConnectOptions): Promise<Connected> {
  const result = await tryToConnect(options)
  if (result.ok || !isOfficialService(options.target)) return result
  return { ok: false, problem: { ...result.problem, code: codeAtOfficialAddress(result.problem.code) } }
}

const isOfficialService = (target: ConnectTarget) =>
  target.kind === 'builtin' || (target.kind === 'preset' && editableAddress(target.preset) === undefined)

/** Nobody has mistyped it. */
export const codeAtOfficialAddress = (code: ProblemCode): ProblemCode =>
  code === 'ADDRESS_INVALID' || code === 'UNREACHABLE' ? 'NO_CONNECTION' : code

async function tryToConnect(options: ConnectOptions): Promise<Connected> {
  const { host, target, onStep, signal } = options
  const input = { ...options.input, apiKey: options.input.apiKey.trim(), modelId: options.input.modelId.trim() }
  const address = target.kind === 'builtin' || !input.address ? undefined : readTypedAddress(input.address)
  const refused = judgeInput(target, input, address)
  if (refused) return { ok: false, problem: refused }

  onStep('models')
  const endpoints = possibleEndpoints(target, address)
  const found = await findModels(options, endpoints, input)
  signal.throwIfAborted()
  if (!found.ok) return { ok: false, problem: found.problem }

  onStep('test')
  const tested = await testEndpoints(options, endpoints, found, input)
  signal.throwIfAborted()
  if (!tested.ok) return tested

  onStep('save')
  if (target.kind === 'builtin') {
    await host.storeBuiltinApiKey(target.provider.id, input.apiKey)
    return { ok: true, providerId: target.provider.id, name: target.provider.name }
  }
  const provider = newProvider({
    preset: target.kind === 'preset' ? target.preset : undefined,
    address,
    hasKey: input.apiKey !== '',
    headers: headersOf(input.headers),
    protocols: tested.protocols,
    found: found.models,
    takenIds: options.takenIds,
    takenNames: options.takenNames,
  })
  const apiKeys = Object.fromEntries(Object.keys(provider.runtimes).map((agent) => [agent, input.apiKey]))
  const { id } = await host.saveCustomProvider({ provider, ...(input.apiKey ? { apiKeys } : {}) })
  return { ok: true, providerId: id, name: provider.name }
}

function judgeInput(target: ConnectTarget, input: ConnectInput, address?: string): ConnectProblem | undefined {
  const mayLackKey = target.kind === 'address' || (target.kind === 'preset' && target.preset.auth?.method === 'none')
  if (target.kind === 'address' && !input.address.trim()) return { code: 'ADDRESS_MISSING' }
  if (target.kind === 'address' || input.address) {
    if (target.kind !== 'builtin' && !address) return { code: 'ADDRESS_INVALID', address: input.address }
  }
  if (!areHeadersSound(input.headers)) return { code: 'HEADERS_INVALID' }
  if (input.apiKey || hasHeaders(input)) return undefined
  if (!mayLackKey) return { code: 'KEY_MISSING' }
  return address && !isLoopbackProviderUrl(address) ? { code: 'KEY_NEEDED_ELSEWHERE', address } : undefined
}

const hasHeaders = ({ headers }: ConnectInput) => Object.keys(headersOf(headers)).length > 0

/** What proves to the server who asks. */
const credentialsOf = (input: ConnectInput) => ({
  ...(input.apiKey ? { apiKey: input.apiKey } : {}),
  ...(hasHeaders(input) ? { headers: headersOf(input.headers) } : {}),
})

/** Those with a model list of their own come first: few servers list models for Anthropic's protocol. */
function possibleEndpoints(target: ConnectTarget, address: string | undefined): Endpoint[] {
  const endpoints = allEndpoints(target, address)
  const rank = ({ modelsUrl, wireProtocol }: Endpoint) =>
    (modelsUrl ? 0 : 1) + (wireProtocol === 'anthropic-messages' ? 2 : 0)
  return endpoints.sort((a, b) => rank(a) - rank(b))
}

function allEndpoints(target: ConnectTarget, address: string | undefined): Endpoint[] {
  if (target.kind === 'preset') return endpointsOfPreset(target.preset, address)
  if (target.kind === 'address') {
    return AGENT_KINDS.flatMap((agent) => {
      const wireProtocol = DEFAULT_WIRE_PROTOCOL[agent]
      const baseUrl = endpointsOfAddress(address ?? '')[wireProtocol]
      return baseUrl ? [{ agent, baseUrl, wireProtocol }] : []
    })
  }
  return AGENT_KINDS.flatMap((agent) => {
    const { upstream, wireProtocol = DEFAULT_WIRE_PROTOCOL[agent], modelsUrl } = target.provider.routing[agent] ?? {}
    return upstream ? [{ agent, baseUrl: upstream, wireProtocol, ...(modelsUrl ? { modelsUrl } : {}) }] : []
  })
}

type Found =
  | { readonly ok: true; readonly models: readonly CustomProviderModel[]; readonly endpoint: Endpoint }
  | { readonly ok: false; readonly problem: ConnectProblem }

/** Answers that say only that this endpoint has no list; another one of the same server may have it. */
const listIsMissing: readonly ProviderProbeCode[] = ['NOT_FOUND', 'INVALID_RESPONSE', 'UNKNOWN']

async function findModels(
  { host, target, signal }: ConnectOptions,
  endpoints: readonly Endpoint[],
  input: ConnectInput,
): Promise<Found> {
  const { modelId } = input
  const [first] = endpoints
  const shipped = target.kind === 'preset' && first ? shippedModels(target.preset, first) : []
  // A service without a list would take the question for one of somebody with a wrong key.
  if (first && shipped.length && !endpoints.some(({ modelsUrl }) => modelsUrl)) {
    return { ok: true, models: shipped, endpoint: first }
  }
  let detail: string | undefined
  const asked = new Set<string>()
  for (const endpoint of endpoints) {
    const place = endpoint.modelsUrl ?? `${endpoint.baseUrl} ${endpoint.wireProtocol === 'anthropic-messages'}`
    if (asked.has(place)) continue
    asked.add(place)
    const result = await host.fetchProviderModels({ ...endpoint, ...credentialsOf(input) })
    signal.throwIfAborted()
    if (result.ok && result.models.length) return { ...result, endpoint }
    if (result.ok) continue
    detail ??= result.detail
    if (!listIsMissing.includes(result.code)) return { ok: false, problem: toProblem(result, endpoint) }
  }
  if (!first) return { ok: false, problem: { code: 'ADDRESS_INVALID' } }
  const models = modelId ? [{ id: modelId, name: modelId }] : shipped
  if (models.length) return { ok: true, models, endpoint: first }
  const code = (await isModelServer(host, endpoints, input)) ? 'MODELS_UNKNOWN' : 'NOT_FOUND'
  return { ok: false, problem: { code, address: first.baseUrl, ...(detail ? { detail } : {}) } }
}

const shippedModels = ({ runtimes }: ProviderPreset, { agent }: Endpoint): readonly CustomProviderModel[] =>
  (runtimes[agent]?.models ?? []).map(({ id, name = id }) => ({ id, name }))

/** Any web server can lack a model list. One that takes messages complains about the model, or answers. */
async function isModelServer(host: Host, endpoints: readonly Endpoint[], input: ConnectInput): Promise<boolean> {
  const results = await Promise.all(
    endpoints.map((endpoint) => host.probeProvider({ ...endpoint, modelId: 'test', ...credentialsOf(input) })),
  )
  return results.some((result) => result.ok || !['NOT_FOUND', 'INVALID_RESPONSE'].includes(result.code))
}

function toProblem(
  { code, detail }: { readonly code: ProviderProbeCode; readonly detail?: string },
  { baseUrl }: Endpoint,
  modelId?: string,
): ConnectProblem {
  return { code, address: baseUrl, ...(detail ? { detail } : {}), ...(modelId ? { modelId } : {}) }
}

type Tested =
  | { readonly ok: true; readonly protocols: readonly WireProtocol[] }
  | { readonly ok: false; readonly problem: ConnectProblem }

/** Only these say that the provider can't be used at all; a busy or empty account can be mended later. */
const decisive: readonly ProviderProbeCode[] = ['AUTH_INVALID', 'MODEL_NOT_FOUND', 'NOT_FOUND']

/**
 * Model lists are often public, so that only a message proves the key. A known service gets one; a server of unknown kind gets
 * one for each protocol, and is later spoken to in those that it answered.
 */
async function testEndpoints(
  { host, target }: ConnectOptions,
  endpoints: readonly Endpoint[],
  { models, endpoint }: Extract<Found, { ok: true }>,
  input: ConnectInput,
): Promise<Tested> {
  const { apiKey, modelId } = input
  const modelToTest = modelId || (suggestedModels(models)[0] ?? models[0])?.id
  const isKnown = target.kind !== 'address'
  // The first message to a local server can wait for minutes until a model is loaded.
  if (!modelToTest || (isKnown && !apiKey)) return { ok: true, protocols: [] }
  const results = await Promise.all(
    (isKnown ? [endpoint] : endpoints).map(async (one) => ({
      one,
      result: await host.probeProvider({ ...one, modelId: modelToTest, ...credentialsOf(input) }),
    })),
  )
  const answered = results.filter(({ result }) => result.ok).map(({ one }) => one.wireProtocol)
  if (answered.length) return { ok: true, protocols: answered }
  for (const code of decisive) {
    const hit = results.find(({ result }) => !result.ok && result.code === code)
    if (!hit || hit.result.ok) continue
    // A known service's first model may not be in the account; the key was accepted all the same.
    if (isKnown && !modelId && code !== 'AUTH_INVALID') break
    return { ok: false, problem: toProblem(hit.result, hit.one, modelToTest) }
  }
  return { ok: true, protocols: [endpoint.wireProtocol] }
}
