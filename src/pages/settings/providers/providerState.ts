import type { ProviderView } from '@marnu/maker-shared/channels'
import { isLoopbackProviderUrl } from '@marnu/model-providers/addresses'
import type { MarkKind } from './ProviderMark'

/** Built-in providers show up once they are connected; those that the user added stay until they are removed. */
export const isInUse = ({ connected, source, suspended }: ProviderView) =>
  connected || suspended || source === 'user' || source === 'shared'

export const addressOf = ({ routing }: ProviderView): string =>
  Object.values(routing).find(({ upstream }) => upstream)?.upstream ?? ''

export function markOf(provider: ProviderView): MarkKind {
  return provider.source === 'user' && isLoopbackProviderUrl(addressOf(provider)) ? 'local' : 'service'
}

export const isLocalLogin = ({ source, auth }: ProviderView) => source === 'builtin' && auth.method === 'oauth'

/** The user has not typed where it is. */
export function hasOfficialAddress(provider: ProviderView): boolean {
  const isFromPreset = Object.values(provider.models).some((models) => models[0]?.catalogPresetId)
  return provider.source === 'builtin' || (isFromPreset && !isLoopbackProviderUrl(addressOf(provider)))
}

export function hostOf(address: string): string {
  try {
    return new URL(address).host
  } catch {
    return address
  }
}
