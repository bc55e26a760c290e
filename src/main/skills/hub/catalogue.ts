import { createHash } from 'node:crypto'
import {
  HUB_SCOPES,
  type HubCategory,
  type HubIdentity,
  type HubPage,
  type HubQuery,
  type HubReviewReport,
  type HubScope,
  type HubSkill,
  type HubVisibility,
  type PublishRequest,
} from '@marnu/maker-shared/channels'
import { parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { isSkillName } from '@marnu/maker-shared/skillNames'
import * as z from 'zod'
import { readBoundedText } from '../../foundation/boundedText'
import { SkillError } from '../refusal'
import { reviewOf } from './skillReview'

const LIMIT_MS = 20_000
const TRANSFER_LIMIT_MS = 5 * 60_000
const MAX_ANSWER_BYTES = 4 * 1024 * 1024

const webAddress = z
  .url({ protocol: /^https?$/ })
  .optional()
  .catch(undefined)

const skillSchema = z
  .object({
    name: z.string().refine(isSkillName),
    displayName: z.string().trim().optional(),
    description: z.string().trim().catch(''),
    latestVersion: z.string().trim().min(1).max(128),
    authorName: z.string().trim().optional().catch(undefined),
    icon: webAddress,
    githubUrl: webAddress,
    publishedAt: z.string().optional().catch(undefined),
    downloads: z.number().nonnegative().catch(0),
    catalogScope: z.enum(HUB_SCOPES).catch('market'),
    isMine: z.boolean().catch(false),
    ownerType: z.string().optional().catch(undefined),
    moderationStatus: z.string().optional().catch(undefined),
    pendingVersion: z
      .object({ version: z.string().trim().min(1), status: z.string().catch('') })
      .optional()
      .catch(undefined),
  })
  .transform((found): HubSkill => {
    const { name, displayName, catalogScope: scope, ownerType, moderationStatus, pendingVersion, ...skill } = found
    return withoutMissing({
      ...skill,
      name,
      displayName: displayName || name,
      scope,
      isOfOrganization: ownerType === 'org' || ownerType === 'organization',
      review: reviewOf(moderationStatus, pendingVersion),
    })
  })

/** One that can't be read hides no other. */
const skillList = z.array(z.unknown()).transform((found) =>
  found.flatMap((one): readonly HubSkill[] => {
    const { data } = skillSchema.safeParse(one)
    return data ? [data] : []
  }),
)

const pageSchema = z.object({ items: skillList, nextCursor: z.string().min(1).optional().catch(undefined) })
const named = z.object({ id: z.string().min(1), name: z.string().min(1) })
const categorySchema = z.object({ categories: z.array(named) })
const infoSchema = z.object({
  skill: skillSchema,
  archive: z.object({ url: z.string().min(1), sha256: z.string().regex(/^[0-9a-f]{64}$/i) }),
})
const identitySchema = z.object({
  name: z.string().trim().min(1),
  membershipKind: z.string().optional(),
  departments: z.array(named).catch([]),
})
const scanSchema = z.object({
  status: z.string().catch(''),
  rejectionReason: z.string().trim().optional().catch(undefined),
  gates: z
    .array(z.object({ name: z.string(), issues: z.array(z.object({ message: z.string().trim().min(1) })).catch([]) }))
    .catch([]),
})

export interface HubInfo {
  readonly skill: HubSkill
  readonly archive: { readonly url: string; readonly sha256: string }
}

/** A version as its author describes it. All behind the first line stands in the first version only. */
export interface HubVersion extends Pick<PublishRequest, 'name' | 'version' | 'displayName' | 'description'> {
  readonly changelog?: string
  readonly tags?: readonly string[]
  readonly visibility?: HubVisibility
  readonly visibleSlugs?: readonly string[]
}

/**
 * Asks a hub what it has. It answers in JSON below its address: "skills" lists them, by "query", "category", "scope", "mine"
 * and "cursor"; "skills/<name>" tells of one, with the address and the SHA-256 of its archive, and "skills/<name>/scan" how
 * its newest version stands; "skills/sync" takes names and tells of each that it knows; "categories" lists these; "me" tells
 * whose the token is. To publish, the archive is put to "archives/<SHA-256>", and the version that it is posted to "skills".
 */
export class HubCatalogue {
  readonly address: string
  readonly #fetch: typeof globalThis.fetch
  readonly #token: string | undefined

  constructor(address: string, fetch: typeof globalThis.fetch, token?: string) {
    this.address = address
    this.#fetch = fetch
    this.#token = token
  }

  async list({ query, category, cursor, scope = 'market', isMine }: HubQuery): Promise<HubPage> {
    const asked = new URLSearchParams({
      query,
      ...(category && { category }),
      ...(cursor && { cursor }),
      ...(isMine ? { mine: 'true' } : { scope }),
    })
    const { items, nextCursor } = pageSchema.parse(await this.#ask(`skills?${asked}`))
    return { ok: true, skills: items, ...(nextCursor && { nextCursor }) }
  }

  async listCategories(scope: HubScope): Promise<readonly HubCategory[]> {
    return categorySchema.parse(await this.#ask(`categories?${new URLSearchParams({ scope })}`)).categories
  }

  async find(refs: readonly { readonly name: string; readonly scope: HubScope }[]): Promise<readonly HubSkill[]> {
    const skills = refs.map(({ name, scope }) => ({ slug: name, catalogScope: scope }))
    return pageSchema.parse(await this.#send('POST', 'skills/sync', { skills })).items
  }

  async info(name: string, scope: HubScope): Promise<HubInfo> {
    const { skill, archive } = infoSchema.parse(await this.#ask(pathOf(name, scope)))
    // Another one under this name would be installed in its place.
    if (skill.name !== name || skill.scope !== scope) throw new SkillError('gone')
    const url = new URL(archive.url, `${this.address}/`)
    return { skill, archive: { url: url.href, sha256: archive.sha256.toLowerCase() } }
  }

  async scanStatus(name: string, scope: HubScope): Promise<HubReviewReport> {
    const { status, rejectionReason: reason, gates } = scanSchema.parse(await this.#ask(pathOf(name, scope, '/scan')))
    const review = reviewOf(status)
    const findings = gates.flatMap(({ issues }) => issues.map(({ message }) => message))
    return { ok: true, findings, ...(review && { review }), ...(reason && { reason }) }
  }

  async identity(): Promise<HubIdentity> {
    const { name, membershipKind, departments } = identitySchema.parse(await this.#ask('me'))
    const isOrganization = membershipKind === 'org'
    return {
      name,
      isOrganization,
      visibilities: isOrganization ? ['PUBLIC', 'DEPARTMENT_SCOPED'] : ['PUBLIC', 'PRIVATE'],
      departments: isOrganization ? departments : [],
    }
  }

  async publish(version: HubVersion, archive: Uint8Array): Promise<HubSkill> {
    const sha256 = createHash('sha256').update(archive).digest('hex')
    const headers = { 'content-type': 'application/zip' }
    const signal = AbortSignal.timeout(TRANSFER_LIMIT_MS)
    await this.#ask(`archives/${sha256}`, { method: 'PUT', headers, body: archive, signal })
    return skillSchema.parse(await this.#send('POST', 'skills', { ...version, archive: { sha256 } }))
  }

  /** Whatever belongs to the hub itself may need to know who asks. */
  async download(url: string): Promise<Response> {
    const headers = url.startsWith(`${this.address}/`) ? this.#credentials() : {}
    return this.#fetch(url, { headers, signal: AbortSignal.timeout(TRANSFER_LIMIT_MS) })
  }

  #credentials(): Readonly<Record<string, string>> {
    return this.#token ? { authorization: `Bearer ${this.#token}` } : {}
  }

  #send(method: string, path: string, body: unknown): Promise<unknown> {
    return this.#ask(path, { method, headers: { 'content-type': 'application/json' }, body: JSON.stringify(body) })
  }

  async #ask(
    path: string,
    { headers, ...init }: Omit<RequestInit, 'headers'> & { headers?: object } = {},
  ): Promise<unknown> {
    const response = await this.#fetch(`${this.address}/${path}`, {
      signal: AbortSignal.timeout(LIMIT_MS),
      ...init,
      headers: { ...headers, ...this.#credentials() },
      // What it says decides what is installed, so nobody else may say it.
      redirect: 'error',
    })
    const read = () => readBoundedText(response, MAX_ANSWER_BYTES, () => new SkillError('too-large'))
    if (response.ok) {
      const text = await read()
      return text ? JSON.parse(text) : undefined
    }
    if (response.status === 401 || response.status === 403) throw new SkillError('signed-out')
    if (response.status === 404 || response.status === 410) throw new SkillError('gone')
    const said = response.status < 500 && textOf(parseJsonRecord(await read())?.message)
    if (said) throw new SkillError('refused', undefined, said.slice(0, 500))
    throw new Error(`the skill hub answers HTTP ${response.status}`)
  }
}

const pathOf = (name: string, scope: HubScope, what = '') =>
  `skills/${encodeURIComponent(name)}${what}?${new URLSearchParams({ scope })}`

/** As the types of the app have it: what is missing has no key. */
function withoutMissing<T extends object>(value: T) {
  return Object.fromEntries(Object.entries(value).filter(([, one]) => one !== undefined)) as {
    [Key in keyof T as undefined extends T[Key] ? never : Key]: T[Key]
  } & { [Key in keyof T as undefined extends T[Key] ? Key : never]?: Exclude<T[Key], undefined> }
}
