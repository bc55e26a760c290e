/*
 * Lets each kind of agent sign in on a local page where the user has to type the password. The
 * scripted model opens the page, types the name, hands over to the user and reads on once the page
 * has changed. The test plays the user, typing into the picture of the page that the app shows. At
 * the end the site must have received the password and no request to the model may contain it.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { say } from './support/conversation'
import { pathWith } from './support/host'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
const PASSWORD = 'correct-horse'
/**
 * The password field covers the page from 20% of its height to the bottom at full width, so a
 * click in the middle of the view lands in it. The title is the name by which the view is found.
 */
const FORM = `<!doctype html><title>Sign in</title><form action="/in" method="post">
  <label>Name <input name="name"></label> <button>Go</button>
  <input type="password" name="pw" aria-label="Password" style="position:fixed;left:0;top:20%;width:100%;height:80%;font-size:40px">
</form>`

test('an agent that meets a password waits until the user has typed it, and never sees it', async () => {
  const sent: string[] = []
  const site = http.createServer(async (request, response) => {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part as Buffer)
    const form = new URLSearchParams(Buffer.concat(parts).toString())
    // What the site received is the proof that the typing arrived.
    if (request.method === 'POST') sent.push(`${form.get('name')} ${form.get('pw')}`)
    response.setHeader('content-type', 'text/html')
    // Some pages say more than they should.
    response.end(request.method === 'POST' ? `<title>In</title><h1>Welcome, Ada (${form.get('pw')})</h1>` : FORM)
  })
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

  let tab = ''
  // Agents give the same tool different prefixes, so the name is looked up by its ending among
  // those offered in the request. If none fits, the full name is used.
  const call = ({ toolNames }: ScriptedRequest, tool: string, input: object) => {
    const name = toolNames.find((one) => one.endsWith(tool)) ?? `mcp__marnu_browser__${tool}`
    return { toolCalls: [{ name, input: { ...input } }] }
  }
  // The rules stand in reverse order of the steps, with the loose /ok/ after the more specific
  // results. The first request opens the page; its result names the handoff tool and the tab.
  // Typing the name gives ok, which leads to the handoff. That ends in page_moved_on, and reading
  // the page brings the welcome.
  const model = await modelServer([
    { toolResult: 'Welcome, Ada', answer: { text: 'You are signed in.' } },
    { toolResult: 'page_moved_on', answer: (request) => call(request, 'browser_read', { tab }) },
    {
      toolResult: /request_input_handoff/,
      answer: (request) => {
        // The backslashes are optional because the result may be JSON inside JSON: both
        // "targetId":"ab-1" and \"targetId\":\"ab-1\" give ab-1. The later rules use the same
        // variable, and each agent's round sets it anew.
        tab = /targetId\\*":\\*"([\w-]+)/.exec(request.toolResults.join())?.[1] ?? ''
        return call(request, 'browser_act', { tab, kind: 'type', query: { label: 'Name' }, text: 'Ada' })
      },
    },
    {
      toolResult: /ok/,
      answer: (request) => call(request, 'request_input_handoff', { tab, purpose: 'The password of Ada' }),
    },
    { user: 'sign me in', answer: (request) => call(request, 'browser_open', { url }) },
  ])

  const home = freshHome()
  installPi(home)
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  const env = { PATH: pathWith(path.dirname(codexProgram)) }
  const { page } = await startApp({ home, env })
  const providerId = await addProviderForAll(page, model)
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, folder, providerId, 'bypassPermissions')
    await say(page, 'sign me in')
    const question = page.getByRole('region', { name: 'The agent is waiting for you' })
    await question.getByText('The password of Ada').waitFor({ timeout: 60_000 })
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/handoff-${agentKind}-asks.png` })
    await question.getByRole('button', { name: 'Show the page' }).click()
    const view = page.getByRole('application', { name: 'Sign in' })
    // Its first picture has come.
    const hasPicture = () => view.locator('canvas').evaluate((canvas: HTMLCanvasElement) => canvas.width !== 300)
    await expect.poll(hasPicture, { timeout: 20_000 }).toBe(true)
    await view.click()
    await page.keyboard.type(PASSWORD)
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/handoff-${agentKind}-typed.png` })
    await page.keyboard.press('Enter')
    await page.getByRole('log').getByText('You are signed in.').waitFor({ timeout: 60_000 })
    expect(await question.count()).toBe(0)
    // Name and password come from the agent and the user but arrive in one form. splice empties
    // the list, so the next agent starts with none.
    expect(sent.splice(0), agentKind).toEqual([`Ada ${PASSWORD}`])
  }
  // The welcome page repeats the password and the agent reads that page, so this also covers what
  // the tools return.
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toContain(PASSWORD)
  await model.close()
  site.close()
}, 300_000)
