import http from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { freshHome, startApp } from './support/app'
import { openSession, say } from './support/conversation'
import type { ScriptedRequest } from './support/modelRequests'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('an agent keeps a recipe for a site, and another conversation uses it', async () => {
  const site = http.createServer((request, response) => {
    const query = new URL(request.url ?? '/', 'http://site').searchParams.get('q')
    response.setHeader('content-type', 'application/json')
    response.end(JSON.stringify({ found: [`all about ${query}`] }))
  })
  await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve))
  const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}/`
  const recipe = {
    ...{ id: 'local-search', match: ['127.0.0.1'], description: 'Searches here', output: '{{first}}' },
    inputs: { q: { required: true } },
    steps: [
      { action: 'navigate', url: `${url}?q={{q|url}}` },
      { action: 'evaluate', as: 'first', fn: '() => JSON.parse(document.body.innerText).found[0]' },
    ],
  }
  const call = ({ toolNames }: ScriptedRequest, tool: string, input: object) => {
    const name = toolNames.find((one) => one.endsWith(tool)) ?? `mcp__marnu_browser__${tool}`
    return { toolCalls: [{ name, input: { ...input } }] }
  }
  const model = await modelServer([
    { toolResult: 'all about cats & dogs', answer: { text: 'There is a lot about them.' } },
    { toolResult: 'recipe.json', answer: { text: 'I will remember how to search there.' } },
    {
      toolResult: 'Searches here',
      answer: (request) => call(request, 'browser_recipe_run', { id: 'local-search', inputs: { q: 'cats & dogs' } }),
    },
    { user: 'learn it', answer: (request) => call(request, 'browser_recipe_save', { site: '127.0.0.1', recipe }) },
    { user: 'search it', answer: (request) => call(request, 'browser_recipes', { site: '127.0.0.1' }) },
  ])
  const app = await startApp({ home: freshHome() })
  const { page } = app
  await openSession(app, model)
  const question = page.getByRole('region', { name: 'The agent is waiting for you' })
  const allow = async (tool: string) => {
    await question.getByText(tool).first().waitFor({ timeout: 60_000 })
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/${tool.replaceAll(' ', '-')}.png` })
    // It can be allowed once all of it was read.
    const more = question.getByRole('button', { name: 'More below' })
    while (await more.count()) await more.click({ timeout: 2000 }).catch(() => {}) // that was the end
    await question.getByRole('button', { name: 'Allow', exact: true }).click()
  }
  await say(page, 'learn it')
  await allow('browser_recipe_save')
  await page.getByRole('log').getByText('I will remember how to search there.').waitFor({ timeout: 60_000 })
  await openSession(app, model)
  await say(page, 'search it')
  await allow('browser_script')
  await page.getByRole('log').getByText('There is a lot about them.').waitFor({ timeout: 60_000 })
  expect(await page.getByRole('tab', { name: url }).count()).toBe(0)
  await model.close()
  site.close()
}, 200_000)
