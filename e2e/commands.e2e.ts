/*
 * Types slash commands into the message box and checks what reaches the model and what the app
 * handles itself. The first test does so for each of three agents, the second checks the order of
 * waiting commands, and the third saves a plan as a file. The recorded requests are the main
 * evidence: they show whether a command was expanded, passed on as text, or has cut off the
 * earlier conversation. The steps of a test build on one another, since they share one session.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openSession, say, transcript } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const env = { PATH: pathWith(path.dirname(codexProgram)) }
/**
 * The name makes it "/tidy", the description is what the list shows, and the last line is the part
 * that has to reach the model.
 */
const SKILL = '---\nname: tidy\ndescription: Tidies the shelves\n---\nPut every book back.'

const commands = (page: Page) => page.getByRole('listbox', { name: 'Commands' })
/**
 * The option that Enter would take at this moment.
 */
const marked = (page: Page) => commands(page).getByRole('option', { selected: true })

test.each([
  { agent: 'claude-code', skill: '.claude/skills/tidy/SKILL.md' },
  { agent: 'codex', skill: '.agents/skills/tidy/SKILL.md' },
  { agent: 'pi', skill: '.agents/skills/tidy/SKILL.md' },
] as const)('$agent runs a command of the project, and the app its own', async ({ agent, skill }) => {
  const home = freshHome()
  // Done before the app starts, and for all three agents, although only one of the cases needs it.
  installPi(home)
  const model = await modelServer([{ user: /summar/i, answer: { text: 'A summary.' } }])
  const app = await startApp({ home, env })
  const { page } = app
  const folder = await openSessionWith(agent, app, model)
  fs.mkdirSync(path.dirname(path.join(folder, skill)), { recursive: true })
  fs.writeFileSync(path.join(folder, skill), SKILL)
  const lastAsked = () => model.requests.at(-1)?.userText ?? ''
  // The count covers the whole session, not one message, so the calls below go up from 1 to 4.
  // Waiting for the request first matters: right after sending, the page could still look idle
  // from the turn before.
  const settled = async (count: number) => {
    await until('the answer', async () => model.requests.length >= count, 60_000)
    await idle(page)
  }

  // A path is no command, and one that nobody knows is for the agent to wonder about.
  await say(page, '/etc/hosts is wrong')
  await settled(1)
  expect(lastAsked()).toContain('/etc/hosts is wrong')
  await say(page, '/unheard of')
  await settled(2)
  expect(lastAsked()).toContain('/unheard of')

  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('/ti')
  await marked(page).getByText('Tidies the shelves').waitFor()
  await marked(page).getByText('Project', { exact: true }).waitFor()
  // This Enter takes the marked option and completes "/ti" to "/tidy "; the next one sends the
  // message as "/tidy by colour".
  await page.keyboard.press('Enter')
  await page.keyboard.type('by colour')
  await page.keyboard.press('Enter')
  await settled(3)
  // The agents put the skill's text and the user's words in different orders, so either one is
  // accepted.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toMatch(
    /Put every book back\..*by colour|by colour.*Put every book/,
  )

  await say(page, '/clear')
  await page.getByText('The agent starts fresh here').waitFor()
  await say(page, 'and now')
  await settled(4)
  // The request after "/clear" must not carry the earlier conversation any more, and "/unheard of"
  // is a phrase that only that conversation holds.
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('/unheard of')

  await say(page, '/compact keep the colours')
  // pi sees no need in so short a conversation.
  const outcome = agent === 'pi' ? 'Nothing was summarized' : 'Earlier messages were summarized'
  await page.getByText(outcome).waitFor()
  if (agent === 'claude-code')
    expect(JSON.stringify(model.requests.map(({ body }) => body))).toContain('keep the colours')
  await idle(page)
  await say(page, '/rename Blue shelves')
  await page.getByRole('heading', { name: 'Blue shelves' }).waitFor()
  // The transcript keeps each command as the user typed it, so "/tidy by colour" stands there and
  // not the text of the skill.
  const said = (await transcript(page)).filter(({ role }) => role === 'user').map(({ content }) => content)
  expect(said).toEqual([
    ...['/etc/hosts is wrong', '/unheard of', '/tidy by colour', '/clear', 'and now', '/compact keep the colours'],
    '/rename Blue shelves',
  ])
  await model.close()
})

test("a command waits for its turn, and the project's own goes before the app's", async () => {
  // Keeps the first answer open until the test flips it, so the commands below are certain to
  // arrive during a turn.
  let hasSaidMore = false
  const model = await modelServer([{ user: 'take your time', answer: { text: 'hm', until: () => hasSaidMore } }])
  const app = await startApp()
  const { page } = app
  const folder = path.join(app.home, 'project')
  fs.mkdirSync(path.join(folder, '.claude/commands'), { recursive: true })
  // Has the same name as a command of the app; the request checked below shows that this file wins
  // and that $ARGUMENTS becomes "the poem".
  fs.writeFileSync(path.join(folder, '.claude/commands/review.md'), 'Look at the spelling of $ARGUMENTS')
  await openSession(app, model, folder)
  await say(page, 'take your time')
  // Without this wait the commands could be sent before the turn has begun, and there would be
  // nothing for them to wait for.
  await until('the turn', async () => model.requests.length > 0, 60_000)
  await say(page, '/clear')
  await say(page, '/review the poem')
  await page.getByRole('region', { name: 'Waiting messages' }).getByText('/review the poem').waitFor()
  // "/clear" was sent before "/review", so if it had run at once, its line would be on the page by
  // now.
  expect(await page.getByText('The agent starts fresh here').count()).toBe(0)
  hasSaidMore = true
  await until('the review', async () => model.requests.length > 1, 60_000)
  await idle(page)
  expect(model.requests.at(-1)?.userText).toContain('Look at the spelling of the poem')
  expect(JSON.stringify(model.requests.at(-1)?.body)).not.toContain('take your time')
  // The first pair is the slow turn, then come "/clear" with the boundary it leaves, and "/review"
  // with its answer. Any other order would mean that a command overtook the one before it.
  expect((await transcript(page)).map(({ role }) => role)).toEqual([
    ...['user', 'assistant', 'user', 'compact_boundary', 'user', 'assistant'],
  ])
  await model.close()
})

test('a plan is kept as a file', async () => {
  // The heading gives the file its suggested name: "Sort the shelves" becomes sort-the-shelves.md.
  const plan = '# Sort the shelves\n\n1. By colour'
  const model = await modelServer([
    { user: 'plan it', answer: { toolCalls: [{ name: 'ExitPlanMode', input: { plan } }] } },
  ])
  const home = freshHome()
  installPi(home)
  const app = await startApp({ home })
  const { page } = app
  const folder = await openSessionWith('pi', app, model)
  await page.evaluate(async () => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    // The session's id is the last part of the address hash, so the session has to be open on the
    // page.
    await maker.setSessionSettings(location.hash.split('/').at(-1) ?? '', { planMode: true })
  })
  await say(page, 'plan it')
  await page.getByRole('button', { name: 'Save as a file…' }).click()
  const place = path.join(folder, 'sort-the-shelves.md')
  // The field may be filled a moment after it appears, so the value is polled before Enter accepts
  // it.
  await expect.poll(() => page.getByRole('textbox', { name: 'Markdown file' }).inputValue()).toBe(place)
  await page.keyboard.press('Enter')
  await page.getByText(`The plan is saved in ${place}`).waitFor()
  expect(fs.readFileSync(place, 'utf8')).toBe(plan)
  await model.close()
})
