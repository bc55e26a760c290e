import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { ProviderPreset, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { isLoopbackProviderUrl, parseProviderUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { bindProviderPresetRuntime, resolveRuntimeBaseUrl } from '@marnu/model-providers/endpointBinding'
import { presetRuntimesForCatalog } from '@marnu/model-providers/presets'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'

/** Where and how one agent reaches a provider. */
export interface Endpoint {
  readonly agent: AgentKind
  readonly baseUrl: string
  readonly wireProtocol: WireProtocol
  readonly requestPath?: string
  readonly modelsUrl?: string
}

const callPath = /\/(?:chat\/completions|completions|responses|messages|models)$/

/** What people paste: without a scheme, or with the path of one call. Nothing when it can't be an address. */
export function readTypedAddress(text: string): string | undefined {
  const typed = text.trim()
  if (!typed || /\s/.test(typed)) return undefined
  const hasScheme = /^[a-z][a-z\d+.-]*:\/\//i.test(typed)
  const isLocal = isLoopbackProviderUrl(`http://${typed}`) || /^(?:\d+\.){3}\d+(?:[:/]|$)/.test(typed)
  const url = parseProviderUrl(hasScheme ? typed : `${isLocal ? 'http' : 'https'}://${typed}`)
  if (!url || url.search || url.hash) return undefined
  return url.origin + withoutTrailingSlashes(withoutTrailingSlashes(url.pathname).replace(callPath, ''))
}

/** The server below the version of its API. */
const serverRoot = (address: string) => address.replace(/\/v\d+$/, '')

/** The ways in which a server of an unknown kind may want to be spoken to. */
export function endpointsOfAddress(address: string): Readonly<Record<WireProtocol, string | undefined>> {
  const versioned = /\/v\d+(?:beta)?$/.test(address) ? address : `${address}/v1`
  return {
    'anthropic-messages': serverRoot(address),
    'openai-responses': versioned,
    'openai-chat': versioned,
    'google-generative-ai': undefined,
  }
}

/** The address that the user may change, as the form shows it first. */
export function editableAddress(preset: ProviderPreset): string | undefined {
  const template = Object.values(preset.runtimes).find(({ baseUrlEditable }) => baseUrlEditable)?.baseUrl
  return template === undefined || template.includes('{') ? template : serverRoot(template)
}

/** The endpoints of a known service. An own address of a local server moves all of them. */
export function endpointsOfPreset(preset: ProviderPreset, address: string | undefined): Endpoint[] {
  const runtimes = presetRuntimesForCatalog(preset)
  return AGENT_KINDS.flatMap((agent) => {
    const runtime = runtimes[agent]
    if (!runtime) return []
    const typed = address === undefined ? {} : { [agent]: movedAddress(runtime.baseUrl, address) }
    const bound = bindProviderPresetRuntime(runtime, resolveRuntimeBaseUrl({ runtimes }, agent, typed))
    const { baseUrl, wireProtocol = DEFAULT_WIRE_PROTOCOL[agent], requestPath, modelsUrl } = bound
    return [
      { agent, baseUrl, wireProtocol, ...(requestPath ? { requestPath } : {}), ...(modelsUrl ? { modelsUrl } : {}) },
    ]
  })
}

/** The same path on the server that the user names. An address with placeholders takes the typed one as it is. */
function movedAddress(template: string, address: string): string {
  if (template.includes('{')) return address
  const path = withoutTrailingSlashes(parseProviderUrl(template)?.pathname ?? '')
  return serverRoot(address) + path
}
