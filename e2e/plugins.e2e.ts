import { test } from 'vitest'
import { startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('an agent finds the plug-in that came with the app, and calls it once the user agrees and has given it a key', async () => {
  const call = (name: string, input: object) => ({ toolCalls: [{ name: `mcp__marnu__${name}`, input: { ...input } }] })
  const model = await modelServer([
    {
      toolResult: /Marnu GitHub/,
      times: 1,
      answer: call('ghost_call', { ghost_id: 'marnu-github', tool: 'list_tools', args: {} }),
    },
    { toolResult: /create_issue/, answer: { text: 'It knows issues.' } },
    { user: 'what can you do on GitHub', answer: call('ghost_list', {}) },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'what can you do on GitHub')
  await page
    .getByRole('button', { name: /^Allow/ })
    .first()
    .click({ timeout: 60_000 })
  await page.getByLabel('GitHub token').fill('ghp_1234567890', { timeout: 60_000 })
  await page.getByRole('button', { name: 'Save' }).click()
  await page.getByText('It knows issues.').waitFor({ timeout: 60_000 })
  await idle(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/plugin.png` })
  await model.close()
})
