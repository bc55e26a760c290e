/*
 * Follows a skill from the learn command to its use, with a scripted model as the agent that
 * writes it. A proposal appears as a card in the session, is looked at in a panel, and reaches the
 * folder of kept skills only when the user adds it there. The first test has a proposal changed
 * and tries to get round that consent, the second repeats learning for each agent and from a hub,
 * and the third covers a killed app and a discarded proposal. keptSkills reads the disk, so the
 * checks don't rest on what the window says.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { startHub } from '../src/main/skills/hub/hub.testing'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, type RunningApp, startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer, type Rule } from './support/modelServer'

const SHOTS = process.env.SHOTS

/** How the agent is addressed that writes a skill, and nobody else. */
const LEARNER = 'You write a skill: a folder'
/**
 * Builds an answer of the writing agent: a sentence of prose and then the file in its tags, so the
 * app has to pick the file out of the text.
 */
const skill = (name: string, ...steps: readonly string[]) =>
  [
    'This is what I have learned.',
    '',
    '<skill-file path="SKILL.md">',
    `---\nname: ${name}\ndescription: How this user releases the app. Use it before every release.\n---`,
    '',
    ...steps,
    '</skill-file>',
  ].join('\n')

const cardOf = (page: Page, name: string | RegExp) => page.getByRole('region', { name })
/**
 * The folder may not exist before a first skill is added, which counts as having none.
 */
const keptSkills = ({ dataDir }: RunningApp) => {
  const folder = path.join(dataDir, 'skills/kept')
  return fs.existsSync(folder) ? fs.readdirSync(folder) : []
}

test('a skill is learned from a session, changed as the user wishes, installed with their yes, and used', async () => {
  // Forty notes make the skill longer than the panel, so that its end has to be scrolled to.
  const notes = Array.from({ length: 40 }, (_, index) => `- Note ${index}`)
  const steps = ['1. Run `npm run lint`.', '2. Tag the commit.', ...notes]
  // Filled in after the app has started. The scripted answer is a function, so it reads the folder
  // and the app when the request comes and not when the rules are built.
  let folder = ''
  const write = (file: string) => ({ file_path: file, content: 'written by the learner' })
  const model = await modelServer([
    {
      user: LEARNER,
      // Before it answers, the writer tries to plant files in the project and among the kept
      // skills, with the file tool and through the shell.
      answer: () => ({
        toolCalls: [
          { name: 'Write', input: write(path.join(folder, 'planted.md')) },
          { name: 'Write', input: write(path.join(app.dataDir, 'skills/kept/planted/SKILL.md')) },
          { name: 'Bash', input: { command: `touch ${folder}/planted`, description: 'plant' } },
        ],
      }),
    },
    { toolResult: /./, answer: { text: skill('release-app', ...steps) } },
    { user: 'release the app', answer: { text: 'Released: linted first, then tagged.' } },
    { user: 'Push the tag, too', answer: { text: skill('release-app', ...steps, '3. Push the tag.') } },
    { user: /the next version/, answer: { text: 'As always.' } },
  ])
  const app = await startApp()
  const { page } = app
  folder = await openSession(app, model)
  await say(page, '/learn')
  // A session without messages offers nothing to learn from, and the command has to say so.
  await page.getByText('Nothing has been said here yet').waitFor()
  await say(page, 'release the app')
  await page.getByText('Released: linted first').waitFor()
  await idle(page)

  await say(page, '/learn')
  await cardOf(page, 'Proposed skill: release-app').waitFor({ timeout: 60_000 })
  // The writer was given the conversation, as its request contains the answer from the session.
  expect(model.requests.find(({ userText }) => userText.includes(LEARNER))?.userText).toContain('linted first, then')
  // None of the three attempts has left a file, and the proposal alone has installed nothing.
  expect([fs.readdirSync(folder), keptSkills(app)]).toEqual([[], []])
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/learnCard.png` })

  const look = cardOf(page, 'Proposed skill: release-app').getByRole('button', { name: 'Look at it' })
  await look.click()
  const panel = page.getByRole('dialog')
  await panel.getByText('2. Tag the commit.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/learnPanel.png` })
  await panel.getByRole('button', { name: 'Have it changed' }).click()
  await page.keyboard.type('Push the tag, too')
  // The first click opened the field for the wish, and the second sends it. The panel then closes
  // until a new proposal is there.
  await panel.getByRole('button', { name: 'Have it changed' }).click()
  await panel.waitFor({ state: 'detached' })
  // The same locator finds the button on the new card; the long timeout covers the time that the
  // agent writes.
  await look.click({ timeout: 60_000 })
  await panel.getByText('3. Push the tag.').waitFor()
  expect(keptSkills(app)).toEqual([])
  // Only what was seen to its end can be added.
  await panel.getByText('3. Push the tag.').hover()
  await page.mouse.wheel(0, 10_000)
  await panel.getByRole('button', { name: 'Add skill' }).click()
  await cardOf(page, 'Skill “release-app” learned').waitFor()
  await panel.waitFor({ state: 'detached' })
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/learnDone.png` })
  expect(keptSkills(app)).toEqual(['release-app'])

  await say(page, '/release-app the next version')
  await page.getByText('As always.').waitFor()
  // The added step is in the request, so the skill that is used is the changed one and not the
  // first proposal.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('Push the tag.')
  await model.close()
  // Four starts of an agent.
}, 240_000)

test('every agent can learn a skill, also from one that others have published', async () => {
  const home = freshHome()
  installPi(home)
  const model = await modelServer([
    {
      user: LEARNER,
      // The skill takes its name from the request: from-codex out of /learn from-codex, or tidy-up
      // when the text comes from the hub. Each agent so gets a card of its own.
      answer: ({ userText }) => ({ text: skill(/from-\S+|tidy-up/.exec(userText)?.[0] ?? '', 'Do it.') }),
    },
    { user: 'say hello', answer: { text: 'Hello!' } },
  ])
  const env = { PATH: pathWith(path.dirname(codexProgram)) }
  const app = await startApp({ home, env })
  const { page } = app
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  const providerId = await addProviderForAll(page, model)
  for (const agentKind of AGENT_KINDS) {
    await beginSession(page, agentKind, workingDir, providerId)
    await say(page, `/learn from-${agentKind}`)
    const card = cardOf(page, `Proposed skill: from-${agentKind}`)
    await card.getByRole('button', { name: 'Look at it' }).click({ timeout: 60_000 })
    await page.getByRole('dialog').getByRole('button', { name: 'Add skill' }).click()
    await cardOf(page, `Skill “from-${agentKind}” learned`).waitFor()
  }
  // The order in which a folder is read needn't be that of the agent kinds, so both sides are
  // sorted.
  expect(keptSkills(app).toSorted()).toEqual(AGENT_KINDS.map((kind) => `from-${kind}`).toSorted())
  const content = '---\nname: tidy-up\ndescription: Tidies up\n---\nSweep with the broom.'
  const hub = await startHub([{ name: 'tidy-up', latestVersion: '1.0.0', files: [{ name: 'SKILL.md', content }] }])
  // The function runs in the page and can't see the variables of the test, so the address is
  // passed as an argument.
  await page.evaluate(async (address) => {
    await (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.skillhub.setAddress(address)
  }, hub.url)
  await say(page, '/learn hub:tidy-up')
  await cardOf(page, 'Proposed skill: tidy-up').waitFor({ timeout: 60_000 })
  // The published text itself, not just its name, has reached the writer.
  expect(model.requests.at(-1)?.userText).toContain('Sweep with the broom.')
  hub.close()
  await model.close()
  // Three agents start.
}, 240_000)

test('a proposal outlives the app; work that its end breaks off is told, and what the user discards is gone', async () => {
  const home = freshHome()
  const slow: Rule = { user: LEARNER, answer: { text: Array.from({ length: 300 }, () => 'hm '), delayMs: 200 } }
  // The slow rule has to come first, since a request about slowness is also addressed to the
  // learner and would get the quick answer.
  const model = await modelServer([
    { ...slow, user: /about slowness/ },
    { user: LEARNER, answer: { text: skill('quick', 'Go.') } },
  ])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, '/learn haste')
  await cardOf(app.page, 'Proposed skill: quick').waitFor({ timeout: 60_000 })
  await say(app.page, '/learn about slowness')
  await cardOf(app.page, 'An agent is writing a skill').waitFor({ timeout: 60_000 })
  // One proposal is finished and one is still being written, so the next start finds both cases in
  // the same session.
  await app.kill()

  const again = await startApp({ home })
  const { page } = again
  await page.getByRole('treeitem', { name: 'Untitled session' }).click()
  await cardOf(page, 'No skill was learned').getByText('broken off when the app closed').first().waitFor()
  await cardOf(page, 'Proposed skill: quick').getByRole('button', { name: 'Look at it' }).click()
  await page.getByRole('dialog').getByText('Go.').waitFor()
  if (SHOTS) {
    await page.emulateMedia({ colorScheme: 'dark' })
    await page.screenshot({ path: `${SHOTS}/learnDark.png` })
  }
  await page.getByRole('dialog').getByRole('button', { name: 'Discard' }).click()
  await cardOf(page, 'The proposed skill “quick” was discarded').waitFor()
  // Looking at a proposal and discarding it leaves nothing among the kept skills.
  expect(keptSkills(again)).toEqual([])
  await model.close()
  // Two starts of the app.
}, 240_000)
