import type { LoginMethod } from '@marnu/maker-shared/channels'
import { ACCOUNT_REALMS } from '@marnu/maker-shared/channels'
import { isSafeUrl } from '@marnu/model-providers/addresses'
import * as z from 'zod'

// What the account service answers. All of it is read here, and nothing else of it reaches the app.

const id = z.string().regex(/^[\w.:@-]{1,128}$/)
const token = z
  .string()
  .min(1)
  .max(16_384)
  .regex(/^[\x21-\x7e]+$/)
const line = z.string().max(500)
const lineOrNull = line.nullish().transform((text) => text?.trim() || null)
/** A picture that a page shows. */
const picture = z
  .string()
  .max(2048)
  .refine(isSafeUrl)
  .nullish()
  .catch(null)
  .transform((text) => text ?? null)

const membershipSchema = z
  .object({
    id,
    passportId: id.nullish().transform((text) => text ?? null),
    displayName: line.catch(''),
    email: lineOrNull,
    avatarUrl: picture,
    kind: z.enum(['personal', 'org']),
    role: z.enum(['owner', 'admin', 'member']),
    orgId: lineOrNull,
    orgName: lineOrNull,
    orgLogoUrl: picture,
  })
  .readonly()
export type Membership = z.infer<typeof membershipSchema>

const memberships = z.array(membershipSchema).max(500).readonly()

export const providersSchema = z.object({
  providers: z.array(z.object({ id, name: line.min(1) }).readonly()).max(50),
})

/** Signed in as a person, who then goes on as one of the memberships. */
export const passportSchema = z
  .object({
    accountToken: token,
    accountRefreshToken: token,
    passportId: id,
    memberships,
    deletionRestored: z.boolean().catch(false),
  })
  .readonly()
export type PassportSession = z.infer<typeof passportSchema>

export const accountRefreshSchema = z.object({ accountToken: token, accountRefreshToken: token }).readonly()
export const membershipsSchema = z.object({ memberships })

/** Signed in as one membership. */
export const resourceSchema = z
  .object({
    accessToken: token,
    /** Seconds. */
    expiresIn: z.number().positive().max(31_536_000),
    refreshToken: token,
    membership: membershipSchema,
  })
  .readonly()
export type ResourcePair = z.infer<typeof resourceSchema>

export const pollSchema = z.union([
  z.object({ status: z.literal('pending') }),
  z.object({ status: z.literal('done'), code: token }),
  z.object({ status: z.literal('error'), error: line.min(1) }),
])
export type PollAnswer = z.infer<typeof pollSchema>

export const deletionChallengeSchema = z.object({
  challengeId: id,
  channel: line,
  maskedTarget: line,
  expiresAt: z.number().int().nonnegative(),
  receiptToken: token,
})

/** Says nothing but that it was the service that has answered. */
export const doneSchema = z.object({})

export const discoverySchema = z.object({ methods: z.array(z.unknown()).max(100) })

export const ssoDiscoverySchema = z.object({
  region: z.enum(ACCOUNT_REALMS),
  connections: z.array(z.object({ id, name: line.catch('') }).readonly()).max(100),
})
export type SsoDiscovery = z.infer<typeof ssoDiscoverySchema>

const methodSchemas = {
  email_code: z.object({ type: z.literal('email_code') }),
  social: z.object({ type: z.literal('social'), providerId: id }),
  sso: z.object({ type: z.literal('sso'), connectionId: id, name: line.optional().catch(undefined) }),
} as const

/** The methods that this app knows; null when one of them is malformed. */
export function recogniseMethods(found: readonly unknown[]): readonly LoginMethod[] | null {
  const methods: LoginMethod[] = []
  for (const one of found) {
    const type = String((one as { type?: unknown } | null)?.type)
    if (!Object.hasOwn(methodSchemas, type)) continue
    const { data } = methodSchemas[type as keyof typeof methodSchemas].safeParse(one)
    if (!data) return null
    methods.push(data)
  }
  return methods
}
