import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge, SpendingHistory } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram, withToolGroups } from '../src/main/agents/codex/testing'
import { addProviderForAll, installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, say } from './support/conversation'
import type { ScriptedRequest } from './support/modelRequests'
import { type Answer, modelServer } from './support/modelServer'

const env = { PATH: `${path.dirname(codexProgram)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }

/** Every answer of the scripted model has so many. */
const OUTPUT_TOKENS = 7

const subagents: Readonly<Record<AgentKind, Answer>> = {
  'claude-code': {
    toolCalls: [{ name: 'Agent', input: { description: 'Look', prompt: 'subtask', subagent_type: 'general-purpose' } }],
  },
  codex: { toolCalls: [{ name: 'multi_agent_v1:spawn_agent', input: { message: 'subtask', agent_type: 'default' } }] },
  pi: { toolCalls: [{ name: 'marnu_subagent', input: { description: 'Look', prompt: 'subtask' } }] },
}

const readHistory = (page: Page): Promise<SpendingHistory> =>
  page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.spending.readHistory(7))

test('whatever agents use is counted once, shown at the end of a turn and in the settings', async () => {
  const home = freshHome()
  installPi(home)
  const command = { toolCalls: [{ name: 'exec_command', input: { cmd: 'true' } }] }
  const isFailing = ({ body, toolResults }: ScriptedRequest) =>
    toolResults.length > 0 && JSON.stringify(body).includes('fail later')
  const model = await withToolGroups(
    await modelServer([
      { when: isFailing, answer: { status: 400, error: 'no more of this' } },
      ...Object.entries(subagents).map(([agent, answer]) => ({ user: `delegate with ${agent}`, answer })),
      { user: 'fail later', answer: command },
      { toolResult: /./, answer: { text: 'All done.' } },
    ]),
  )
  const app = await startApp({ home, env })
  const { page } = app
  const providerId = await addProviderForAll(page, model)
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  const openSession = async (agentKind: AgentKind) => {
    await page.evaluate(
      async (options) => {
        const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
        const { sessionId } = await maker.createSession({
          ...options,
          workspaceKind: 'project',
          model: 'scripted-model',
          effort: null,
          permissionMode: 'bypassPermissions',
        })
        location.hash = `#/cc-agent/${sessionId}`
      },
      { agentKind, providerId, workingDir },
    )
    await page.getByRole('log').waitFor()
  }
  /** Answers how many tokens the provider has written, and how many of them are on the books. */
  const compare = async () => {
    const { days } = await readHistory(page)
    const answered = model.requests.filter((request) => !isFailing(request)).length
    return [answered * OUTPUT_TOKENS, days.reduce((sum, { outputTokens }) => sum + outputTokens, 0)]
  }
  const settled = () =>
    until('everything to be counted', async () => {
      const [used, counted] = await compare()
      return used === counted
    }).catch(async () => expect(await compare()).toEqual('the same twice'))

  for (const agentKind of ['claude-code', 'pi', 'codex'] as const) {
    await openSession(agentKind)
    await say(page, `delegate with ${agentKind}`)
    await page.getByText('All done.').waitFor({ timeout: 60_000 })
    await idle(page)
    await settled()
  }
  await say(page, 'fail later')
  await page.getByText('The agent stopped with an error').waitFor()
  await idle(page)
  await settled()

  // Nobody knows what this model costs, until the user says it.
  await page.getByText('All done.').hover()
  await page.getByRole('button', { name: /^\d+s$/ }).click()
  const details = page.getByRole('dialog', { name: 'Usage' })
  await details.getByRole('region', { name: 'This session' }).getByText('No price known').waitFor()
  await shoot(page, 'turn-unpriced')
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Usage' }).click()
  const row = page.getByRole('row', { name: /Scripted model Codex/ })
  await row.getByText('No price known').waitFor()
  await row.getByRole('button', { name: 'Set price of Scripted model' }).click()
  await page.getByLabel('Input', { exact: true }).fill('0')
  await page.getByLabel('Output', { exact: true }).fill('100000')
  await shoot(page, 'price')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.keyboard.press('Escape')

  await say(page, 'and now')
  await page.getByText('ok', { exact: true }).waitFor()
  await idle(page)
  await settled()
  await page.getByText('ok', { exact: true }).hover()
  await page.getByRole('button', { name: /≈ \$0\.70$/ }).click()
  await details.getByRole('region', { name: 'This session' }).getByText('≈ $0.70').waitFor()
  await shoot(page, 'turn-priced')

  const before = await readHistory(page)
  await app.quit()
  const again = await startApp({ home, env })
  expect(await readHistory(again.page)).toEqual(before)
  await again.page.getByRole('button', { name: 'Settings' }).click()
  await again.page.getByRole('tab', { name: 'Usage' }).click()
  await again.page.getByRole('row', { name: /Scripted model Codex/ }).getByText('≈ $0.70').waitFor()
  await shoot(again.page, 'dashboard')
  await model.close()
})

const shoot = (page: Page, name: string) => page.screenshot({ path: `/tmp/marnu/sp/${name}.png` })
