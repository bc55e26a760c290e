/*
 * Has each agent run a command that asks for a password, types it into the app's form, and checks
 * where it ends up. It must arrive in the command's output file and in none of the requests to the
 * model.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, beginSession, installPi, shellCall } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
const PASSWORD = 'correct-3-horse'
/** As sudo does it: the password goes from the helper to the program, which prints nothing of it. */
const COMMAND = `"$SUDO_ASKPASS" '[sudo] password for ada: ' > typed.txt`

test('a program of an agent gets a password from the user, and the agent never sees it', async () => {
  // The command sends the helper's output to a file, so the tool's result doesn't carry the
  // password back to the agent.
  const model = await modelServer([
    { user: 'install it', answer: ({ toolNames }) => ({ toolCalls: [shellCall(toolNames, COMMAND)] }) },
    { toolResult: /./, answer: { text: 'It is installed.' } },
  ])
  const home = freshHome()
  installPi(home)
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  const { page } = await startApp({ home, env: { PATH: pathWith(path.dirname(codexProgram)) } })
  const providerId = await addProviderForAll(page, model)
  for (const agentKind of AGENT_KINDS) {
    // With no permission to ask for, the password form is the only thing that interrupts the
    // agent.
    await beginSession(page, agentKind, folder, providerId, 'bypassPermissions')
    await say(page, 'install it')
    const question = page.getByRole('form', { name: 'A program needs you to type something' })
    await question.getByText('[sudo] password for ada:').first().waitFor({ timeout: 60_000 })
    await question.getByLabel('Password').pressSequentially(PASSWORD)
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/program-input-${agentKind}.png` })
    await page.keyboard.press('Enter')
    await page.getByRole('log').getByText('It is installed.').waitFor({ timeout: 60_000 })
    expect(await question.count()).toBe(0)
    const typed = path.join(folder, 'typed.txt')
    // The helper ends the password with a line break. The agent's name is there to label a
    // failure.
    expect(fs.readFileSync(typed, 'utf8'), agentKind).toBe(`${PASSWORD}\n`)
    // The agents share the folder; a file left behind could make the next one pass.
    fs.rmSync(typed)
  }
  expect(JSON.stringify(model.requests.map(({ body }) => body))).not.toContain(PASSWORD)
  await model.close()
}, 300_000)
