/*
 * Holds what the app says about spending against a scripted model whose answers have a fixed size.
 * The first test keeps one running comparison: the requests that the model server saw, less the
 * refused ones, times the tokens of an answer, must equal the sum of the app's history. Its steps
 * build on each other through subagents, a failed turn, a killed app and a second start in the
 * same home. The second test follows a single price from the settings to the details of a turn,
 * the session list and the totals after a restart.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge, SpendingHistory } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram, withToolGroups } from '../src/main/agents/codex/testing'
import { addProviderForAll, installPi } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { type Answer, modelServer } from './support/modelServer'
import { showInRows } from './support/window'

const env = { PATH: pathWith(path.dirname(codexProgram)) }

/** Every answer of the scripted model has so many. */
const OUTPUT_TOKENS = 7

/**
 * For each kind of agent, the tool call that makes it start a subagent, in that agent's own tool
 * name and input. The record is keyed by AgentKind, so a new kind does not compile until it has an
 * entry here. The subagent sends requests of its own, which is what makes its answers show up in
 * the count.
 */
const subagents: Readonly<Record<AgentKind, Answer>> = {
  'claude-code': {
    toolCalls: [{ name: 'Agent', input: { description: 'Look', prompt: 'subtask', subagent_type: 'general-purpose' } }],
  },
  codex: { toolCalls: [{ name: 'multi_agent_v1:spawn_agent', input: { message: 'subtask', agent_type: 'default' } }] },
  pi: { toolCalls: [{ name: 'marnu_subagent', input: { description: 'Look', prompt: 'subtask' } }] },
}

/**
 * Waits for the earlier "delegate with" message in the log, so that the next message is typed into
 * a conversation that has loaded its past.
 */
async function openAgain(page: Page, sessionId = ''): Promise<void> {
  await openConversation(page, `#/cc-agent/${sessionId}`)
  await page
    .getByRole('log')
    .getByText(/^delegate with/)
    .waitFor()
}

/**
 * The inner function runs in the page, where the bridge is a global. It can use nothing from this
 * module, and its result has to survive serialization.
 */
const readHistory = (page: Page): Promise<SpendingHistory> =>
  page.evaluate(() => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.spending.readHistory(7))

test('every answer of a provider is counted once, those for subagents and failed turns too', async () => {
  const home = freshHome()
  installPi(home)
  // Counted as they happen and not assumed to be one, since an agent may send a refused request
  // again. A refused request has no output tokens but still stands in model.requests.
  let refusals = 0
  const refuse = () => {
    refusals++
    return { status: 400, error: 'no more of this' }
  }
  // The rule for "failing" comes before the one for any tool result, which would match the same
  // request.
  const model = await withToolGroups(
    await modelServer([
      { toolResult: /failing/, answer: refuse },
      ...Object.entries(subagents).map(([agent, answer]) => ({ user: `delegate with ${agent}`, answer })),
      { user: 'fail', answer: { toolCalls: [{ name: 'exec_command', input: { cmd: 'echo failing' } }] } },
      { toolResult: /./, answer: { text: 'All done.' } },
    ]),
  )
  const app = await startApp({ home, env })
  const { page } = app
  const providerId = await addProviderForAll(page, model, { wireProtocol: 'openai-responses' })
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  // Compares the whole history with all requests so far, so it can be called after any step. With
  // 5 requests of which 1 was refused, (5 - 1) * 7 = 28 tokens have to be there.
  const allCounted = async (shown = page) => {
    const compare = async () => {
      const { days } = await readHistory(shown)
      const counted = days.reduce((sum, { outputTokens }) => sum + outputTokens, 0)
      return { counted, used: (model.requests.length - refusals) * OUTPUT_TOKENS }
    }
    await until('everything to be counted', async () => {
      const { counted, used } = await compare()
      // Counting lags behind the answer, so this waits. It stops at "at least" because a sum that
      // is too high would otherwise end in a timeout; the exact comparison below then shows both
      // numbers.
      return counted >= used
    })
    const { counted, used } = await compare()
    expect(counted).toBe(used)
  }
  const sessions: string[] = []
  // The order matters further down: codex comes last, so its session is the open one when "fail"
  // is said, and sessions[0] is the one of claude-code.
  for (const agentKind of ['claude-code', 'pi', 'codex'] as const) {
    // What the page needs goes in as an argument, because the function cannot reach the variables
    // of the test.
    const sessionId = await page.evaluate(
      async (options) => {
        const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
        const how = { model: 'scripted-model', effort: null, permissionMode: 'bypassPermissions' } as const
        const { sessionId } = await maker.createSession({ ...options, ...how, workspaceKind: 'project' })
        return sessionId
      },
      { agentKind, providerId, workingDir },
    )
    sessions.push(sessionId)
    await openConversation(page, `#/cc-agent/${sessionId}`)
    await say(page, `delegate with ${agentKind}`)
    await page.getByText('All done.').waitFor({ timeout: 60_000 })
    await idle(page)
    await allCounted()
  }
  // The model asks for "echo failing", and the result of that command is what gets refused. The
  // first answer of this turn still counts its 7 tokens, the refusal none.
  await say(page, 'fail')
  await page.getByText('The agent stopped with an error').waitFor()
  await allCounted()

  // Nobody hears of the end of this turn.
  const answer = { toolCalls: [{ name: 'Bash', input: { command: 'sleep 60', description: 'Wait' } }] }
  // The command sleeps for a minute, so the turn is still running when the app is killed below.
  model.script({ when: ({ userText }) => userText.includes('take your time'), answer })
  // Taken before the message is sent; taken later, it could already include the request that is
  // waited for.
  const before = model.requests.length
  await openAgain(page, sessions[0])
  await say(page, 'take your time')
  await until('the model to answer', async () => model.requests.length > before)
  // The tokens have to be there while the turn still runs, not just at its end.
  await allCounted()
  // Agents that take up a conversation again know what it has used before.
  await app.kill()
  model.script({ when: ({ userText }) => userText.includes('go on'), answer: { text: 'Still here.' } })
  // The same home brings back the sessions and the history, while the model server has run on. The
  // expected sum therefore covers both runs, and usage that a resumed agent reports a second time
  // would make it too high.
  const again = await startApp({ home, env })
  for (const sessionId of sessions) {
    await openAgain(again.page, sessionId)
    await say(again.page, 'go on')
    await again.page.getByText('Still here.').waitFor({ timeout: 60_000 })
    await idle(again.page)
    await allCounted(again.page)
  }
  await model.close()
}, 300_000)

test('a turn shows what it cost, the settings add it up, and a new price leaves the past alone', async () => {
  const model = await modelServer()
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'first')
  await page.getByText('ok', { exact: true }).hover()
  // The label is a bare duration here. Once a price is known, it ends with the cost.
  await page.getByRole('button', { name: /^\d+s$/ }).click()
  const details = page.getByRole('dialog', { name: 'Usage' })
  await details.getByRole('region', { name: 'This session' }).getByText('No price known').waitFor()
  await page.keyboard.press('Escape')

  await page.getByRole('link', { name: 'Settings' }).click()
  await page.getByRole('tab', { name: 'Usage' }).click()
  const row = page.getByRole('row', { name: /Scripted model Claude Code/ })
  await row.getByText('No price known').waitFor()
  await row.getByRole('button', { name: 'Set price of Scripted model' }).click()
  // With input at 0, the cost depends on the output tokens alone: 7 tokens at 100000 for a million
  // make 0.70.
  await page.getByLabel('Input', { exact: true }).fill('0')
  await page.getByLabel('Output', { exact: true }).fill('100000')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  await page.getByRole('dialog').waitFor({ state: 'hidden' })
  await page.keyboard.press('Escape')

  await say(page, 'second')
  await page.getByText('ok', { exact: true }).nth(1).hover()
  await page.getByRole('button', { name: /≈ \$0\.70$/ }).click()
  // Both turns belong to this session, but the first was used before there was a price. If the new
  // price reached back, 14 tokens would show as 1.40.
  await details.getByRole('region', { name: 'This session' }).getByText('≈ $0.70').waitFor()
  await page.keyboard.press('Escape')
  await showInRows(page, 'Cost')
  await page.getByRole('treeitem').getByText('≈ $0.70').waitFor()
  await app.quit()

  const again = await startApp({ home: app.home })
  await again.page.getByRole('link', { name: 'Settings' }).click()
  await again.page.getByRole('tab', { name: 'Usage' }).click()
  // After the restart the row still keeps the two turns apart: 0.70 for the second, and a note
  // that a part has no price for the first.
  const cost = again.page.getByRole('row', { name: /Scripted model Claude Code/ })
  await cost.getByText('≈ $0.70').waitFor()
  await cost.getByText('Part of it has no price').waitFor()
  await model.close()
}, 120_000)
