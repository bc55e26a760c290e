import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const env = { PATH: pathWith(path.dirname(codexProgram)) }
const agents: readonly AgentKind[] = ['claude-code', 'codex', 'pi']

test('a provider whose limit is reached is stood in for, and every agent goes on without a word', async () => {
  // A single rule without a condition: this provider refuses whatever it is asked.
  const limited = await modelServer([{ answer: { status: 429, error: 'Usage limit reached. Resets in 3 hours' } }])
  const standIn = await modelServer([{ answer: { text: 'from the stand-in' } }])
  const home = freshHome()
  installPi(home)
  const { page } = await startApp({ home, env })
  await addProviderForAll(page, standIn, { name: 'Second', wireProtocol: 'openai-chat' })
  for (const agent of agents) {
    // Each agent gets a limited provider of its own. With a shared one, the second agent would
    // begin with a provider whose limit is already known, and would not run into it itself.
    const first = await addProviderForAll(page, limited, { name: `First-${agent}` })
    // The id is handed over as an argument because the function runs in the page.
    await page.evaluate((id) => {
      location.hash = `#/settings?tab=providers&provider=${id}`
    }, first)
    await page.getByRole('switch', { name: 'Second' }).click()
    await page.getByRole('combobox', { name: 'Use them' }).waitFor()
    const workingDir = path.join(home, agent)
    fs.mkdirSync(workingDir)
    await beginSession(page, agent, workingDir, first)
    await say(page, 'hello')
    await page.getByText('from the stand-in').waitFor()
    await idle(page)
    // The refusal must not surface in the conversation. It shows in the provider's settings
    // instead, which are looked at next.
    expect(await page.getByRole('alert').count()).toBe(0)
    await page.evaluate((id) => {
      location.hash = `#/settings?tab=providers&provider=${id}`
    }, first)
    await page
      .getByText(/^Limit reached\. Used again from/)
      .first()
      .waitFor()
  }
  await limited.close()
  await standIn.close()
})

test('a provider that takes over in mid-turn is counted for its own part, and gets its share of new sessions', async () => {
  const limit = { status: 429, error: 'Usage limit reached. Resets in 3 hours' }
  const look = { toolCalls: [{ name: 'Bash', input: { command: 'echo seen', description: 'Look' } }] }
  // The first request gets a tool call, and the next one, which brings the result, meets the
  // limit. That puts the change of provider in the middle of a turn.
  const limited = await modelServer([{ user: 'look', answer: look }, { answer: limit }])
  // Answers only to a tool result with "seen" in it, so the output of the command that the first
  // provider asked for has to reach the second.
  const standIn = await modelServer([{ toolResult: /seen/, answer: { text: 'from the stand-in' } }])
  const home = freshHome()
  const { page } = await startApp({ home, env })
  await addProviderForAll(page, standIn, { name: 'Second', wireProtocol: 'openai-chat' })
  const first = await addProviderForAll(page, limited, { name: 'First' })
  const openProvider = () =>
    page.evaluate((id) => {
      location.hash = `#/settings?tab=providers&provider=${id}`
    }, first)
  await openProvider()
  await page.getByRole('switch', { name: 'Second' }).click()
  await page.getByRole('combobox', { name: 'Use them' }).waitFor()
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  await beginSession(page, 'claude-code', workingDir, first)
  await say(page, 'look')
  await page.getByText('from the stand-in').waitFor()
  await idle(page)
  const usedAt = async () => {
    const { days } = await page.evaluate(() =>
      (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.spending.readHistory(7),
    )
    // Left as single entries and not summed: 14 tokens booked on one provider would be a different
    // result from 7 on each.
    return days.map(({ outputTokens }) => outputTokens)
  }
  // One answer of 7 tokens for each provider. The refused request adds nothing.
  await expect.poll(usedAt).toEqual([7, 7])
  await page.evaluate(() => {
    location.hash = '#/settings?tab=usage'
  })
  await page.getByRole('row', { name: /Claude Code · First/ }).waitFor()
  await page.getByRole('row', { name: /Claude Code · Second/ }).waitFor()

  // The usage tab was open in between, so the provider has to be opened again.
  await openProvider()
  await page.getByRole('combobox', { name: 'Use them' }).click()
  await page.getByRole('option', { name: 'By shares, session by session' }).click()
  await page.getByRole('combobox', { name: 'Share of Second' }).click()
  await page.getByRole('option', { name: '3', exact: true }).click()
  // Three shares for Second beside one for First: 3 / (3 + 1) = 75%.
  await page.getByText('About 75% of the sessions').waitFor()
  await limited.close()
  await standIn.close()
})
