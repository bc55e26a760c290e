/*
 * Tests two ways in which an agent gets at web pages: a browser of its own that carries copied
 * logins of the user, and the browser that the user has open. openByUser first plays the user,
 * with a small local site and a profile in a fresh home, and the app is then started on that same
 * home. A scripted model calls the browser tools, and its final answer comes only if the tool
 * result holds the expected text. The first test also checks which processes and folders remain
 * after the app was killed.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { chromium } from 'playwright-core'
import { expect, test } from 'vitest'
import { browserProgram } from '../src/shell/findBrowser'
import { freshHome, startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

test('an agent browses in a window of its own with the logins of the user, of which a kill leaves no half', async () => {
  // The site greets by cookie: without one "Hello stranger", with "who=Ada" it says "Hello Ada".
  // Max-Age makes the cookie outlive the browser's session, so it is there to be copied.
  const site = http.createServer(({ headers }, response) => {
    response.setHeader('set-cookie', 'who=Ada; Max-Age=9999').setHeader('content-type', 'text/html')
    response.end(`<h1>Hello ${headers.cookie?.replace('who=', '') ?? 'stranger'}</h1>`)
  })
  const { home, url, user } = await openByUser(site)
  // Closed before the app starts, so that the profile with its cookie is complete on the disk.
  await user.close()

  // The talk runs from the bottom up: the message opens the page, the result with a targetId leads
  // to reading the tab, and the greeting in that result leads to the final words. That text in the
  // window thus proves that the cookie came along.
  const model = await modelServer([
    { toolResult: 'Hello Ada', answer: { text: 'You are signed in.' } },
    { toolResult: 'targetId', answer: tool('browser_read', { tab: 't1' }) },
    { user: 'my mail', times: 1, answer: tool('browser_open', { url }) },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  const inUse = await app.page.evaluate(async () => {
    const { agentBrowser, inUse } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const before = await inUse.get()
    await agentBrowser.setKind({ kind: 'external' })
    await agentBrowser.setUseRealProfile({ enabled: true })
    return [before.computer, (await inUse.get()).computer]
  })
  expect(inUse).toEqual([false, true])
  await say(app.page, 'Read my mail')
  await app.page.getByText('You are signed in.').waitFor({ timeout: 100_000 })

  const copy = findFolder(app.dataDir, 'copied-logins')
  expect(processesOf(copy)).not.toEqual([])
  // Stands for a copy that was broken off. After the kill, the next start has to remove it and end
  // the browser that still ran on the finished copy.
  fs.mkdirSync(`${copy}.half`)
  await app.kill()
  const again = await startApp({ home })
  await until('order', async () => !fs.existsSync(`${copy}.half`))
  expect(processesOf(copy)).toEqual([])
  await again.page.evaluate(() =>
    (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.agentBrowser.setUseRealProfile({ enabled: false }),
  )
  // Looked at without waiting: the copy has to be gone by the time the call that turns the setting
  // off has returned.
  expect(fs.existsSync(copy)).toBe(false)
  await model.close()
  site.close()
}, 180_000)

test('an agent works in the browser that the user has open, once the user has let it in', async () => {
  const site = http.createServer((_, response) => {
    // Pressing Enter puts the wish into the title, which makes the user's own doing visible in a
    // list of tabs.
    response.setHeader('content-type', 'text/html').end(`<title>Wishes</title>
<input aria-label="Wish" onkeydown="if (event.key === 'Enter') document.title = 'Wished: ' + this.value">`)
  })
  // With port 0 the browser opens its debugging interface on a free port of its choice.
  const { home, user, page: wishes } = await openByUser(site, ['--remote-debugging-port=0'])

  // The same tool is called for both messages. Its first result is a refusal; its second, after
  // the permission, holds the changed title.
  const model = await modelServer([
    { toolResult: 'has not let agents into', answer: { text: 'You have not let me in.' } },
    { toolResult: 'Wished: a bicycle', answer: { text: 'It is wished.' } },
    { user: 'wish', times: 2, answer: tool('browser_tabs', { ofUser: true }) },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'Make a wish')
  await app.page.getByText('You have not let me in.').waitFor({ timeout: 100_000 })
  await app.page.evaluate(() =>
    (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.agentBrowser.setUserBrowser({
      ...{ enabled: true, address: '' },
    }),
  )
  await wishes.getByLabel('Wish').fill('a bicycle')
  await wishes.getByLabel('Wish').press('Enter')
  await say(app.page, 'Look at my wish')
  await app.page.getByText('It is wished.').waitFor({ timeout: 100_000 })
  await app.kill()
  // Killing the app must not take the user's browser with it. Its page still answers and keeps its
  // title.
  expect(await wishes.title()).toBe('Wished: a bicycle')
  await user.close()
  await model.close()
  site.close()
}, 240_000)

/** A site in the browser of a user who has yet to open the app. */
async function openByUser(site: http.Server, args: string[] = []) {
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const url = `http://localhost:${(site.address() as AddressInfo).port}/`
  const home = freshHome()
  // This is where Chromium on Linux keeps its usual profile below a home, so the app meets it as
  // the user's real one.
  const user = await chromium.launchPersistentContext(path.join(home, '.config/chromium'), {
    executablePath: await browserProgram(process.env),
    chromiumSandbox: process.getuid?.() !== 0,
    args,
  })
  const page = await user.newPage()
  await page.goto(url)
  return { home, url, user, page }
}

/**
 * Puts the server's prefix before the tool's name: browser_open becomes
 * mcp__marnu_browser__browser_open.
 */
const tool = (name: string, input: Readonly<Record<string, unknown>>) => ({
  toolCalls: [{ name: `mcp__marnu_browser__${name}`, input }],
})

function findFolder(root: string, name: string): string {
  const found = fs.readdirSync(root, { recursive: true, encoding: 'utf8' }).find((file) => path.basename(file) === name)
  // If nothing is found, the path ends in a name such as "no copied-logins", so that a failing
  // check says what was missing.
  return path.join(root, found ?? `no ${name}`)
}

/** Browsers that run on this profile. */
const processesOf = (profile: string): readonly string[] =>
  fs.readdirSync('/proc').filter((pid) => {
    try {
      return (
        /^\d+$/.test(pid) && fs.readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(`--user-data-dir=${profile}\0`)
      )
    } catch {
      return false // it has ended meanwhile
    }
  })
