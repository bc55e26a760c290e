/*
 * Looks up an organisation's single sign-on, either in the realm of the build alone or across both
 * realms. The wide search needs the switch and a manifest address for each realm; an empty address
 * counts as none.
 */
import type { AccountRealm } from '@marnu/maker-shared/channels'
import { AuthApiError } from '../../accounts'
import type { SsoDiscovery } from '../accountService/answers'
import type { MarnuAuthClient } from '../accountService/client'
import { discoverSsoOrgRealm } from '../accountService/discovery'
import type { ClientFor } from './passports'

export interface RealmConfig {
  readonly buildRealm: AccountRealm
  readonly crossRealmOrgLoginEnabled: boolean
  readonly realmManifestBaseUrls: Readonly<Partial<Record<AccountRealm, string>>>
}

/** The organisation behind a name or a domain, in whichever realm it is. */
export async function lookupOrganizationRealm(
  organization: string,
  clientFor: ClientFor,
  { buildRealm, crossRealmOrgLoginEnabled, realmManifestBaseUrls }: RealmConfig,
): Promise<SsoDiscovery> {
  if (!crossRealmOrgLoginEnabled || !realmManifestBaseUrls.cn || !realmManifestBaseUrls.global) {
    return (await clientFor(buildRealm)).discoverSsoOrg(organization)
  }
  let clients: readonly [MarnuAuthClient, MarnuAuthClient]
  try {
    // The order of the pair matters, as it is read by index below. One client that fails is enough
    // to end the lookup with the 503, while errors of the search itself pass through unchanged.
    clients = await Promise.all([clientFor('cn'), clientFor('global')])
  } catch {
    const text = 'Unable to load both enterprise auth region manifests'
    throw new AuthApiError('ORG_REALM_UNAVAILABLE', 503, text)
  }
  return (await discoverSsoOrgRealm(organization, { cn: clients[0], global: clients[1] })).discovery
}
