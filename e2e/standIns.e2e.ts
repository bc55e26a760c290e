import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const env = { PATH: `${path.dirname(codexProgram)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }
const agents: readonly AgentKind[] = ['claude-code', 'codex', 'pi']

test('a provider whose limit is reached is stood in for, and every agent goes on without a word', async () => {
  const limited = await modelServer([{ answer: { status: 429, error: 'Usage limit reached. Resets in 3 hours' } }])
  const standIn = await modelServer([{ answer: { text: 'from the stand-in' } }])
  const home = freshHome()
  installPi(home)
  const { page } = await startApp({ home, env })
  await addProviderForAll(page, standIn, { name: 'Second', wireProtocol: 'openai-chat' })
  for (const agent of agents) {
    const first = await addProviderForAll(page, limited, { name: `First-${agent}` })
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
