/*
 * Runs the app with the Codex program against a scripted model server and plays a person at the
 * page. The first test covers approval, a question with choices and going on after a restart; the
 * second covers a refused key, a killed agent process and a plan. Both go through chooseCodex
 * first, which needs a running app and a listening model server. What the model says is fixed by
 * rules, so the checks can look at the page, the project folder and the recorded requests.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { agentOf } from './support/agentProcess'
import { type RunningApp, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { type Answer, type ModelServer, modelServer } from './support/modelServer'
import { chooseFolder } from './support/window'

const env = { PATH: pathWith(path.dirname(codexProgram)) }

/**
 * Asking for escalated permissions is what makes Codex stop for approval here; the first test
 * depends on the command not running before that.
 */
const run = (cmd: string): Answer => ({
  toolCalls: [{ name: 'exec_command', input: { cmd, sandbox_permissions: 'require_escalated' } }],
})

/** Adds the scripted server as a provider, and chooses Codex and a folder for a new session. */
async function chooseCodex(app: RunningApp, model: ModelServer): Promise<string> {
  const { page } = app
  // The function runs inside the page and can't see the variables of this file, so the server's
  // address goes in as an argument.
  await page.evaluate(async (baseUrl) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const models = [{ id: 'scripted-model', name: 'Scripted model', contextWindow: 200_000 }]
    const runtime = { baseUrl, wireProtocol: 'anthropic-messages' as const, models }
    // Both agents get the same address and protocol, so the model stays available when the agent
    // is switched to Codex below.
    const runtimes = { 'claude-code': runtime, codex: runtime }
    const saved = await maker.saveCustomProvider({
      provider: { id: 'scripted', name: 'Scripted', auth: { method: 'apiKey' }, runtimes },
      apiKeys: { 'claude-code': 'dummy-key', codex: 'dummy-key' },
    })
    // A throw inside the page rejects the evaluate call, so the test stops here and not later at a
    // button that is missing.
    if (!saved.ok) throw new Error('the provider was not saved')
  }, model.url)
  await page.getByRole('button', { name: /Scripted model/ }).click()
  await page.getByRole('radio', { name: 'Codex' }).click()
  await page.keyboard.press('Escape')

  const folder = path.join(app.home, 'project')
  fs.mkdirSync(folder)
  await chooseFolder(app, folder)
  return folder
}

test('a person chooses Codex, lets it ask, and goes on after the next start of the app', async () => {
  const options = ['red', 'blue'].map((label) => ({ label, description: label }))
  const questions = [{ id: 'colour', header: 'Colour', question: 'Which colour?', options }]
  // The rule for the result "blue" has to stand before the one with /^/, which matches any tool
  // result. In the other order the answered question would get "It is there." as well.
  const model = await modelServer([
    { toolResult: 'blue', answer: { text: 'Blue it is.' } },
    { toolResult: /^/, answer: { text: 'It is **there**.' } },
    { user: 'make it', answer: run('touch made') },
    { user: 'ask me', answer: { toolCalls: [{ name: 'request_user_input', input: { questions } }] } },
  ])
  const app = await startApp({ env })
  const { page } = app
  const folder = await chooseCodex(app, model)
  await say(page, 'make it')
  await page
    .getByRole('region', { name: 'The agent is waiting for you' })
    .getByText('touch made', { exact: true })
    .waitFor()
  // The approval request is already on the page at this point, so a missing file shows that the
  // command really waits for the click.
  expect(fs.existsSync(path.join(folder, 'made'))).toBe(false)
  await page.getByRole('button', { name: 'Allow', exact: true }).click()
  // The model wrote `**there**`; finding the sentence without asterisks shows that the Markdown
  // was rendered.
  await page.getByText('It is there.').waitFor()
  expect(fs.existsSync(path.join(folder, 'made'))).toBe(true)
  await idle(page)
  await say(page, 'ask me')
  await page.getByRole('radio', { name: 'blue' }).check()
  await page.getByRole('button', { name: 'Answer', exact: true }).click()
  await page.getByText('Blue it is.').waitFor()
  await idle(page)

  await app.quit()
  // The same home brings the session list back, and the model server is left running because the
  // saved provider still points to its address.
  const again = await startApp({ env, home: app.home })
  await again.page.getByRole('treeitem', { name: 'make it' }).click()
  await again.page.getByText('Blue it is.').waitFor()
  await say(again.page, 'and now')
  await again.page.getByText('ok', { exact: true }).waitFor()
  // The new message is only "and now", so "ask me" can be in the request only if the earlier
  // conversation was resumed.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('ask me')
  await model.close()
})

test('a refused key and a program that dies are told in plain words, and the next message works', async () => {
  // Each rule serves once, so a later request that carries the same words doesn't hit it again.
  // The slow answer has 400 pieces at 50 ms, about 20 seconds, which leaves ample time to kill the
  // agent in the middle of it.
  const model = await modelServer([
    { user: 'first', times: 1, answer: { status: 401, error: 'the key is wrong' } },
    { user: 'slowly', times: 1, answer: { text: Array.from({ length: 400 }, (_, at) => `${at} `), delayMs: 50 } },
    {
      user: 'plan it',
      times: 1,
      answer: { text: '<proposed_plan>\n## The plan\n\n1. Look\n2. Leap\n</proposed_plan>' },
    },
  ])
  const app = await startApp({ env })
  const { page } = app
  await chooseCodex(app, model)
  await say(page, 'first')
  await page.getByText('does not accept the key').waitFor()
  await say(page, 'slowly')
  await page.getByText('10 11 12').waitFor()
  // SIGKILL can't be caught, so the agent gets no chance to say goodbye. The numbers seen on the
  // page just before prove that the turn was under way.
  process.kill(agentOf(app), 'SIGKILL')
  await page.getByText('The agent ended unexpectedly').waitFor()
  await idle(page)
  await page.getByRole('button', { name: /^Permissions/ }).click()
  await page.getByText('Plan first').click()
  await page.keyboard.press('Escape')
  await say(page, 'plan it')
  await page.getByText('Leap').waitFor()
  // Starting with the plan also leaves plan mode: the permissions button has to read "Ask first"
  // afterwards, although "Plan first" was chosen above.
  await page.getByRole('button', { name: 'Start with this plan' }).click()
  await page.getByText('ok', { exact: true }).waitFor()
  await page.getByRole('button', { name: 'Permissions: Ask first' }).waitFor()
  await model.close()
})
