import type { HubCategory, HubPage, HubQuery, HubSkill } from '@marnu/maker-shared/channels'
import { isSkillName } from '@marnu/maker-shared/skillNames'
import { z } from 'zod'
import { SkillError } from '../refusal'

const LIMIT_MS = 20_000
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
  })
  .transform(({ name, displayName, ...skill }) => withoutMissing({ ...skill, name, displayName: displayName || name }))

/** One that can't be read hides no other. */
const skillList = z.array(z.unknown()).transform((found) =>
  found.flatMap((one): readonly HubSkill[] => {
    const { data } = skillSchema.safeParse(one)
    return data ? [data] : []
  }),
)

const pageSchema = z.object({ items: skillList, nextCursor: z.string().min(1).optional().catch(undefined) })
const categorySchema = z.object({ categories: z.array(z.object({ id: z.string().min(1), name: z.string().min(1) })) })
const infoSchema = z.object({
  skill: skillSchema,
  archive: z.object({ url: z.string().min(1), sha256: z.string().regex(/^[0-9a-f]{64}$/i) }),
})

export interface HubInfo {
  readonly skill: HubSkill
  readonly archive: { readonly url: string; readonly sha256: string }
}

/**
 * Asks a hub what it has. It answers in JSON below its address: "skills" lists them, by "query", "category" and "cursor";
 * "skills/<name>" tells of one, with the address and the SHA-256 of its archive; "skills/sync" takes names and tells of each
 * that it knows; "categories" lists these.
 */
export class HubCatalogue {
  readonly address: string
  readonly #fetch: typeof globalThis.fetch

  constructor(address: string, fetch: typeof globalThis.fetch) {
    this.address = address
    this.#fetch = fetch
  }

  async list({ query, category, cursor }: HubQuery): Promise<HubPage> {
    const asked = new URLSearchParams({ query, ...(category && { category }), ...(cursor && { cursor }) })
    const { items, nextCursor } = pageSchema.parse(await this.#ask(`skills?${asked}`))
    return { ok: true, skills: items, ...(nextCursor && { nextCursor }) }
  }

  async listCategories(): Promise<readonly HubCategory[]> {
    return categorySchema.parse(await this.#ask('categories')).categories
  }

  async find(names: readonly string[]): Promise<readonly HubSkill[]> {
    const body = JSON.stringify({ skills: names.map((slug) => ({ slug })) })
    const headers = { 'content-type': 'application/json' }
    return pageSchema.parse(await this.#ask('skills/sync', { method: 'POST', headers, body })).items
  }

  async info(name: string): Promise<HubInfo> {
    const { skill, archive } = infoSchema.parse(await this.#ask(`skills/${encodeURIComponent(name)}`))
    const url = new URL(archive.url, `${this.address}/`)
    return { skill, archive: { url: url.href, sha256: archive.sha256.toLowerCase() } }
  }

  async #ask(path: string, init: RequestInit = {}): Promise<unknown> {
    const signal = AbortSignal.timeout(LIMIT_MS)
    // What it says decides what is installed, so nobody else may say it.
    const response = await this.#fetch(`${this.address}/${path}`, { ...init, signal, redirect: 'error' })
    if (response.status === 404 || response.status === 410) throw new SkillError('gone')
    if (!response.ok) throw new Error(`the skill hub answers HTTP ${response.status}`)
    return JSON.parse(Buffer.concat(await readBounded(response, MAX_ANSWER_BYTES)).toString('utf8'))
  }
}

export async function readBounded(response: Response, limit: number): Promise<readonly Uint8Array[]> {
  const chunks: Uint8Array[] = []
  let size = 0
  for await (const chunk of response.body ?? []) {
    size += chunk.byteLength
    if (size > limit) throw new SkillError('too-large')
    chunks.push(chunk)
  }
  return chunks
}

/** As the types of the app have it: what is missing has no key. */
function withoutMissing<T extends object>(value: T) {
  return Object.fromEntries(Object.entries(value).filter(([, one]) => one !== undefined)) as {
    [Key in keyof T as undefined extends T[Key] ? never : Key]: T[Key]
  } & { [Key in keyof T as undefined extends T[Key] ? Key : never]?: Exclude<T[Key], undefined> }
}
