/*
 * Finds out where and how somebody signs in. An organisation is sought in two realms at once, and
 * a hit counts only when the other realm has answered that it knows nothing of it. An email
 * address is first normalised, then its domain is tried as an organisation, and the personal
 * look-up follows when there is none or when it belongs to the build's own realm. Both ways rest
 * on `isOrgNotFound` to tell a definite no from a request that failed.
 */
import type { AccountRealm, LoginMethod } from '@marnu/maker-shared/channels'
import * as z from 'zod'
import { AuthApiError } from '../../accounts'
import type { SsoDiscovery } from './answers'
import type { MarnuAuthClient } from './client'

const MAX_EMAIL_LENGTH = 254

export interface EmailLogin {
  readonly email: string
  readonly region: AccountRealm
  readonly methods: readonly LoginMethod[]
}

export interface RealmDiscovery {
  readonly region: AccountRealm
  readonly discovery: SsoDiscovery
}

type SsoClient = Pick<MarnuAuthClient, 'discoverSsoOrg'>

/** In which of the two realms an organisation signs in. Both have to have said what they know. */
export async function discoverSsoOrgRealm(
  org: string,
  clients: { readonly cn: SsoClient; readonly global: SsoClient },
): Promise<RealmDiscovery> {
  // With `Promise.all`, the expected not-found of one realm would throw away the hit of the other.
  const [cn, global] = await Promise.allSettled([clients.cn.discoverSsoOrg(org), clients.global.discoverSsoOrg(org)])
  if (cn.status === 'fulfilled' && global.status === 'fulfilled') {
    throw new AuthApiError('ORG_REALM_AMBIGUOUS', 409, 'Enterprise identifier exists in both auth regions')
  }
  // A hit beside, say, a timeout matches none of these cases and ends in the 503 below: the silent
  // realm might hold the same identifier.
  if (cn.status === 'fulfilled' && isNotFound(global)) return { region: 'cn', discovery: cn.value }
  if (global.status === 'fulfilled' && isNotFound(cn)) return { region: 'global', discovery: global.value }
  if (isNotFound(cn) && isNotFound(global)) {
    const text = 'Enterprise SSO configuration was not found in either auth region'
    throw new AuthApiError('ORG_SSO_NOT_FOUND', 404, text)
  }
  throw new AuthApiError('ORG_REALM_UNAVAILABLE', 503, 'Unable to verify the enterprise auth region')
}

const isNotFound = (result: PromiseSettledResult<unknown>) =>
  result.status === 'rejected' && isOrgNotFound(result.reason)

export const isOrgNotFound = (error: unknown): boolean =>
  error instanceof AuthApiError && error.code === 'ORG_SSO_NOT_FOUND'

export interface EmailLookUps {
  readonly discoverOrganization: (domain: string) => Promise<SsoDiscovery>
  readonly discoverPersonal: (email: string) => Promise<readonly LoginMethod[]>
  readonly buildRegion: AccountRealm
}

/** How, and in which realm, the owner of an address signs in. */
export async function discoverEmailLogin(address: string, lookUps: EmailLookUps): Promise<EmailLogin> {
  const email = normalizeEmail(address)
  const { discoverOrganization, discoverPersonal, buildRegion } = lookUps
  // Only not-found becomes null. Any other failure rejects the whole look-up, so that an outage
  // doesn't pass for an address without an organisation.
  const organization = await discoverOrganization(email.slice(email.lastIndexOf('@') + 1)).catch((error) => {
    if (isOrgNotFound(error)) return null
    throw error
  })
  if (organization && organization.region !== buildRegion) {
    // The personal look-up is not asked here; the email code stands last and is offered even when
    // the organisation lists no connections.
    return { email, region: organization.region, methods: [...ssoMethods(organization), { type: 'email_code' }] }
  }
  return { email, region: buildRegion, methods: await discoverPersonal(email) }
}

export function normalizeEmail(address: string): string {
  const email = address.trim().toLowerCase()
  if (email.length > MAX_EMAIL_LENGTH || !z.email().safeParse(email).success) {
    throw new AuthApiError('INVALID_PARAMS', 400, 'Invalid email address')
  }
  return email
}

export const ssoMethods = ({ connections }: SsoDiscovery): readonly LoginMethod[] =>
  connections.map(({ id, name }) => ({ type: 'sso', connectionId: id, ...(name && { name }) }))
