/*
 * Serves a small read-only skill catalogue over HTTP on the loopback interface, with no sign-in
 * and no scopes. Requests for categories, the list and sync are matched by their whole path; what
 * remains is taken as a request for one skill or its archive. Answers come from the caller's array
 * at the time of each request, so a test can add or change skills between two calls.
 */
import { createHash } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { type ZippedFile, zip } from '../testing'

export interface PublishedSkill {
  readonly name: string
  readonly latestVersion: string
  readonly files: readonly ZippedFile[]
  readonly displayName?: string
  readonly description?: string
  readonly authorName?: string
  readonly publishedAt?: string
  readonly downloads?: number
  readonly category?: string
  /** What the catalogue says of the archive when that isn't true. */
  readonly sha256?: string
}

/** A hub on this computer that has these skills. They can be changed while it runs. */
export async function startHub(skills: PublishedSkill[]) {
  const server = http.createServer(async (req, res) => {
    const url = new URL(req.url ?? '', 'http://hub')
    const answer = (body: unknown) => res.end(JSON.stringify(body))
    // In '/hub/skills/notes/archive' the name is the fourth piece, as the leading slash makes the
    // first one empty.
    const find = () => skills.find((skill) => url.pathname.split('/')[3] === skill.name)
    const about = ({ files: _, category: __, sha256: ___, ...skill }: PublishedSkill) => skill
    if (url.pathname === '/hub/categories') {
      const named = new Set(skills.flatMap(({ category }) => category ?? []))
      return answer({ categories: [...named].map((id) => ({ id, name: id })) })
    }
    if (url.pathname === '/hub/skills') {
      const { query = '', category, cursor = 0 } = Object.fromEntries(url.searchParams)
      const found = skills.filter((one) => one.name.includes(query) && (!category || one.category === category))
      // With cursor '20' the page is items 20 to 39, and a next cursor of '40' is named only if
      // more than 40 were found.
      const end = Number(cursor) + 20
      return answer({
        items: found.slice(end - 20, end).map(about),
        ...(found.length > end && { nextCursor: `${end}` }),
      })
    }
    // Must come before the lookup by name, which would answer 404 for it unless a skill were
    // called 'sync'.
    if (url.pathname === '/hub/skills/sync') {
      const chunks: Buffer[] = []
      for await (const chunk of req) chunks.push(chunk)
      const asked = JSON.parse(Buffer.concat(chunks).toString()).skills as readonly { readonly slug: string }[]
      return answer({ items: skills.filter(({ name }) => asked.some(({ slug }) => slug === name)).map(about) })
    }
    const skill = find()
    if (!skill) return void res.writeHead(404).end()
    const archive = zip(skill.files)
    if (url.pathname.endsWith('/archive')) return void res.end(archive)
    // A hash set on the skill replaces the real one, which lets a test announce an archive that
    // doesn't match.
    const { sha256 = createHash('sha256').update(archive).digest('hex') } = skill
    return answer({ skill: about(skill), archive: { url: `skills/${skill.name}/archive`, sha256 } })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/hub`,
    skills,
    close: () => server.close(),
  }
}
