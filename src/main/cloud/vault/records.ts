import { ACCOUNT_REALMS, type AccountProfile, type AccountRealm } from '@marnu/maker-shared/channels'
import { parseJson } from '@marnu/maker-shared/records'
import * as z from 'zod'
import type { Membership } from '../accountService/answers'

// What the encrypted files of the accounts hold.

/** What is known of an account without asking for it. */
export interface AccountMetadata extends AccountProfile {
  readonly membershipId: string
  readonly passportId: string
  readonly displayName: string
}

/** The sign-in as one membership. */
export interface ResourceSession {
  readonly realm: AccountRealm
  readonly refreshToken: string
  readonly metadata: AccountMetadata
  readonly lastUsedAt: number
}

/** The sign-in of a person, by which new sessions of their memberships open. */
export interface PassportSession {
  readonly realm: AccountRealm
  readonly passportId: string
  readonly accountRefreshToken: string
  readonly memberships: readonly AccountMetadata[]
}

/** Changed in place within one mutation, then written as a whole. */
export interface AccountVault {
  version: 1
  activeAccountKey: string | null
  resources: Record<string, ResourceSession>
  passports: Record<string, PassportSession>
  loggedOutAccountKeys: string[]
  /** Since when nobody is signed in, where the user has wanted that. */
  signedOutAt?: number
}

/** The two realms know nothing of each other and may give the same id to different people. */
export const accountKeyOf = (realm: AccountRealm, membershipId: string): string => `${realm}:${membershipId}`
export const passportKeyOf = (realm: AccountRealm, passportId: string): string => `${realm}:${passportId}`

export const emptyVault = (): AccountVault => ({
  version: 1,
  activeAccountKey: null,
  resources: {},
  passports: {},
  loggedOutAccountKeys: [],
})

const textOrNull = z.string().nullable()
const metadataSchema = z
  .object({
    membershipId: z.string().min(1),
    passportId: z.string(),
    displayName: z.string(),
    email: textOrNull,
    avatarUrl: textOrNull,
    kind: z.enum(['personal', 'org']),
    role: z.enum(['owner', 'admin', 'member']),
    orgId: textOrNull,
    orgName: textOrNull,
    orgLogoUrl: textOrNull,
  })
  .readonly()

const realm = z.enum(ACCOUNT_REALMS)
const resourceSchema = z
  .object({ realm, refreshToken: z.string().min(1), metadata: metadataSchema, lastUsedAt: z.number().catch(0) })
  .readonly()
const passportSchema = z
  .object({
    realm,
    passportId: z.string().min(1),
    accountRefreshToken: z.string().min(1),
    memberships: z.array(metadataSchema).readonly(),
  })
  .readonly()

const vaultSchema = z.object({
  version: z.literal(1),
  activeAccountKey: z.string().nullable(),
  resources: z.record(z.string(), resourceSchema),
  passports: z.record(z.string(), passportSchema),
  loggedOutAccountKeys: z.array(z.string()).default([]),
  signedOutAt: z.number().optional(),
})

export const parseVault = (text: string): AccountVault | null => vaultSchema.safeParse(parseJson(text)).data ?? null

export const AUTH_ACCOUNT_LOGOUT_TOMBSTONES_VERSION = 1
const tombstonesSchema = z.object({
  version: z.literal(AUTH_ACCOUNT_LOGOUT_TOMBSTONES_VERSION),
  accountKeys: z.array(z.string()),
})

export const parseTombstones = (text: string): readonly string[] | null =>
  tombstonesSchema.safeParse(parseJson(text)).data?.accountKeys ?? null

export function metadataOf(membership: Membership, passportId: string): AccountMetadata {
  const { id: membershipId, displayName, email, avatarUrl, kind, role, orgId, orgName, orgLogoUrl } = membership
  return { membershipId, passportId, displayName, email, avatarUrl, kind, role, orgId, orgName, orgLogoUrl }
}
