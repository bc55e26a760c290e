/*
 * Drives `createUserBrowser` against a real headless browser that runs as a separate process with
 * its own profile, as a user's would, and a small local site. `ask` sends requests the way an
 * agent does, while Playwright connects to the same browser to type as the person. The tests share
 * the browser, the site and `isAllowed`, and run in order: the last one withdraws the permission
 * for good, so others belong before it.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { browserProgram } from '../../../shell/findBrowser'
import { makeTestDir } from '../../foundation/testProcesses'
import { silentLogger } from '../../sessions/records.testing'
import type { BrowserRuntimeRequest } from '../types'
import { createUserBrowser } from './index'

/**
 * Controls write their effect into the title, which the tests read back through `tabs`. `PORT` is
 * filled in when the page is served.
 */
const PAGE = `<title>Mail</title><h1>Hello Ada</h1>
<input aria-label="Search" oninput="document.title = 'Mail: ' + this.value">
<input type="file" aria-label="Photo" onchange="document.title = this.files[0].name">
<button onclick="document.title = 'sent'">Send</button>
<button onclick="alert('Sure?')">Delete</button>
<a href="/next">Next</a><a href="http://router.test:PORT/">Router</a>
<form><input type="password" aria-label="Password"><input autocomplete="one-time-code" aria-label="Code"></form>
<iframe srcdoc="<input type=password aria-label='Inner password' value=''>"></iframe>`

/** Notes how the code was shown in between. */
const WATCH_CODE = `{
  const code = document.forms[0].elements[1]
  globalThis.covers = []
  const note = () => covers.push(getComputedStyle(code).webkitTextSecurity)
  new MutationObserver(note).observe(code, { attributeFilter: ['style'] })
}`

const dir = makeTestDir()
const profile = path.join(dir, 'profile')
let user: ChildProcess
let site: http.Server
let url: string
/**
 * Read through a callback on each request, so changing it takes effect at once.
 */
let isAllowed = true
const browser = createUserBrowser({
  isAllowed: () => isAllowed,
  find: async () => ({ userDataDir: profile }),
  lookupFn: async (name) => [{ address: name === 'public.test' ? '8.8.8.8' : '192.168.0.1', family: 4 }],
  ...{ log: silentLogger, filesDir: path.join(dir, 'files'), attachedDir: () => path.join(dir, 'attached') },
})

beforeAll(async () => {
  site = http.createServer(({ url: place }, response) => {
    // The port is known only after `listen`; `url` is set by the time a request arrives.
    const page = PAGE.replace('PORT', new URL(url).port)
    response.setHeader('content-type', 'text/html').end(place === '/next' ? '<h1>The next one</h1>' : page)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const args = [
    '--headless=new',
    '--remote-debugging-port=0',
    `--user-data-dir=${profile}`,
    '--no-first-run',
    '--host-resolver-rules=MAP *.test 127.0.0.1',
  ]
  // Chromium doesn't start as root with its sandbox on.
  const sandbox = process.getuid?.() === 0 ? ['--no-sandbox'] : []
  user = spawn(await browserProgram(process.env), [...args, ...sandbox, url], { stdio: 'ignore' })
  // The browser writes this file once its debugging port is open; before that there is nothing to
  // attach to.
  while (!fs.existsSync(path.join(profile, 'DevToolsActivePort'))) await wait(50)
}, 60_000)
afterAll(async () => {
  await browser.dispose()
  // A null exit code means that the process still runs: `dispose` must let go of the user's
  // browser without closing it. This has to be asked before `kill`.
  expect(user.exitCode).toBeNull()
  user.kill()
  site.close()
})

async function ask(request: BrowserRuntimeRequest): Promise<Readonly<Record<string, unknown>>> {
  // A failed call comes back as a result. Throwing its message lets the tests match it with
  // `rejects`.
  const result = await browser.call(request, { sessionId: 's', workingDir: dir })
  if (!result.ok) throw new Error(result.message)
  return result.data
}
const act = (targetId: string, request: object) => ask({ action: 'act', targetId, request })
const titleOf = async (targetId: string) => {
  const { tabs } = (await ask({ action: 'tabs' })) as { tabs: { targetId: string; title: string }[] }
  return tabs.find((tab) => tab.targetId === targetId)?.title
}
async function read(targetId: string) {
  const text = String((await ask({ action: 'snapshot', targetId })).snapshot)
  // Finds the ref right behind a quoted name, as in `"Send" [ref=...]`. A missing name gives `no
  // Send`, so the later failure says what was sought.
  return { text, ref: (name: string) => new RegExp(`"${name}" \\[ref=([\\w-]+)\\]`).exec(text)?.[1] ?? `no ${name}` }
}

test('an agent reads the page that the user has open, and acts there', async () => {
  const { tabs } = (await ask({ action: 'tabs' })) as { tabs: { targetId: string; url: string }[] }
  const tab = tabs.find((one) => one.url === url)?.targetId ?? ''
  const page = await read(tab)
  expect(page.text).toContain('heading "Hello Ada"')
  const about = await ask({ action: 'describe', targetId: tab, request: { kind: 'click', ref: page.ref('Send') } })
  expect(about).toEqual({ url, request: { kind: 'click', ref: 'button Send' } })
  await act(tab, { kind: 'type', ref: page.ref('Search'), text: 'Bob' })
  expect(await titleOf(tab)).toBe('Mail: Bob')
  // The file lies in the caller's working directory and may be uploaded; `/etc/passwd` lies
  // outside the caller's folders.
  fs.writeFileSync(path.join(dir, 'cat.png'), 'cat')
  await act(tab, { kind: 'upload', ref: page.ref('Photo'), paths: ['cat.png'] })
  expect(await titleOf(tab)).toBe('cat.png')
  await expect(act(tab, { kind: 'upload', ref: page.ref('Photo'), paths: ['/etc/passwd'] })).rejects.toThrow(
    'stay within',
  )
  // The alert keeps the click from finishing, so the act answers with the pending dialog. It must
  // be settled before the next script, which wouldn't end while the box is open.
  expect(await act(tab, { kind: 'click', ref: page.ref('Delete') })).toMatchObject({
    ...{ blockedByDialog: true, browserState: { pending: [{ type: 'alert', message: 'Sure?' }] } },
  })
  await ask({ action: 'dialog', targetId: tab, accept: true })
  expect(await act(tab, { kind: 'evaluate', fn: '() => 6 * 7' })).toEqual({ result: 42 })
  await act(tab, { kind: 'click', ref: page.ref('Next') })
  await act(tab, { kind: 'wait', text: 'The next one', url: '*/next' })
  // The tab now shows the next page, where this text doesn't occur, so the wait can only run out.
  await expect(act(tab, { kind: 'wait', text: 'Hello', timeoutMs: 1 })).rejects.toThrow(
    'Timed out waiting for condition',
  )
}, 60_000)

test('what the user types into password and code fields stays theirs', async () => {
  const { targetId: tab } = (await ask({ action: 'open', url })) as { targetId: string }
  expect(await ask({ action: 'secretFields', targetId: tab })).toMatchObject({ password: true, code: true })
  const [port] = fs.readFileSync(path.join(profile, 'DevToolsActivePort'), 'utf8').split('\n')
  // A second connection to the same browser: what it fills in was never typed by an agent, so it
  // counts as the person's.
  const hands = await chromium.connectOverCDP(`http://127.0.0.1:${port}`)
  const page = hands
    .contexts()[0]
    ?.pages()
    .findLast((one) => one.url() === url)
  await page?.getByLabel('Code').fill('493027')
  // The same digits in an ordinary field. They are remembered as a secret because of the code
  // field, and must vanish from the snapshot here too.
  await page?.getByLabel('Search').fill('493027')
  expect((await read(tab)).text).not.toContain('493027')
  expect((await read(tab)).text).toContain('"Code" [ref=')
  await page?.evaluate(WATCH_CODE)
  expect(await ask({ action: 'screenshot', targetId: tab })).toMatchObject({ mimeType: 'image/jpeg' })
  // Two style changes are noted: covered for the picture, then bare again.
  expect(await page?.evaluate('covers')).toEqual(['disc', 'none'])
  // A script could read the typed code, and a selector on `value` could tell something about it,
  // so all three forms are refused.
  for (const request of [
    { kind: 'evaluate', fn: '1' },
    { kind: 'wait', fn: '() => true' },
    { kind: 'wait', selector: 'input[value^="c"]' },
  ]) {
    await expect(act(tab, request)).rejects.toThrow('The owner just entered a password')
  }
  // A new document has none of the typed secrets, so scripts may run again.
  await ask({ action: 'navigate', targetId: tab, url: `${url}next` })
  expect(await act(tab, { kind: 'evaluate', fn: '1' })).toEqual({ result: 1 })
  await hands.close()
}, 60_000)

test('a public page leads agents to no address of the own network', async () => {
  const { port } = new URL(url)
  const { targetId: tab } = (await ask({ action: 'open', url: `http://public.test:${port}/` })) as { targetId: string }
  const page = await read(tab)
  // The click itself happens; the check afterwards refuses the address and notes its origin, which
  // is why the next read fails too.
  await expect(act(tab, { kind: 'click', ref: page.ref('Router') })).rejects.toThrow('leads to a private address')
  await expect(read(tab)).rejects.toThrow('where pages may not lead')
  // Naming the private address outright is allowed, unlike being led there by a public page, and
  // it lifts the refusal from the tab.
  await ask({ action: 'navigate', targetId: tab, url: `http://router.test:${port}/` })
  expect((await read(tab)).text).toContain('Hello Ada')
  // A link-local address is refused even when named outright.
  await expect(ask({ action: 'open', url: 'http://169.254.169.254/' })).rejects.toThrow('It never opens')
}, 60_000)

test('nobody gets in once the user has switched it off', async () => {
  isAllowed = false
  // Ends the session; the next request then meets the permission check before any browser is
  // sought.
  await browser.leave()
  await expect(ask({ action: 'tabs' })).rejects.toThrow('has not let agents into')
})
