/*
 * Connects agents to tool servers over HTTP and checks that a scripted tool call reaches them and
 * its result gets back to the model. The first test runs a small server in its own process and
 * adds it through the settings, with wrong entries and a missing token on the way. The second
 * starts an independent server and surrounds it with broken ones, to see that the three agents
 * still get their answer. The tool names in the scripts are made of the server's name and the
 * tool's, so the names given here must match them.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { expect, onTestFinished, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { freePort, pathWith, until } from './support/host'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('an agent uses a server of tools that the user has added, after asking', async () => {
  // Builds a new server and transport for each request. No session is kept between requests, so
  // nothing has to be remembered or cleared. Without the right token the answer is 401 before any
  // of this starts.
  const foreign = http.createServer(async (req, res) => {
    if (req.headers.authorization !== 'Bearer the-token') return void res.writeHead(401).end()
    const server = new McpServer({ name: 'foreign', version: '1' })
    server.registerTool('time', { description: 'Tells the time.' }, async () => ({
      content: [{ type: 'text', text: 'It is noon.' }],
    }))
    const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true })
    await server.connect(transport as Parameters<typeof server.connect>[0])
    await transport.handleRequest(req, res)
  })
  // Port 0 lets the system pick a free one, which can be read once the server listens.
  await new Promise<void>((resolve) => foreign.listen(0, '127.0.0.1', resolve))
  const address = `http://127.0.0.1:${(foreign.address() as AddressInfo).port}/mcp`
  const model = await modelServer([
    { toolResult: /noon/, answer: { text: 'Lunch time.' } },
    { user: 'what time', answer: { toolCalls: [{ name: 'mcp__clock__time', input: {} }] } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  const session = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=tools'
  })
  await page.getByRole('button', { name: 'Add server' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name', { exact: true }).fill('my clock')
  await dialog.getByLabel('Address').fill('127.0.0.1')
  await dialog.getByRole('button', { name: 'Save' }).click()
  // Two alerts, one for each field: the name has a space in it and the address has no scheme.
  await expect.poll(() => dialog.getByRole('alert').count()).toBe(2)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/toolServerWrong.png` })
  await dialog.getByLabel('Name', { exact: true }).fill('clock')
  await dialog.getByLabel('Address').fill(address)
  await dialog.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Check' }).click()
  // The address is right by now, but without the token the server replies 401, which counts as no
  // answer.
  await page.getByText('Does not answer').waitFor()
  await page.getByRole('button', { name: 'More about “clock”' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await dialog.getByLabel('Token', { exact: true }).fill('the-token')
  await page.keyboard.press('Enter')
  // The check must run with the saved token, so the dialog has to be gone first.
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Check' }).click()
  await page.getByText('Works: 1 tool').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/toolServers.png` })

  await openConversation(page, session)
  await say(page, 'what time is it?')
  // The scripted call waits for the user's consent. Without this click the tool would not run and
  // 'noon' would never reach the model.
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click({ timeout: 60_000 })
  await page.getByText('Lunch time.').waitFor()
  // `close` stops new connections but leaves busy ones open, so those are ended first.
  foreign.closeAllConnections()
  foreign.close()
  await model.close()
})

/** One that others have written. It runs until the test ends. */
async function startForeignServer(): Promise<string> {
  const port = await freePort()
  const program = 'agents/node_modules/@modelcontextprotocol/server-everything/dist/index.js'
  // `env` replaces the whole environment, so the server gets its port and nothing else from the
  // test.
  const server = spawn(process.execPath, [path.join(import.meta.dirname, program), 'streamableHttp'], {
    env: { PORT: String(port) },
    stdio: 'ignore',
  })
  // Registered before the wait below, so the process is ended even if it never answers.
  onTestFinished(() => void server.kill())
  const url = `http://127.0.0.1:${port}/mcp`
  // Any response will do, even an error status, because fetch rejects only when no response comes
  // at all.
  await until('the foreign server to answer', () =>
    fetch(url).then(
      () => true,
      () => false,
    ),
  )
  return url
}

test('all three agents use a foreign server, beside others that hang, are gone or never stop talking', async () => {
  const foreign = await startForeignServer()
  // Two kinds of trouble in one server. Any path but /endless is accepted and never answered;
  // /endless sends a body without end.
  const broken = http.createServer((req, res) => {
    if (req.url !== '/endless') return
    res.writeHead(200, { 'content-type': 'application/json' })
    // Writes blocks of 1 MiB until `write` reports a full buffer, and goes on at 'drain'. The loop
    // therefore gives the event loop back between bursts, and it ends when the other side hangs
    // up.
    const talk = () => {
      while (!res.destroyed && res.write('x'.repeat(1024 * 1024)));
    }
    res.on('drain', talk)
    talk()
  })
  broken.listen(0, '127.0.0.1')
  await once(broken, 'listening')
  const { port } = broken.address() as AddressInfo
  const home = freshHome()
  installPi(home)
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  // The project brings broken ones along, too, and the user has agreed to them.
  const programs = { missing: { command: 'no-such-program' }, quits: { command: 'false' } }
  // One program does not exist, and `false` ends at once with code 1, so neither can ever serve a
  // tool.
  fs.writeFileSync(path.join(workingDir, '.mcp.json'), JSON.stringify({ mcpServers: programs }))
  // Trust is stored by folder, so the key has to be the very path that the sessions work in.
  const trust = { [workingDir]: { hasTrustDialogAccepted: true } }
  fs.writeFileSync(path.join(home, '.claude.json'), JSON.stringify({ projects: trust }))
  const model = await modelServer([
    { toolResult: /Echo: .*three/, answer: { text: 'It came back.' } },
    {
      user: 'say it back',
      // Agents name the tool differently, so the name is taken from those the request offers, by
      // its ending. The fallback joins the name 'everything' from below with the tool's own.
      answer: ({ toolNames }) => {
        // Claude Code tells of tools only when they are looked for.
        const name = toolNames.find((one) => /echo$/.test(one)) ?? 'mcp__everything__echo'
        return { toolCalls: [{ name, input: { message: 'one two three' } }] }
      },
    },
  ])
  const env = { PATH: pathWith(path.dirname(codexProgram)) }
  const { page } = await startApp({ home, env })
  const providerId = await addProviderForAll(page, model)
  // The function runs in the page and can not see the variables of the test, so the addresses are
  // handed in as an argument. Nobody listens at the port of `gone`. The good server comes last,
  // behind the three that fail.
  await page.evaluate(
    async (addresses) => {
      const { toolServers } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      for (const [name, url] of Object.entries(addresses)) {
        await toolServers.create({ name, url, transport: 'http', headers: [] })
      }
    },
    {
      hangs: `http://127.0.0.1:${port}/silent`,
      gone: `http://127.0.0.1:${await freePort()}/`,
      endless: `http://127.0.0.1:${port}/endless`,
      everything: foreign,
    },
  )
  // One agent after the other, and `idle` lets each turn end before the next session begins.
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, 'say it back')
    await page.getByText('It came back.').waitFor({ timeout: 60_000 })
    await idle(page)
  }
  // The requests to /silent are still open and would never end by themselves.
  broken.closeAllConnections()
  broken.close()
  await model.close()
  // Three agents start.
}, 240_000)
