import { isSafeUrl } from '@marnu/model-providers/addresses'
import { createLogger } from '../foundation/logger'
import type { ClientEndpointOptions } from '../foundation/network'

type Environment = Readonly<Record<string, string | undefined>>
export type CloudAddresses = Pick<
  ClientEndpointOptions,
  'realmManifestBaseUrls' | 'buildRealm' | 'crossRealmOrgLoginEnabled'
>

/**
 * Where the company's cloud tells its addresses: settings, since no cloud is part of the app. The start reads them, so
 * this file needs nothing else of the cloud.
 */
export function readCloudAddresses(env: Environment, region: 'cn' | 'global' | 'dev'): CloudAddresses {
  const global = readAddress(env, 'TOVRA_CLOUD_GLOBAL_URL')
  const cn = readAddress(env, 'TOVRA_CLOUD_CN_URL')
  const home = region === 'cn' ? 'cn' : 'global'
  return {
    realmManifestBaseUrls: { ...(global && { global }), ...(cn && { cn }) },
    // Who knows but one of the two realms is at home there.
    buildRealm: global && cn ? home : cn ? 'cn' : 'global',
    crossRealmOrgLoginEnabled: region !== 'dev',
  }
}

/** Whoever could change what is told there would choose where tokens go, or what is installed. */
export function readAddress(env: Environment, name: string): string | undefined {
  const address = env[name]?.trim()
  if (!address) return undefined
  if (isSafeUrl(address)) return address
  createLogger('cloud').warn('this setting is no address with https and counts for nothing', { name })
  return undefined
}

export const hasCloud = ({ realmManifestBaseUrls = {} }: CloudAddresses): boolean =>
  Object.values(realmManifestBaseUrls).some(Boolean)
