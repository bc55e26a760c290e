import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, CustomProviderRuntime } from '@marnu/maker-shared/channels'
import type { WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isProviderRequestPath, parseProviderUrl } from '@marnu/model-providers/addresses'
import { rebaseAddress, rebaseModelRoutes } from '@marnu/model-providers/endpointBinding'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import { areHeadersSound, type HeaderRow, headersOf, withEmptyRow } from './headerRows'

/** How one agent reaches a provider, as it stands in the fields. Stored keys never come back into a form. */
export interface RuntimeForm {
  readonly isOffered: boolean
  readonly baseUrl: string
  readonly wireProtocol: WireProtocol
  readonly requestPath: string
  readonly modelsUrl: string
  readonly apiKey: string
  /** The last row is empty and waits for the next header. */
  readonly headers: readonly HeaderRow[]
  /** Only Codex asks its provider for images. */
  readonly makesImages: boolean
}

export type RuntimeForms = Readonly<Record<AgentKind, RuntimeForm>>
type RuntimeField = 'baseUrl' | 'requestPath' | 'modelsUrl' | 'headers'

export interface RuntimeFault {
  readonly agent: AgentKind
  readonly field: RuntimeField
}

export function buildRuntimeForms(config: CustomProviderConfig): RuntimeForms {
  return Object.fromEntries(
    AGENT_KINDS.map((agent) => {
      const { baseUrl, wireProtocol, requestPath, modelsUrl, headers, supportsImageGeneration } =
        config.runtimes[agent] ?? {}
      const form: RuntimeForm = {
        isOffered: config.runtimes[agent] !== undefined,
        baseUrl: baseUrl ?? '',
        wireProtocol: wireProtocol ?? DEFAULT_WIRE_PROTOCOL[agent],
        requestPath: requestPath ?? '',
        modelsUrl: modelsUrl ?? '',
        apiKey: '',
        headers: withEmptyRow(Object.entries(headers ?? {}).map(([name, value]) => ({ name, value }))),
        makesImages: supportsImageGeneration === true,
      }
      return [agent, form]
    }),
  ) as unknown as RuntimeForms
}

/** Gives the other agents the endpoint of this one; their own keys stay. */
export function copyToAllAgents(forms: RuntimeForms, source: AgentKind): RuntimeForms {
  const { isOffered: _, apiKey: _key, makesImages: _images, ...endpoint } = forms[source]
  const copies = AGENT_KINDS.map((agent) => [agent, { ...forms[agent], ...endpoint }])
  return Object.fromEntries(copies) as unknown as RuntimeForms
}

export function findRuntimeFault(forms: RuntimeForms): RuntimeFault | undefined {
  for (const agent of AGENT_KINDS) {
    const { isOffered, baseUrl, requestPath, modelsUrl, headers } = forms[agent]
    if (!isOffered) continue
    if (!parseProviderUrl(baseUrl.trim()) || /[{}]/.test(baseUrl)) return { agent, field: 'baseUrl' }
    if (requestPath.trim() && !isProviderRequestPath(requestPath.trim())) return { agent, field: 'requestPath' }
    if (modelsUrl.trim() && !parseProviderUrl(modelsUrl.trim())) return { agent, field: 'modelsUrl' }
    if (!areHeadersSound(headers)) return { agent, field: 'headers' }
  }
  return undefined
}

/** The configuration with what the forms say. What lies on the old server and was not touched moves along. An agent that is new to the provider gets the models of the others. */
export function applyRuntimeForms(config: CustomProviderConfig, forms: RuntimeForms): CustomProviderConfig {
  const [anyRuntime] = Object.values(config.runtimes)
  const runtimes = AGENT_KINDS.flatMap((agent) => {
    const form = forms[agent]
    if (!form.isOffered) return []
    const stored = config.runtimes[agent]
    const {
      requestPath: _,
      modelsUrl: _url,
      headers: _headers,
      supportsImageGeneration: _images,
      ...kept
    } = stored ?? { models: anyRuntime?.models ?? [] }
    const baseUrl = form.baseUrl.trim()
    const typedList = form.modelsUrl.trim()
    const modelsUrl = typedList === stored?.modelsUrl ? rebaseAddress(typedList, stored.baseUrl, baseUrl) : typedList
    const runtime: CustomProviderRuntime = {
      ...kept,
      baseUrl,
      wireProtocol: form.wireProtocol,
      ...(form.requestPath.trim() ? { requestPath: form.requestPath.trim() } : {}),
      ...(modelsUrl ? { modelsUrl } : {}),
      headers: headersOf(form.headers),
      ...(agent === 'codex' && form.makesImages ? { supportsImageGeneration: true } : {}),
      models: rebaseModelRoutes(kept.models, stored?.baseUrl ?? '', baseUrl),
    }
    return [[agent, runtime] as const]
  })
  return { ...config, runtimes: Object.fromEntries(runtimes) }
}

/** Keys that were typed, by agent. */
export function typedKeys(forms: RuntimeForms): Partial<Record<AgentKind, string>> {
  return Object.fromEntries(
    AGENT_KINDS.flatMap((agent) => {
      const { isOffered, apiKey } = forms[agent]
      return isOffered && apiKey.trim() ? [[agent, apiKey.trim()]] : []
    }),
  )
}
