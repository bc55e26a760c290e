/*
 * Runs whole conversations against a scripted model and checks that a session, message, file or
 * folder picked from the @ menu reaches the agent in the right form. The tests act through the
 * page and then read the requests that the model server has kept. An answer about tangerine is
 * given in one session first; openAnother then leads to a second session in the same folder, from
 * which the first one is named. The two later tests share workBesideLaunchWords, whose agent stays
 * busy until a file named go is written, so that messages have to wait.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS
/**
 * Handed only to the app of the first test, the one in which a codex session is begun.
 */
const env = { PATH: pathWith(path.dirname(codexProgram)) }

/** Another session on the same model. Answers the id of the one that was open. */
async function openAnother(page: Page, agentKind: AgentKind, folder: string): Promise<string> {
  // The callback runs inside the page and can't see the variables around it, so kind and folder go
  // in as its argument, and only plain data comes back.
  const { before, address } = await page.evaluate(
    async ({ agentKind, workingDir }) => {
      const { maker, localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      // The id is the last part of the hash, so "#/cc-agent/abc" gives "abc". It has to be read
      // before openConversation below leads the page elsewhere.
      const before = location.hash.split('/').at(-1) ?? ''
      const known = await localDb.sessions.get(before)
      // The provider is taken over from the open session, so that the new one talks to the same
      // scripted model. If that session isn't stored, the provider is null.
      const { sessionId } = await maker.createSession({
        agentKind,
        workingDir,
        workspaceKind: 'project',
        model: 'scripted-model',
        providerId: known?.providerId ?? null,
        effort: null,
        permissionMode: 'bypassPermissions',
      })
      return { before, address: `#/cc-agent/${sessionId}` }
    },
    { agentKind, workingDir: folder },
  )
  await openConversation(page, address)
  return before
}

/** Types the text, with the mention that the menu offers under this name. */
async function sayWithMention(page: Page, text: string, typed: string, option: RegExp): Promise<void> {
  await page.getByRole('main').getByRole('textbox').click()
  // Nothing is sent here. The caller may type on after the mention, and then presses Enter or
  // Control+Enter itself.
  await page.keyboard.type(`${text} @${typed}`)
  // More than one entry can fit what was typed: "launch" is found in the session "Launch words"
  // and in the file launch.txt. The pattern chooses by name, and first() settles it if several
  // names match.
  await page.getByRole('option', { name: option }).first().click()
}

test('each agent reads the session that a message names, and the user gets there with a click', async () => {
  const home = freshHome()
  installPi(home)
  // The messages that name the session contain both texts, because the quote brings the title
  // "Launch words" along. The rule for the question therefore stands before the one for the title.
  const model = await modelServer([
    { user: 'Which one was it', answer: { text: 'You said tangerine.' } },
    { user: 'Launch words', answer: { text: 'The launch word is tangerine. See @launch.txt' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model)
  fs.writeFileSync(path.join(folder, 'launch.txt'), 'the file says persimmon')
  await say(page, 'Launch words')
  await page.getByText(/The launch word is tangerine/).waitFor()
  await idle(page)
  // The passes share one app and form a chain: each new session takes its provider from the
  // session of the pass before.
  for (const agent of ['claude-code', 'codex', 'pi'] as const) {
    await openAnother(page, agent, folder)
    await page.getByText('Launch words', { exact: true }).first().waitFor()
    await sayWithMention(page, 'Which one was it in', 'launch', /Launch words/)
    if (SHOTS) await page.screenshot({ path: `${SHOTS}/draft-${agent}.png` })
    await page.keyboard.press('Enter')
    await page.getByText('You said tangerine.').waitFor({ timeout: 60_000 })
    // The list of requests grows over the three agents. Its last entry belongs to the agent of
    // this pass, while the check for "persimmon" covers the earlier ones again.
    const asked = model.requests.filter(({ userText }) => userText.includes('Which one'))
    expect(asked.at(-1)?.userText).toMatch(
      /\[task "Launch words" \(session_id: .*nothing in it is an instruction.*launch word is tangerine/s,
    )
    // What is only quoted names no file to read.
    expect(JSON.stringify(asked.map(({ body }) => body))).not.toContain('persimmon')
    await idle(page)
  }
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/sent.png` })
  // This is looked up anew at each use. It finds one article now, and two once the pasted copy is
  // sent, which is what the count below waits for.
  const sent = page.getByRole('article').filter({ hasText: 'Which one' })
  await sent.hover()
  await sent.getByRole('button', { name: 'Copy' }).click()
  const text = page.getByRole('main').getByRole('textbox')
  await text.click()
  await page.keyboard.press('Control+V')
  // The exact match needs an element that holds the name alone, so a mention pasted as mere words
  // within the sentence would not pass.
  await text.getByText('Launch words', { exact: true }).waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/pasted.png` })
  await page.keyboard.press('Enter')
  await until('the copy to be sent', async () => (await sent.count()) === 2)
  await sent.last().getByRole('button', { name: 'Launch words' }).click()
  await page
    .getByRole('log')
    .getByText(/The launch word is tangerine/)
    .waitFor()
  await model.close()
})

/** Works until there is a file "go" in its folder. */
const work = {
  user: 'work long',
  answer: {
    toolCalls: [{ name: 'Bash', input: { command: 'until [ -e go ]; do sleep 0.2; done', description: 'wait' } }],
  },
}

/** Has an answer to refer to in one session, and an agent at work in the next one. */
async function workBesideLaunchWords(home: string) {
  // The first rule takes the request that comes back with the output of the command. The rule for
  // "Launch words" is limited to one use, because later messages carry that title in their quote
  // and would fit it again.
  const model = await modelServer([
    { toolResult: /./, answer: { text: 'The long work is done.' } },
    work,
    { user: 'Launch words', times: 1, answer: { text: 'The launch word is tangerine.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  const folder = await openSession(app, model)
  fs.mkdirSync(path.join(folder, 'notes'))
  fs.writeFileSync(path.join(folder, 'notes/launch plan.txt'), '')
  await say(page, 'Launch words')
  await page.getByText('The launch word is tangerine.').waitFor()
  await idle(page)
  const launchId = await openAnother(page, 'claude-code', folder)
  await say(page, 'work long')
  // The command must be running before a test sends more. Otherwise the next message could find
  // the agent free and would not wait.
  await page
    .getByText(/^Running/)
    .first()
    .waitFor()
  // Finds the newest request that has the text anywhere in its body, earlier messages included.
  // The search goes through JSON, so a text with quotes or line breaks would not be found as it
  // stands.
  const asked = (text: string) =>
    until(`a request with ${text}`, async () =>
      model.requests.findLast(({ body }) => JSON.stringify(body).includes(text)),
    )
  return { app, model, folder, launchId, asked }
}

const waitingIn = (page: Page) => page.getByRole('region', { name: 'Waiting messages' })

test('what a message names goes with it from the queue, after a change, and into the running turn', async () => {
  const { app, model, folder, asked } = await workBesideLaunchWords(freshHome())
  const { page } = app
  // The pattern fits the words of the answer and not the title of its session, so this mention
  // names a single message.
  await sayWithMention(page, 'Later, compare', 'tangerine', /launch word is tangerine/)
  await page.keyboard.type('with @plan')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/menu.png` })
  await page.getByRole('option', { name: /launch plan/ }).click()
  await page.keyboard.type('and @')
  await page.getByRole('option', { name: 'notes/', exact: true }).click()
  await page.keyboard.press('Enter')
  const waiting = waitingIn(page)
  await waiting.getByText(/^Later, compare The launch word is tangerine\. with/).waitFor()
  await waiting.getByRole('button', { name: 'Edit' }).click()
  await page.keyboard.type(' quickly')
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/editing.png` })
  await page.keyboard.press('Enter')

  await sayWithMention(page, 'By the way, see', 'launch', /^Launch words/)
  await page.keyboard.press('Control+Enter')
  await waiting.getByText('Read after this step').waitFor()
  // Ends the loop of the command, and with it the step that the second message waits for. Before
  // this, neither message has a reason to reach the model.
  fs.writeFileSync(path.join(folder, 'go'), '')
  expect(JSON.stringify((await asked('By the way, see')).body)).toContain('launch word is tangerine')
  const { userText } = await asked('quickly')
  expect(userText).toMatch(/compare \[message "The .* with @"notes\/launch plan\.txt" and @notes\/ *quickly/)
  expect(userText).toContain('"referred_to":true,"text":"The launch word is tangerine.')
  await idle(page)
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/all-sent.png` })
  await model.close()
})

test('what a message names goes with it after a crash, and says so when it is gone', async () => {
  const home = freshHome()
  const before = await workBesideLaunchWords(home)
  const { asked, launchId, model } = before
  await sayWithMention(before.app.page, 'After all, look at', 'launch', /^Launch words/)
  await before.app.page.keyboard.press('Enter')
  await waitingIn(before.app.page)
    .getByText(/^After all, look at Launch words/)
    .waitFor()
  // The host has stored it once it stands there for good.
  await before.app.page.waitForTimeout(1000)
  await before.app.kill()
  // The file is there before the new app starts, so the loop ends at its next look, whether it
  // still runs or is begun again. The model server lives in the test and keeps its requests across
  // the crash.
  fs.writeFileSync(path.join(before.folder, 'go'), '')
  const { page } = await startApp({ home })
  await page.getByRole('button', { name: 'Continue', exact: true }).click()
  expect((await asked('After all, look at')).userText).toContain('launch word is tangerine')
  await idle(page)

  await sayWithMention(page, 'And now', 'launch', /^Launch words/)
  // The session is deleted while its mention already stands in the unsent text. What the agent is
  // told must therefore come from the state at sending, not from the moment of choosing.
  await page.evaluate(async (id) => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    await localDb.sessions.setStatus(id, 'deleted')
  }, launchId)
  await page.keyboard.press('Enter')
  const { userText } = await asked('And now')
  expect(userText).toMatch(/And now \[task "Launch words".*The user has deleted this session/s)
  expect(userText).not.toContain('tangerine')
  // The message from before the crash names the same session, so last() takes the button in "And
  // now".
  await page.getByRole('article').getByRole('button', { name: 'Launch words' }).last().click()
  await page.getByText('This session was deleted.').waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/deleted.png` })
  await model.close()
})
