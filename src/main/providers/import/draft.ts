import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { CustomProviderConfig } from '@marnu/maker-shared/channels/providers'
import type { ProviderPreset } from '@marnu/maker-shared/modelCatalog'
import type { JsonRecord } from '@marnu/maker-shared/records'
import { toSlug } from '@marnu/maker-shared/slugs'
import { requireEnum, requireObject } from '../../foundation/arguments'
import { parseCustomProviderConfig } from '../customProviderConfig'
import { checkAddress, checkHeaders, invalid, readKey } from './importFields'
import { presetConfig } from './presetConfig'

export type AgentKeys = Readonly<Partial<Record<AgentKind, string>>>

/** What a link or a pasted text asks for. */
export type ImportDraft =
  | { readonly kind: 'builtin'; readonly provider: string; readonly key: string }
  | {
      readonly kind: 'custom'
      readonly config: CustomProviderConfig
      readonly keys: AgentKeys
      /** It was made up here, so that another one does as well. */
      readonly isIdFree: boolean
    }

/** Fails with INVALID_PARAMS and names the field. */
export function parseImportDraft(value: JsonRecord, presets: readonly ProviderPreset[]): ImportDraft {
  if (requireEnum(value.kind, ['builtin', 'custom'], 'kind') === 'builtin') {
    const { provider } = value
    if (typeof provider !== 'string') return invalid('provider must be a string')
    return { kind: 'builtin', provider, key: readKey(value.key, 'key') }
  }
  const { presetId } = value
  const config = requireObject(value.config ?? {}, 'config')
  const isIdFree = config.id === undefined
  if (presetId !== undefined) {
    const key = readKey(value.presetApiKey, 'presetApiKey')
    const made = presetConfig(presets, presetId, config.id)
    const keys = Object.fromEntries(Object.keys(made.runtimes).map((agent) => [agent, key]))
    return { kind: 'custom', config: parseCustomProviderConfig(made), keys, isIdFree }
  }
  const parsed = parseConfig(config)
  return { kind: 'custom', config: parsed, keys: parseKeys(value.keys ?? {}, parsed), isIdFree }
}

function parseConfig({ id, name, auth, runtimes }: JsonRecord): CustomProviderConfig {
  const entries = Object.entries(requireObject(runtimes, 'runtimes')).map(([agent, value]) => {
    const runtime = requireObject(value, agent)
    checkAddress(runtime.baseUrl, `${agent}.baseUrl`, { isBare: true })
    if (runtime.modelsUrl !== undefined) checkAddress(runtime.modelsUrl, `${agent}.modelsUrl`)
    if (runtime.headers !== undefined) checkHeaders(runtime.headers, `${agent}.headers`)
    // Only what comes from a preset may say so: the app trusts the address of one.
    const { catalogPresetId: _, piCatalogProviderId: _pi, headersState: _state, ...own } = runtime
    return [agent, own]
  })
  const config = parseCustomProviderConfig({
    id: id ?? (toSlug(String(name)) || 'provider'),
    name,
    auth: auth ?? { method: 'apiKey' },
    runtimes: Object.fromEntries(entries),
  })
  // Such a provider is given a login of the user, who has never signed in to it.
  return config.auth?.method === 'oauth' ? invalid('auth method must be apiKey or none') : config
}

function parseKeys(value: unknown, { runtimes, auth }: CustomProviderConfig): AgentKeys {
  const given = Object.entries(requireObject(value, 'keys'))
  if (given.length && auth?.method === 'none') return invalid('a provider without authentication takes no keys')
  return Object.fromEntries(
    given.map(([name, key]) => {
      const agent = requireEnum(name, AGENT_KINDS, 'keys')
      return runtimes[agent] ? [agent, readKey(key, `keys.${agent}`)] : invalid(`keys.${agent} has no runtime`)
    }),
  )
}
