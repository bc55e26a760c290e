import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig, CustomProviderModel, CustomProviderRuntime } from '@marnu/maker-shared/channels'
import type { ProviderPreset, WireProtocol } from '@marnu/maker-shared/modelCatalog'
import { mergeDiscoveredRuntimeModels } from '@marnu/model-providers/modelMetadata'
import { withSuggestedOn } from '@marnu/model-providers/suggestedModels'
import { endpointsOfAddress, endpointsOfPreset } from './providerAddresses'

interface NewProvider {
  /** Absent for a server of an unknown kind. */
  readonly preset: ProviderPreset | undefined
  readonly address: string | undefined
  readonly hasKey: boolean
  readonly headers: Readonly<Record<string, string>>
  /** Those that a server of an unknown kind has answered. */
  readonly protocols: readonly WireProtocol[]
  readonly found: readonly CustomProviderModel[]
  readonly takenIds: readonly string[]
  readonly takenNames: readonly string[]
}

/** What is stored of a provider that has been tried. */
export function newProvider(facts: NewProvider): CustomProviderConfig {
  const { preset, address, hasKey, headers, protocols, found, takenIds, takenNames } = facts
  const host = address ? new URL(address).host : ''
  return {
    id: free(preset?.id ?? (host.replace(/[^a-z\d]+/gi, '-').toLowerCase() || 'provider'), takenIds, '-'),
    name: free(preset?.name ?? host, takenNames, ' '),
    auth: { method: hasKey || Object.keys(headers).length ? 'apiKey' : 'none' },
    runtimes: preset
      ? presetRuntimes(preset, address, found)
      : addressRuntimes(address ?? '', protocols, withSuggestedOn(found), headers),
  }
}

const protocolsByPreference: Readonly<Record<AgentKind, readonly WireProtocol[]>> = {
  'claude-code': ['anthropic-messages', 'openai-responses', 'openai-chat'],
  codex: ['openai-responses', 'openai-chat', 'anthropic-messages'],
  pi: ['openai-chat', 'openai-responses', 'anthropic-messages'],
}

function addressRuntimes(
  address: string,
  protocols: readonly WireProtocol[],
  models: readonly CustomProviderModel[],
  headers: Readonly<Record<string, string>>,
): CustomProviderConfig['runtimes'] {
  const own = Object.keys(headers).length ? { headers } : {}
  const runtimes = AGENT_KINDS.flatMap((agent) => {
    const wireProtocol = protocolsByPreference[agent].find((protocol) => protocols.includes(protocol))
    const baseUrl = wireProtocol && endpointsOfAddress(address)[wireProtocol]
    return baseUrl ? [[agent, { baseUrl, wireProtocol, ...own, models }] as const] : []
  })
  return Object.fromEntries(runtimes)
}

function presetRuntimes(
  preset: ProviderPreset,
  address: string | undefined,
  found: readonly CustomProviderModel[],
): CustomProviderConfig['runtimes'] {
  const runtimes = endpointsOfPreset(preset, address).map(({ agent, ...endpoint }) => {
    const { models: shipped = [], piCatalogProviderId } = preset.runtimes[agent] ?? {}
    // How the preset's own models are reached stays the preset's affair.
    const own = shipped.map(({ api: _, piApi: _pi, route: _route, ...model }) => model as CustomProviderModel)
    const runtime: CustomProviderRuntime = {
      ...endpoint,
      catalogPresetId: preset.id,
      ...(piCatalogProviderId ? { piCatalogProviderId } : {}),
      models: withSuggestedOn(mergeDiscoveredRuntimeModels(own, found) as CustomProviderModel[]),
    }
    return [agent, runtime] as const
  })
  return Object.fromEntries(runtimes)
}

function free(wanted: string, taken: readonly string[], separator: string): string {
  let candidate = wanted
  for (let number = 2; taken.includes(candidate); number++) candidate = `${wanted}${separator}${number}`
  return candidate
}
