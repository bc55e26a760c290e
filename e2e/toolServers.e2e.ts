import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js'
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js'
import { expect, test } from 'vitest'
import { startApp } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('an agent uses a server of tools that the user has added, after asking', async () => {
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
  expect(await dialog.getByRole('alert').count()).toBe(2)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/toolServerWrong.png` })
  await dialog.getByLabel('Name', { exact: true }).fill('clock')
  await dialog.getByLabel('Address').fill(address)
  await dialog.getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Check' }).click()
  await page.getByText('Does not answer').waitFor()
  await page.getByRole('button', { name: 'More about “clock”' }).click()
  await page.getByRole('menuitem', { name: 'Edit' }).click()
  await dialog.getByLabel('Token', { exact: true }).fill('the-token')
  await page.keyboard.press('Enter')
  await dialog.waitFor({ state: 'detached' })
  await page.getByRole('button', { name: 'Check' }).click()
  await page.getByText('Works: 1 tool').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/toolServers.png` })

  await page.evaluate((hash) => {
    location.hash = hash
  }, session)
  await say(page, 'what time is it?')
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click({ timeout: 60_000 })
  await page.getByText('Lunch time.').waitFor()
  foreign.closeAllConnections()
  foreign.close()
  await model.close()
})
