import { isSafeUrl, withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { isProviderId } from '@marnu/model-providers/catalogDocument'
import * as z from 'zod'

// What the model-access service hands out: where an account's models are, and its keys for them.

/** Keys go there, so nobody on the way may read along, and the address says nothing but the place. */
export function isServiceAddress(address: string): boolean {
  if (!isSafeUrl(address)) return false
  const { search, hash } = new URL(address)
  return !search && !hash
}

const endpoint = z.string().max(2048).refine(isServiceAddress).transform(withoutTrailingSlashes)
/** It stands in a header. */
const apiKey = z.string().regex(/^[\x21-\x7e]{1,16384}$/)

const organizationKeySchema = z.object({
  providerId: z.string().refine(isProviderId),
  connectionRevision: z.union([z.string().max(200), z.number()]).transform(String),
  endpoint,
  apiKey,
})
export type OrganizationKey = Readonly<z.infer<typeof organizationKeySchema>>

const grantedSchema = z.object({
  status: z.literal('ok'),
  endpoint,
  apiKey,
  accountTier: z.string().max(100).nullish().catch(null),
  providers: z.array(z.unknown()).max(50).default([]),
})
const refusedSchema = z.object({ status: z.enum(['disabled', 'unsupported']) })

export interface GrantedCredentials {
  readonly status: 'ok'
  readonly endpoint: string
  readonly apiKey: string
  readonly accountTier: string | null
  readonly providers: readonly OrganizationKey[]
}

/** Throws for an answer that says neither. One bad key of an organisation takes no other away. */
export function parseCredentials(body: unknown): GrantedCredentials | z.infer<typeof refusedSchema> {
  const refused = refusedSchema.safeParse(body).data
  if (refused) return refused
  const { success, data } = grantedSchema.safeParse(body)
  if (!success) throw new Error('the model access service gave no usable credentials')
  return {
    ...data,
    accountTier: data.accountTier ?? null,
    providers: data.providers.flatMap((one) => organizationKeySchema.safeParse(one).data ?? []),
  }
}
