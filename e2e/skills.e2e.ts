import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, installPi } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { modelServer } from './support/modelServer'

const env = { PATH: `${path.dirname(codexProgram)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }
const SHOTS = process.env.SHOTS

async function openSettings(page: Page): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=skills'
  })
  await page.getByRole('region', { name: 'From Marnu' }).waitFor()
}

async function beginSession(page: Page, agentKind: AgentKind, workingDir: string, providerId: string): Promise<void> {
  await page.evaluate(
    async ({ agentKind, workingDir, providerId }) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const how = { model: 'scripted-model', providerId, effort: null, permissionMode: 'bypassPermissions' } as const
      const { sessionId } = await maker.createSession({ agentKind, workingDir, workspaceKind: 'project', ...how })
      location.hash = `#/cc-agent/${sessionId}`
    },
    { agentKind, workingDir, providerId },
  )
  await page.getByRole('log').waitFor()
}

test('one skill of the app serves all three agents, and none gets what is switched off', async () => {
  const home = freshHome()
  installPi(home)
  const own = { tidy: '.claude/skills/tidy', look: '.agents/skills/look' }
  for (const [name, folder] of Object.entries(own)) {
    fs.mkdirSync(path.join(home, folder), { recursive: true })
    const text = `---\nname: ${name}\ndescription: Does the ${name}ing\n---\nHow to ${name}.`
    fs.writeFileSync(path.join(home, folder, 'SKILL.md'), text)
  }
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  const model = await modelServer([
    { user: /who is there/, answer: { text: 'Nobody.' } },
    { user: /Ann/, answer: { text: 'Hello Ann!' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  const providerId = await addProviderForAll(page, model)
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body)

  await openSettings(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skills.png` })
  await page.getByRole('button', { name: 'Write skill' }).click()
  const dialog = page.getByRole('dialog')
  await dialog.getByLabel('Name', { exact: true }).fill('Wave Hello')
  await dialog.getByLabel('When to use it').fill('Greets people: whenever somebody comes')
  await dialog.getByLabel('Instructions').fill('Lift the left hand and say the name.')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillWritten.png` })
  await dialog.getByRole('button', { name: 'Save' }).click()
  const yours = page.getByRole('region', { name: 'Your skills' })
  await yours.getByText('wave-hello').waitFor()

  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, '/wave-hello Ann')
    await page.getByText('Hello Ann!').waitFor({ timeout: 60_000 })
    expect(lastRequest(), agentKind).toContain('Lift the left hand')
    expect(lastRequest(), agentKind).toContain('office-documents')
    await idle(page)
  }

  await openSettings(page)
  for (const name of ['wave-hello', 'tidy', 'look', 'office-documents']) {
    await page.getByRole('switch', { name }).click()
    await page.getByRole('switch', { name, checked: false }).waitFor()
  }
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/skillsOff.png` })
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, 'who is there?')
    await page.getByText('Nobody.').waitFor({ timeout: 60_000 })
    expect(lastRequest(), agentKind).toContain('scheduled-work')
    expect(lastRequest(), agentKind).not.toMatch(/wave-hello|skills\/tidy|tidying|skills\/look|looking|office-documents/)
    await idle(page)
  }
  expect(fs.readdirSync(path.join(home, '.claude/skills'))).toEqual(['tidy'])
  await model.close()
})
