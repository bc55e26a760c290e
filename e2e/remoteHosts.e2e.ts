/*
 * Runs agent sessions in folders of an SSH host that the test itself starts, and checks that a
 * frozen line or a killed app neither loses a step nor repeats one. setUp provides home, host and
 * model, and counting scripts a slow command followed by an answer in pieces, which leaves time to
 * interrupt both. The command appends a line to runs.txt, so the file shows how often it ran, and
 * rolesOf shows whether the transcript has its steps once and in order.
 */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { addProviderForAll, beginSession, shellCall } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, leadToConversation, openConversation, say, transcript } from './support/conversation'
import { drop } from './support/drop'
import { type ModelServer, modelServer, type Rule } from './support/modelServer'
import { knowHost, linkAgents, type SshHost, startSshHost } from './support/sshHost'

const SHOTS = process.env.SHOTS

/**
 * To be called within a running test, because onTestFinished belongs to one. Host and model are
 * registered for closing as soon as they have started, so a failure in a later step still closes
 * them.
 */
async function setUp(rules: readonly Rule[], settings: readonly string[] = []) {
  const home = freshHome()
  const host = await startSshHost(path.join(home, 'h'), { settings })
  onTestFinished(() => host.close())
  linkAgents(host)
  const model = await modelServer(rules)
  onTestFinished(() => model.close())
  knowHost(host, home)
  return { home, host, model }
}

async function beginOnHost(page: Page, host: SshHost, model: ModelServer, agentKind: 'claude-code' | 'pi') {
  // The home of the host is a folder on this machine, so the test can create and read the project
  // directly, without SSH.
  const workingDir = path.join(host.home, 'project')
  fs.mkdirSync(workingDir, { recursive: true })
  const providerId = await addProviderForAll(page, model)
  // With "ask", the command waits for a click on Allow, which gives the tests a point to stop at.
  await beginSession(page, agentKind, workingDir, providerId, 'ask', { remoteHostId: 'build' })
  return workingDir
}

const runsOf = (folder: string) => fs.readFileSync(path.join(folder, 'runs.txt'), 'utf8')
const rolesOf = async (page: Page) => (await transcript(page)).map(({ role }) => role)
const openNewSession = (page: Page) =>
  page.evaluate(() => {
    // Changing the hash moves the app to another view without loading the page again.
    location.hash = '#/cc-agent/new'
  })

/** The agent runs a command that takes a while, and then says what has come of it. */
const counting = (word: string, seconds: number): Rule[] => [
  {
    user: word,
    // The call is built from the tool names in the request, so that it fits the agent that asks.
    // For "first", the command writes the line "first" and prints "it ran"; the second rule
    // answers to that with 40 pieces, from first0 to first39.
    answer: ({ toolNames }) => ({
      text: 'I look.',
      toolCalls: [shellCall(toolNames, `echo ${word} >> runs.txt; sleep ${seconds}; echo it ran`)],
    }),
  },
  { toolResult: 'it ran', answer: { text: Array.from({ length: 40 }, (_, n) => `${word}${n} `), delayMs: 50 } },
]

it('a session begins in a folder of a host, and a line that freezes in a command and in an answer costs nothing', {
  timeout: 180_000,
}, async () => {
  const { home, host, model } = await setUp(counting('first', 3))
  const app = await startApp({ home })
  const { page } = app
  await addProviderForAll(page, model)
  const folder = path.join(host.home, 'my project')
  // The name has a space, which must survive on the way to the host: runs.txt is later looked for
  // in exactly this folder.
  fs.mkdirSync(folder)
  await openNewSession(page)
  await page.getByRole('button', { name: /^Folder: / }).click()
  await page.getByRole('menuitem', { name: 'build' }).click()
  await page.getByRole('menuitem', { name: 'Choose a folder' }).last().click()
  await page.getByRole('button', { name: 'my project', exact: true }).click()
  await page.getByRole('button', { name: 'Choose this folder' }).click()
  await page.getByRole('button', { name: 'Folder: my project · build' }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/host-begin.png` })
  const composer = page.getByRole('textbox', { name: 'What should the agent do?' })
  await composer.fill('first ')
  const notes = path.join(home, 'my notes.txt')
  fs.writeFileSync(notes, 'read me there')
  const { x = 0, y = 0 } = (await composer.boundingBox()) ?? {}
  // The file lies outside the folder of the host, yet its words must be in the first request to
  // the model.
  await drop(page, { x: x + 20, y: y + 10 }, { files: [notes] })
  await page.getByText('my notes.txt').waitFor()
  await leadToConversation(page, () => page.keyboard.press('Enter'))
  const allow = page.getByRole('button', { name: 'Allow', exact: true })
  await allow.click({ timeout: 60_000 })
  // The line may freeze only once the command has begun. The command sleeps for 3 seconds and the
  // line is frozen for 12, so it ends while nobody can hear of it.
  await until('the command', async () => fs.existsSync(path.join(folder, 'runs.txt')), 40_000)
  host.line.freeze()
  await wait(12_000)
  host.line.thaw()
  // first10 is the eleventh of forty pieces, so the second freeze comes while the answer is still
  // under way.
  const answer = page.getByRole('log').getByText('first10')
  await answer.waitFor()
  host.line.freeze()
  await wait(12_000)
  host.line.thaw()
  await idle(page)
  expect(runsOf(folder)).toBe('first\n')
  // The first and the last piece stand in one message, so what came before and after the freeze
  // was joined.
  expect((await transcript(page)).at(-1)?.content).toMatch(/^first0 .*first39/)
  expect(await rolesOf(page)).toEqual(['user', 'assistant', 'tool_use', 'tool_result', 'assistant'])
  expect(JSON.stringify(model.requests[0]?.body)).toMatch(/read me there/)
  // No request was made anew.
  expect(model.requests.filter(({ toolResults }) => toolResults.length)).toHaveLength(1)

  // The host comes back with another key, and the session can go on only after the user has
  // accepted it in a dialog, which is a page of its own.
  await host.restart({ newKey: true })
  await page.getByRole('button', { name: 'Look at the keys' }).click({ timeout: 60_000 })
  const dialog = await until('both keys', async () => app.pages().find((one) => one.url().includes('/dialog/')))
  await dialog.getByText('The key of build has changed.').waitFor()
  await dialog.getByRole('button', { name: 'Trust the new key' }).click()
  await say(page, 'are you there')
  // No rule of counting fits the last message, and the model server then answers "ok".
  await until('the answer', async () => (await transcript(page)).at(-1)?.content === 'ok', 60_000)
})

it.each(['claude-code', 'pi'] as const)(
  'an app that is killed and started again finds question, command and answer of %s',
  {
    timeout: 300_000,
  },
  async (agentKind) => {
    const { home, host, model } = await setUp(
      counting('second', 8),
      // Then a command leads to the agent.
      agentKind === 'pi' ? ['AllowStreamLocalForwarding no'] : [],
    )
    // startAgain replaces this variable, so the helpers read app.page at the moment of use. A page
    // kept from before a kill would belong to a dead app.
    let app = await startApp({ home })
    const folder = await beginOnHost(app.page, host, model, agentKind)
    const address = await app.page.evaluate(() => location.hash)
    const allow = () => app.page.getByRole('button', { name: 'Allow', exact: true })
    const startAgain = async () => {
      await app.kill()
      app = await startApp({ home })
      await openConversation(app.page, address)
    }
    await say(app.page, 'second')
    await allow().waitFor({ timeout: 60_000 })
    // The three restarts meet three states: a question without an answer, a running command and a
    // half-written reply. After this first one, the same question must be there again to be
    // allowed.
    await startAgain()
    await allow().click({ timeout: 60_000 })
    await until('the command', async () => fs.existsSync(path.join(folder, 'runs.txt')), 40_000)
    await startAgain()
    await app.page.getByRole('log').getByText('second10').waitFor({ timeout: 60_000 })
    await startAgain()
    await until('the end', async () => (await transcript(app.page)).at(-1)?.content.includes('second39'), 90_000)
    await idle(app.page)
    // A single line proves that the command wasn't run again after a restart.
    expect(runsOf(folder)).toBe('second\n')
    expect(await rolesOf(app.page)).toEqual(['user', 'assistant', 'tool_use', 'tool_result', 'assistant'])
  },
)
