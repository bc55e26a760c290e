import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge, SpendingHistory } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, say } from './support/conversation'
import { type Answer, modelServer } from './support/modelServer'

const env = { PATH: `${path.dirname(codexProgram)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }

/** Every answer of the scripted model has so many. */
const OUTPUT_TOKENS = 7

const subagents: Readonly<Record<AgentKind, Answer>> = {
  'claude-code': {
    toolCalls: [{ name: 'Agent', input: { description: 'Look', prompt: 'subtask', subagent_type: 'general-purpose' } }],
  },
  codex: { toolCalls: [{ name: 'exec_command', input: { cmd: 'echo subtask' } }] },
  pi: { toolCalls: [{ name: 'marnu_subagent', input: { description: 'Look', prompt: 'subtask' } }] },
}

const readHistory = (page: Page): Promise<SpendingHistory> =>
  page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.spending.readHistory(7))

test('whatever agents use is counted once, shown at the end of a turn and in the settings', async () => {
  const home = freshHome()
  installPi(home)
  const refused = { status: 400, error: 'no more of this' }
  const model = await modelServer([
    ...Object.entries(subagents).map(([agent, answer]) => ({ user: `delegate with ${agent}`, answer })),
    { user: 'fail later', answer: subagents.codex },
    { toolResult: /./, when: ({ body }) => JSON.stringify(body).includes('fail later'), answer: refused },
    { toolResult: /./, answer: { text: 'All done.' } },
  ])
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
    const answered = model.requests.filter(({ body, toolResults }) => !(toolResults.length && JSON.stringify(body).includes('fail later')))
    const { days } = await readHistory(page)
    return [answered.length * OUTPUT_TOKENS, days.reduce((sum, { outputTokens }) => sum + outputTokens, 0)]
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
  await page.getByText('no more of this').first().waitFor()
  await idle(page)
  await settled()

  await page.getByRole('button', { name: /^\d+s$/ }).first().click()
  await page.getByRole('dialog', { name: 'Usage' }).getByText('No price known').first().waitFor()
  await page.keyboard.press('Escape')
})
