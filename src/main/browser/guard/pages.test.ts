import { mkdtemp, rm } from 'node:fs/promises'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { type BrowserContext, chromium, type Page } from 'playwright-core'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { findBrowser } from '../../../shell/findBrowser'
import type { LookupAll } from '../../foundation/addresses'
import { createHostTexts } from '../../foundation/hostTexts'
import { heldBackTexts } from './heldBackPage'
import { guardPages, type PageGuard } from './pages'

const ADDRESSES: Readonly<Record<string, string>> = {
  'public.test': '8.8.8.8',
  'router.test': '192.168.0.1',
  'app.test': '127.0.0.1',
  'keys.test': '169.254.169.254',
  'turned.test': '8.8.8.8',
}
const lookupFn: LookupAll = async (hostname) => [{ address: ADDRESSES[hostname] ?? '127.0.0.1', family: 4 }]

let profile: string
let context: BrowserContext
let guard: PageGuard
let port: number
/** What is reached here counts as public to the browser. */
let publicPort: number
/** What the sites were asked for. */
const asked: string[] = []
const answer: http.RequestListener = (request, response) => {
  const url = new URL(request.url ?? '', 'http://site')
  if (url.pathname !== '/favicon.ico') asked.push(`${request.headers.host?.replace(/:.*/, '')}${url.pathname}`)
  const to = url.searchParams.get('to')
  if (url.pathname === '/led') return response.writeHead(302, { location: to ?? '/' }).end()
  response.setHeader('content-type', 'text/html')
  if (url.pathname === '/silent') response.setHeader('referrer-policy', 'no-referrer')
  response.end(`<title>${url.pathname}</title>
<a id="here" href="${to}">here</a><a id="there" href="${to}" target="_blank" rel="noopener">there</a>
${url.pathname === '/frame' ? `<iframe src="${to}"></iframe>` : ''}`)
}
const sites = [http.createServer(answer), http.createServer(answer)]

beforeAll(async () => {
  const listen = (site: http.Server) =>
    new Promise<number>((resolve) => {
      site.listen(0, '127.0.0.1', () => resolve((site.address() as AddressInfo).port))
    })
  const [first = 0, second = 0] = await Promise.all(sites.map(listen))
  port = first
  publicPort = second
  profile = await mkdtemp(path.join(os.tmpdir(), 'marnu-guard-'))
  context = await chromium.launchPersistentContext(profile, {
    executablePath: (await findBrowser()) ?? '',
    chromiumSandbox: process.getuid?.() !== 0,
    args: ['--host-resolver-rules=MAP *.test 127.0.0.1', `--ip-address-space-overrides=127.0.0.1:${publicPort}=public`],
  })
  guard = await guardPages(context, { texts: heldBackTexts(createHostTexts().t), lookupFn })
}, 30_000)
afterAll(async () => {
  await context.close()
  for (const site of sites) site.close()
  await rm(profile, { recursive: true, force: true })
})
afterEach(async () => {
  await Promise.all(
    context
      .pages()
      .slice(1)
      .map((page) => page.close()),
  )
  asked.length = 0
})

const at = (host: string, place = '/', to?: string) =>
  `http://${host}.test:${host === 'public' ? publicPort : port}${place}${to ? `?to=${encodeURIComponent(to)}` : ''}`

async function open(url: string, page?: Page): Promise<Page> {
  const opened = page ?? (await context.newPage())
  await guard.named(url, () => opened.goto(url))
  return opened
}

test.each([
  ['a link', () => at('public', '/', at('router', '/admin')), '#here'],
  ['a link that tells nobody where it stands', () => at('public', '/silent', at('router', '/admin')), '#here'],
  ['a link into a new tab', () => at('public', '/silent', at('router', '/admin')), '#there'],
  ['a redirect', () => at('public', '/led', at('router', '/admin')), undefined],
])('%s of a public page reaches no private address, until somebody opens it knowingly', async (_, url, link) => {
  let page = await open(url())
  if (link) {
    const next = link === '#there' ? context.waitForEvent('page') : page.waitForURL(/held-back/)
    await page.click(link)
    page = (await next) ?? page
  }
  await page.waitForURL(/held-back/)
  expect(await page.title()).toBe(`Not opened: router.test:${port}`)
  expect(asked).not.toContain('router.test/admin')
  await page.getByRole('link').click()
  await page.waitForURL(at('router', '/admin'))
})

test('private pages that were named open, lead on to others, and can be returned to by a public one', async () => {
  // Where a site lets people sign in, its page leads away and back.
  const page = await open(at('app', '/start', at('router', '/led', at('public', '/signIn', at('app', '/done')))))
  for (const place of ['/signIn', '/done']) {
    await page.click('#here')
    await page.waitForURL((url) => url.pathname === place)
  }
  await page.goBack()
  await page.goBack()
  expect(new URL(page.url()).pathname).toBe('/start')
  const other = await open(at('public', '/', at('app', '/done')))
  await other.click('#here')
  await other.waitForURL(/held-back/)
})

test('what hands out the keys of cloud servers never opens', async () => {
  for (const url of [at('keys', '/keys'), at('app', '/led', at('keys', '/keys')), 'http://[::ffff:169.254.169.254]/']) {
    const page = await open(url)
    expect(page.url()).toMatch(/held-back/)
    expect(await page.getByRole('link').count()).toBe(0)
  }
  expect(asked).not.toContain('keys.test/keys')
})

test('a public page shows no private one within itself, and cannot stand in for the explanation', async () => {
  const page = await open(at('public', '/frame', at('router', '/admin')))
  expect(asked).toEqual(['public.test/frame'])
  await open(`https://held-back.marnu.invalid/?address=${encodeURIComponent('javascript:alert(1)')}`, page).catch(
    () => {},
  )
  expect(await page.getByRole('link').count()).toBe(0)
  await open(at('app', '/frame', at('router', '/admin')))
  expect(asked).toContain('router.test/admin')
})

test('a name that turns to a private address once it was looked at shows nothing', async () => {
  await expect(open(at('turned', '/admin'))).rejects.toThrow('ERR_BLOCKED_BY_CLIENT')
})
