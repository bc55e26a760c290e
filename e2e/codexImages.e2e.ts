/*
 * Checks that Codex can have images made by a custom provider which is marked as able to do so. A
 * small HTTP server stands in front of the scripted model: it answers image requests itself and
 * passes the other ones on. The prompt travels from the scripted tool call through Codex to that
 * server, which records it, and the picture comes back to the page.
 */
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { text as readText } from 'node:stream/consumers'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { type ModelServer, modelServer } from './support/modelServer'
import { chooseFolder } from './support/window'

const env = { PATH: pathWith(path.dirname(codexProgram)) }
const PNG = 'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

/** A provider that makes images beside what its models say. */
async function startProvider(model: ModelServer) {
  // The handler goes on filling this same array after it has been returned, so the test can read
  // it once the turn is over.
  const wishes: unknown[] = []
  const server = http.createServer(async (req, res) => {
    const body = await readText(req)
    // Comparing only the end of the path leaves the base address free, so `/v1/images/generations`
    // matches too.
    if (req.url?.endsWith('/images/generations')) {
      wishes.push(JSON.parse(body).prompt)
      return res
        .writeHead(200, { 'content-type': 'application/json' })
        .end(`{"created":1,"data":[{"b64_json":"${PNG}"}]}`)
    }
    // Passes the path and body on and hands back the status, content type and body. The answer is
    // read in full before it is sent, so a streamed answer arrives here in one piece.
    const answer = await fetch(`${model.url}${req.url}`, { method: 'POST', body })
    res.writeHead(answer.status, { 'content-type': answer.headers.get('content-type') ?? '' })
    res.end(await answer.text())
  })
  // Port 0 lets the system pick a free one. The number is known only once the server listens, so
  // address() has to be read after this wait.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // Runs when the test fails as well. close() only stops new connections, and
  // closeAllConnections() ends the ones that are still open.
  onTestFinished(async () => {
    server.close()
    server.closeAllConnections()
    await model.close()
  })
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, wishes }
}

test('Codex makes images with a provider of which the user says that it can', async () => {
  const model = await modelServer([
    { toolResult: /^/, answer: { text: 'There it is.' } },
    { user: 'draw', answer: { toolCalls: [{ name: 'image_gen__imagegen', input: { prompt: 'a boat' } }] } },
  ])
  const { url, wishes } = await startProvider(model)
  const app = await startApp({ env })
  const { page } = app
  await page.evaluate(async (address) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const models = [{ id: 'scripted-model', name: 'Scripted model', contextWindow: 200_000 }]
    const runtime = { baseUrl: address, wireProtocol: 'anthropic-messages' as const, models }
    // Codex gets the address with /v1 and the image flag, while the other agent gets the bare
    // address. Both end up at the same server.
    const codex = { baseUrl: `${address}/v1`, models, supportsImageGeneration: true }
    await maker.saveCustomProvider({
      provider: { id: 'own', name: 'Own', auth: { method: 'apiKey' }, runtimes: { 'claude-code': runtime, codex } },
      apiKeys: { 'claude-code': 'dummy-key', codex: 'dummy-key' },
    })
  }, url)
  await page.getByRole('button', { name: /Scripted model/ }).click()
  await page.getByRole('radio', { name: 'Codex' }).click()
  await page.keyboard.press('Escape')
  const folder = path.join(app.home, 'project')
  fs.mkdirSync(folder)
  await chooseFolder(app, folder)
  await say(page, 'draw')
  await page.getByText('There it is.').waitFor()
  await idle(page)
  // Exact equality also rules out a second image request or a prompt that was changed on the way.
  expect(wishes).toEqual(['a boat'])
  await page.locator('img').waitFor()
})
