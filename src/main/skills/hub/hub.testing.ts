/*
 * Serves a skill catalogue over HTTP on the loopback interface, out of the array that the caller
 * passes in and gets back. A request's path is cut into a kind, a name and a part, and the
 * branches are tried in order, with the lookup of a single skill last. To publish, an archive is
 * uploaded first and then quoted by its hash in a second request. Publishing changes the caller's
 * array in place and records the posted body, so both can be looked at from outside.
 */
import { createHash } from 'node:crypto'
import http, { type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { type ZippedFile, zip } from '../../foundation/zip'

export interface PublishedSkill {
  readonly name: string
  readonly latestVersion: string
  readonly files: readonly ZippedFile[]
  /** As somebody has uploaded it, in place of the files. */
  readonly archive?: Buffer
  readonly displayName?: string
  readonly description?: string
  readonly authorName?: string
  readonly publishedAt?: string
  readonly downloads?: number
  readonly category?: string
  /** What the catalogue says of the archive when that isn't true. */
  readonly sha256?: string
  /**
   * Without it the skill counts as 'market', which everybody sees; 'team' needs a member whose
   * kind is 'org'.
   */
  readonly catalogScope?: 'market' | 'team'
  readonly ownerType?: string
  /** Of whoever has published it. */
  readonly token?: string
  readonly moderationStatus?: string
  /** Why that is so. */
  readonly findings?: readonly string[]
}

interface Member {
  readonly name: string
  readonly membershipKind?: string
  readonly departments?: readonly { readonly id: string; readonly name: string }[]
}

/** A hub on this computer that has these skills, and knows these people by their tokens. Both can change while it runs. */
export async function startHub(skills: PublishedSkill[], members: Readonly<Record<string, Member>> = {}) {
  // Archives by the hash in the upload's path. A publication that quotes a hash not in here gets a
  // 400.
  const uploads = new Map<string, Buffer>()
  /** What was posted to publish something. */
  const published: Record<string, unknown>[] = []
  const server = http.createServer(async (req, res) => {
    const url = new URL(req.url ?? '', 'http://hub')
    // '/hub/skills/notes/scan' splits into '', 'hub', 'skills', 'notes' and 'scan'; the first two
    // are dropped.
    const [, , ...path] = url.pathname.split('/')
    const token = /^Bearer (.+)$/.exec(req.headers.authorization ?? '')?.[1]
    const member = token === undefined ? undefined : members[token]
    const answer = (body: unknown, status = 200) => res.writeHead(status).end(JSON.stringify(body))
    const { scope = 'market', query = '', category, cursor = 0, mine } = Object.fromEntries(url.searchParams)
    const scopeOf = ({ catalogScope = 'market' }: PublishedSkill) => catalogScope
    // Keeps the author's token out of the answer. Without the test for undefined, a skill with no
    // author would count as the caller's own when the caller has no token either.
    const about = ({
      files: _,
      archive: __,
      category: ___,
      sha256: ____,
      token: author,
      ...skill
    }: PublishedSkill) => ({
      ...skill,
      isMine: author !== undefined && author === token,
    })
    // The catalogue of an organisation is for its members.
    const visible = skills.filter((one) => scopeOf(one) === 'market' || member?.membershipKind === 'org')
    // A token that nobody has is refused on every path, while a request with none goes on to what
    // is public.
    if (token !== undefined && !member) return answer({}, 401)
    const [what, name, part] = path
    if (what === 'me') return member ? answer(member) : answer({}, 401)
    if (what === 'categories') {
      const named = new Set(skills.flatMap(({ category }) => category ?? []))
      return answer({ categories: [...named].map((id) => ({ id, name: id })) })
    }
    if (what === 'archives') {
      if (!member) return answer({}, 401)
      uploads.set(name ?? '', await readBody(req))
      return answer({})
    }
    if (what === 'skills' && !name && req.method === 'POST') {
      if (!member || !token) return answer({}, 401)
      const asked = JSON.parse((await readBody(req)).toString())
      const archive = uploads.get(asked.archive.sha256)
      if (!archive) return answer({ message: 'There is no such archive.' }, 400)
      if (/password/.test(asked.description)) return answer({ message: 'It names a password.' }, 422)
      published.push(asked)
      const catalogScope = asked.visibility === 'DEPARTMENT_SCOPED' ? 'team' : 'market'
      // It is -1 when this caller has none of that name. Then the spread below adds nothing and a
      // new entry is made, even if somebody else has the name.
      const before = skills.findIndex((one) => one.name === asked.name && one.token === token)
      // Later spreads win over the former entry. The scope is set at the first publication only,
      // so a skill that began as 'team' stays there whatever a later request asks.
      const skill: PublishedSkill = {
        ...skills[before],
        ...{
          name: asked.name,
          latestVersion: asked.version,
          displayName: asked.displayName,
          description: asked.description,
        },
        ...{ files: [], archive, token, authorName: member.name, moderationStatus: 'machine_reviewing' },
        ...(before < 0 && { catalogScope }),
      }
      if (before < 0) skills.push(skill)
      else skills[before] = skill
      return answer(about(skill))
    }
    if (what === 'skills' && !name) {
      const found = visible.filter(
        (one) =>
          one.name.includes(query) &&
          (!category || one.category === category) &&
          (mine ? one.token === token : scopeOf(one) === scope),
      )
      // Pages of 20: cursor '20' makes the end 40, gives items 20 to 39, and names a next cursor
      // only if more than 40 were found.
      const end = Number(cursor) + 20
      return answer({
        items: found.slice(end - 20, end).map(about),
        ...(found.length > end && { nextCursor: `${end}` }),
      })
    }
    // Has to come before the lookup below, which would take 'sync' for the name of a skill.
    if (name === 'sync') {
      const asked: readonly { slug: string; catalogScope: string }[] = JSON.parse(
        (await readBody(req)).toString(),
      ).skills
      const isAsked = (one: PublishedSkill) =>
        asked.some(({ slug, catalogScope }) => slug === one.name && catalogScope === scopeOf(one))
      return answer({ items: visible.filter(isAsked).map(about) })
    }
    const skill = visible.find((one) => one.name === name && scopeOf(one) === scope)
    if (!skill) return answer({}, 404)
    if (part === 'scan') {
      const { moderationStatus: status = 'published', findings = [] } = skill
      return answer({ status, gates: [{ name: 'review', issues: findings.map((message) => ({ message })) }] })
    }
    // An uploaded archive goes before the files. These are zipped anew for the details and for the
    // download, so the hash told in one fits the other only if the bytes come out the same.
    const archive = skill.archive ?? (await zip(skill.files))
    if (part === 'archive') return res.end(archive)
    const { sha256 = createHash('sha256').update(archive).digest('hex') } = skill
    answer({ skill: about(skill), archive: { url: `skills/${name}/archive?scope=${scope}`, sha256 } })
  })
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/hub`,
    skills,
    published,
    close: () => server.close(),
  }
}

async function readBody(req: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  for await (const chunk of req) chunks.push(chunk)
  return Buffer.concat(chunks)
}
