import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
const FORM = `<!doctype html><title>Sign up</title><h1>Sign up</h1>
<form action="/sent" method="post" enctype="multipart/form-data" style="display:grid;gap:12px;max-width:400px">
  <label>Name <input name="name"></label>
  <label>Born <input type="date" name="born"></label>
  <label>Country <select name="country"><option value="at">Austria<option value="jp">Japan</select></label>
  <label>News <input type="checkbox" name="news"></label>
  <label>Blue <input type="radio" name="colour" value="blue"></label>
  <label>About <textarea name="about"></textarea></label>
  <label>Photo <input type="file" name="photo"></label>
  <button>Send</button>
</form>`

test('every agent fills in a form and sends it, once the user has allowed it', async () => {
  const sent: string[] = []
  const site = http.createServer(async (request, response) => {
    const parts: Buffer[] = []
    for await (const part of request) parts.push(part as Buffer)
    if (request.method === 'POST') sent.push(Buffer.concat(parts).toString())
    response.setHeader('content-type', 'text/html')
    response.end(request.method === 'POST' ? '<title>Done</title><h1>Thanks, Ada</h1>' : FORM)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`

  let tab = ''
  const call = ({ toolNames }: ScriptedRequest, tool: string, input: object) => {
    const name = toolNames.find((one) => one.endsWith(tool)) ?? `mcp__marnu_browser__${tool}`
    return { toolCalls: [{ name, input: { ...input } }] }
  }
  const read = (request: ScriptedRequest) => call(request, 'browser_read', { tab })
  const model = await modelServer([
    { toolResult: 'Thanks, Ada', answer: { text: 'You are signed up.' } },
    { toolResult: 'results', answer: read },
    {
      toolResult: /textbox \\*"Name/,
      answer: (request) => {
        const page = request.toolResults.join('\n').replaceAll('\\"', '"')
        const ref = (thing: string) => new RegExp(`${thing}[^\\n]*?\\[ref=(\\w+)\\]`).exec(page)?.[1]
        const actions = [
          { kind: 'type', ref: ref('textbox "Name"'), text: 'Ada' },
          { kind: 'type', ref: ref('textbox "Born"'), text: '1815-12-10' },
          { kind: 'select', ref: ref('combobox "Country"'), values: ['Japan'] },
          { kind: 'click', ref: ref('checkbox "News"') },
          { kind: 'click', ref: ref('radio "Blue"') },
          { kind: 'type', ref: ref('textbox "About"'), text: 'Writes programs.' },
          { kind: 'upload', ref: ref('button "Photo"'), paths: ['photo.txt'] },
          { kind: 'click', ref: ref('button "Send"') },
        ]
        return call(request, 'browser_act', { tab, kind: 'batch', actions })
      },
    },
    {
      toolResult: /targetId/,
      answer: (request) => {
        tab = /targetId\\*":\\*"([\w-]+)/.exec(request.toolResults.join())?.[1] ?? ''
        return read(request)
      },
    },
    { user: 'sign me up', answer: (request) => call(request, 'browser_open', { url }) },
  ])

  const home = freshHome()
  installPi(home)
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  fs.writeFileSync(path.join(folder, 'photo.txt'), 'a photo of Ada')
  const env = { PATH: pathWith(path.dirname(codexProgram)) }
  const { page } = await startApp({ home, env })
  const providerId = await addProviderForAll(page, model)
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, folder, providerId, 'ask')
    await say(page, 'sign me up')
    const question = page.getByRole('region', { name: 'The agent is waiting for you' })
    await question.getByText('click button Send').waitFor({ timeout: 60_000 })
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/browser-${agentKind}-asks.png` })
    expect(sent).toEqual([])
    await question.getByRole('button', { name: 'Allow', exact: true }).click()
    await page.getByRole('log').getByText('You are signed up.').waitFor({ timeout: 60_000 })
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/browser-${agentKind}-done.png` })
    const form = sent.pop() ?? ''
    for (const said of ['Ada', '1815-12-10', 'jp', 'on', 'blue', 'Writes programs.', 'a photo of Ada']) {
      expect(form, agentKind).toContain(said)
    }
    expect(sent).toEqual([])
  }
  await model.close()
  site.close()
}, 300_000)

test('the user answers what a page asks', async () => {
  const site = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(`<title>${request.url?.slice(2) || 'Ask'}</title><style>button { position: fixed; inset: 0; width: 100%; font-size: 40px }</style>
      <button onclick="location.search = prompt('Who are you?', 'Nobody')">Ask me</button>`)
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const app = await startApp({ home: freshHome() })
  const { page } = app
  const model = await modelServer([])
  await openSession(app, model)
  await page.getByRole('button', { name: 'Show right sidebar' }).click()
  await page.getByRole('button', { name: 'New tab' }).click()
  await page.getByRole('menuitem', { name: 'Browser' }).click()
  await page.getByRole('textbox', { name: 'Address' }).fill(`127.0.0.1:${(site.address() as AddressInfo).port}`)
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Ask' }).waitFor()
  await page.getByRole('application').click()
  const question = page.getByRole('alertdialog', { name: 'The page says' })
  await question.getByText('Who are you?').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/browser-question.png` })
  await page.keyboard.press('Control+A')
  await page.keyboard.type('Ada')
  await page.keyboard.press('Enter')
  await page.getByRole('tab', { name: 'Ada' }).waitFor()
  expect(await question.count()).toBe(0)
  await model.close()
  site.close()
})
