import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { CatalogProvider } from '@marnu/maker-shared/modelCatalog'
import { firstFreeName } from '@marnu/maker-shared/slugs'
import { normalizedUpstream } from '@marnu/model-providers/addresses'
import { DEFAULT_WIRE_PROTOCOL } from '@marnu/model-providers/wireProtocols'
import type { ImportDraft } from './draft'
import { invalid } from './importFields'
import { MAX_TARGET_LENGTH } from './limits'

export interface Resolution {
  readonly action: 'create' | 'update' | 'replace-key'
  readonly providerId: string
  /** Absent for a new provider. */
  readonly existing?: CatalogProvider
}

/** What becomes of a draft beside the providers that there are. `target`: a provider whose keys it is to replace. */
export function resolveDraft(draft: ImportDraft, providers: readonly CatalogProvider[], target: unknown): Resolution {
  if (target !== undefined && (typeof target !== 'string' || !target || target.length > MAX_TARGET_LENGTH)) {
    return invalid('invalid target connection')
  }
  const find = (wanted: unknown) => providers.find(({ id }) => id === wanted)
  if (draft.kind === 'builtin') {
    if (target !== undefined) invalid('built-in key target is fixed')
    const existing = find(draft.provider)
    if (existing?.source !== 'builtin' || existing.auth.method !== 'apiKey') {
      return throwIpcError('NOT_FOUND', 'no built-in provider with an api key has this id')
    }
    return { action: 'replace-key', providerId: existing.id, existing }
  }
  if (target !== undefined) {
    const existing = find(target)
    const fault = existing ? findUpdateFault(draft, existing) : 'selected connection is not compatible'
    if (!existing || fault) return throwIpcError('PRECONDITION_FAILED', fault ?? '')
    return { action: 'update', providerId: existing.id, existing }
  }
  if (find(draft.config.id)) throwIpcError('ALREADY_EXISTS', 'new connection ID is already in use')
  return { action: 'create', providerId: draft.config.id }
}

/**
 * Where a draft goes unless the user says so: keys for a provider that has its id and its addresses go there. `wanted`: a
 * provider, or null for a new one.
 */
export function placeDraft(draft: ImportDraft, providers: readonly CatalogProvider[], wanted: unknown) {
  if (draft.kind === 'builtin' || (wanted !== undefined && wanted !== null)) return { draft, target: wanted }
  const { config, isIdFree } = draft
  const sameId = providers.find(({ id }) => id === config.id)
  if (!sameId) return { draft, target: undefined }
  if (wanted === undefined && !findUpdateFault(draft, sameId)) return { draft, target: sameId.id }
  if (!isIdFree) return { draft, target: undefined }
  const id = firstFreeName(
    config.id,
    providers.map((provider) => provider.id),
  )
  return { draft: { ...draft, config: { ...config, id } }, target: undefined }
}

/** Why the draft's keys can't become those of the provider: they may only go where the draft says. */
export function findUpdateFault(draft: ImportDraft, existing: CatalogProvider): string | undefined {
  if (draft.kind === 'builtin' || existing.source !== 'user') return 'selected connection is not compatible'
  const takesKeys = existing.auth.method === 'apiKey' && existing.access?.kind !== 'managed'
  if (!takesKeys || draft.config.auth?.method === 'none') return 'connection cannot receive imported keys'
  const agents = AGENT_KINDS.filter((agent) => draft.keys[agent])
  if (!agents.length) return 'no API keys to update'
  const areSame = agents.every((agent) => {
    const route = existing.routing[agent]
    const runtime = draft.config.runtimes[agent]
    if (!route || !runtime) return false
    const protocolOf = (wireProtocol = DEFAULT_WIRE_PROTOCOL[agent]) => wireProtocol
    return (
      normalizedUpstream(route.upstream) === normalizedUpstream(runtime.baseUrl) &&
      protocolOf(route.wireProtocol) === protocolOf(runtime.wireProtocol) &&
      route.requestPath === runtime.requestPath
    )
  })
  return areSame ? undefined : 'connection destinations changed'
}
