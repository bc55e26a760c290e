/*
 * Tests the sites of plug-ins through a real local server, first with plain HTTP requests and at
 * the end with a browser. One database and one set of test plug-ins serve the whole file, so each
 * test installs plug-ins under ids of its own. What the app was asked to show or open collects in
 * `ghosts.shown`, which the tests also share: media come as objects, links as strings.
 */
import { readFileSync, symlinkSync } from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { createTestDatabase, type TestDatabase } from '../../localDb/testing/testDatabase'
import { openTestGhosts } from '../testGhosts.testing'
import type { InstalledGhost } from '../types'

let database: TestDatabase
let ghosts: Awaited<ReturnType<typeof openTestGhosts>>

beforeAll(async () => {
  database = await createTestDatabase()
  ghosts = await openTestGhosts({ db: database.client })
})
afterAll(async () => {
  await ghosts.close()
  await database.close()
})

const hostOf = ({ key }: InstalledGhost) => new URL(ghosts.sites.originOf(key) ?? 'http://none').host

/** As a page of the plug-in, unless something else is said. */
async function ask(
  ghost: InstalledGhost,
  place: string,
  { method = 'GET', body = '', ...headers }: Readonly<Record<string, string>> = {},
) {
  // The request goes to the loopback address, and the `host` header alone picks the site. Headers
  // given by the caller come last, so a test can replace the host or the cookie.
  const host = hostOf(ghost)
  const cookie = `site=${ghosts.server.sites.ownCookie(host)?.value}`
  const answer = await new Promise<http.IncomingMessage>((resolve, reject) => {
    const options = { port: ghosts.server.port, host: '127.0.0.1', path: place, method }
    const request = http.request({ ...options, headers: { host, cookie, ...headers } }, resolve)
    request.on('error', reject).end(body)
  })
  return { status: answer.statusCode, headers: answer.headers, text: await text(answer) }
}

test('a site has the files of its package and nothing else, for its own pages alone', async () => {
  const files = {
    'panel.html': '<!DOCTYPE html>\n<p>panel',
    'a b/c.json': '{}',
    '.git/config': 'x',
    'media/own.svg': '<svg/>',
  }
  const [ghost, other] = [ghosts.install('files', files), ghosts.install('other', { 'panel.html': 'other' })]
  // Both links lead to things that exist, so the 404 below comes from the refusal to follow links
  // and not from a missing target.
  symlinkSync('/etc/passwd', path.join(ghost.dir, 'link.txt'))
  symlinkSync('/etc', path.join(ghost.dir, 'folder'))

  const panel = await ask(ghost, '/panel.html?view=1')
  // The script goes right behind the doctype, and the line break that followed it is kept.
  expect(panel.text).toBe('<!DOCTYPE html><script src="/marnu.js"></script>\n<p>panel')
  expect(panel.headers['content-security-policy']).toMatch(/default-src 'self'.*sandbox allow-scripts/)
  expect(await ask(ghost, '/a%20b/c.json')).toMatchObject({ status: 200, text: '{}' })
  expect(await ask(ghost, '/media/own.svg')).toMatchObject({
    status: 200,
    headers: { 'content-type': 'image/svg+xml' },
  })
  // Among these are a hidden folder, a file and a folder behind links, a plain folder, the bare
  // root, an encoded step to the parent and a null byte.
  for (const place of ['/.git/config', '/link.txt', '/folder/passwd', '/media', '/', '/..%2f1/panel.html', '/%00']) {
    expect((await ask(ghost, place)).status, place).toBe(404)
  }
  const cookieOfOther = `site=${ghosts.server.sites.ownCookie(hostOf(other))?.value}`
  // No cookie, the cookie of another plug-in's site, and a host that belongs to no site: each has
  // to be turned away before any file is looked up.
  const strangers: Readonly<Record<string, string>>[] = [
    { cookie: '' },
    { cookie: cookieOfOther },
    { host: 'x.localhost' },
  ]
  for (const headers of strangers) {
    expect((await ask(ghost, '/panel.html', headers)).status).toBe(403)
  }
})

test('what a plug-in keeps is one object of bounded size, and outlasts its versions', async () => {
  const ghost = ghosts.install('values', {})
  expect((await ask(ghost, '/kv')).text).toBe('{}')
  const put = (body: string) => ask(ghost, '/kv', { method: 'PUT', body })
  expect((await put('{"a":[1]}')).status).toBe(200)
  for (const body of ['[1]', '"text"', 'null', '{', '']) {
    expect(await put(body)).toMatchObject({ status: 400, text: expect.stringContaining('INVALID_VALUE') })
  }
  // Each `ä` takes two bytes in UTF-8, so this is about 1,200,000 bytes and over the limit of
  // 1,048,576, although it has fewer characters than that.
  expect((await put(JSON.stringify({ long: 'ä'.repeat(600_000) }))).status).toBe(413)
  // The same id installed again is a new revision with the same key, and the values are filed by
  // key.
  const next = ghosts.install('values', {})
  expect((await ask(next, '/kv')).text).toBe('{"a":[1]}')
})

test('a plug-in shows the pictures that are its own, and only a click makes one large', async () => {
  const [ghost, other] = [ghosts.install('painter', {}), ghosts.install('viewer', {})]
  const png = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex')
  const { url, path: file } = await ghosts.files.keep(png, 'image/png')
  const name = path.basename(file)
  // This one row both lists the picture in the gallery and gives the plug-in the right to show it.
  // The file name starts with the 64 digits of the hash.
  await database.client.exec(
    `INSERT INTO media_refs (id, hash, ref_kind, ref_id, label, created_at) VALUES ('1', ?, 'ghost-gallery', ?, 'A dot', 1)`,
    [name.slice(0, 64), ghost.key],
  )
  const origin = ghosts.sites.originOf(ghost.key)
  expect(JSON.parse((await ask(ghost, '/gallery')).text)).toEqual([
    { src: `${origin}/media/${name}`, caption: 'A dot' },
  ])
  // The range has to get through to the media store, which answers with a part.
  expect((await ask(ghost, `/media/${name}`, { range: 'bytes=0-3' })).status).toBe(206)
  expect((await ask(other, `/media/${name}`)).status).toBe(404)
  expect((await ask(other, '/gallery')).text).toBe('[]')

  const click = { 'sec-fetch-mode': 'navigate', 'sec-fetch-user': '?1' }
  // In turn: no click, a click in a plug-in that doesn't own the picture, a click that counts, and
  // a repeat within the second. All get 204, and only the third shows anything.
  for (const [from, headers] of [
    [ghost, {}],
    [other, click],
    [ghost, click],
    [ghost, click],
  ] as const) {
    expect((await ask(from, `/preview/${name}`, headers)).status).toBe(204)
  }
  expect(ghosts.shown).toEqual([expect.objectContaining({ ghostKey: ghost.key, url, kind: 'image', size: png.length })])
  expect(await ghosts.sites.mediaAt(`${origin}/media/${name}`)).toMatchObject({ url, path: file })
  expect(await ghosts.sites.mediaAt(`${ghosts.sites.originOf(other.key)}/media/${name}`)).toBeUndefined()
})

test('another version gets another site, and what pages have stored at the last one is cleared', async () => {
  const first = ghosts.install('moving', {})
  const host = hostOf(first)
  ghosts.install('moving', {})
  // `hostOf` looks the site up by key, so the old record leads to the host of the new version.
  expect(hostOf(first)).not.toBe(host)
  expect(readFileSync(path.join(ghosts.dir, 'hidden/ended-sites'), 'utf8')).toContain(`${host}\n`)
})

test('a click on a link to elsewhere asks the app to open it, and the page stays', async () => {
  const ghost = ghosts.install('linking', {
    'panel.html': `<!doctype html><a href="https://example.org/read?a=1">Read</a>
      <script>fetch('/open-link?url=https://example.org/sent'); marnu.kv.set({ from: 'panel' })</script>`,
  })
  const cookie = ghosts.server.sites.ownCookie(hostOf(ghost))
  // Plug-in origins have no port, so the browser is told to send port 80 of these hosts to the
  // port of the test server.
  const browser = await chromium.launch({
    executablePath: await browserProgram(process.env),
    args: [`--host-resolver-rules=MAP *.localhost:80 127.0.0.1:${ghosts.server.port}`],
  })
  const context = await browser.newContext()
  if (cookie) await context.addCookies([{ ...cookie, sameSite: 'Strict' }])
  const page = await context.newPage()
  const address = `${ghosts.sites.originOf(ghost.key)}/panel.html`
  // Waiting for a quiet network gives the script's own request time to arrive, so that the next
  // check means something.
  await page.goto(address, { waitUntil: 'networkidle' })
  expect(ghosts.shown).not.toContain('https://example.org/sent')
  // Emptied so that the list holds nothing but what the double click causes.
  ghosts.shown.length = 0
  // Two clicks in quick succession: the first opens the link, and the second falls within the
  // interval.
  await page.getByText('Read').dblclick()
  await expect.poll(() => ghosts.shown).toEqual(['https://example.org/read?a=1'])
  expect(page.url()).toBe(address)
  expect(await ghosts.sites.values.read(ghost.key)).toEqual({ from: 'panel' })
  expect(ghosts.shown).toHaveLength(1)
  await browser.close()
})
