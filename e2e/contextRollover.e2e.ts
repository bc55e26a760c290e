/*
 * Checks how a session goes on once its conversation is too long for the model. The scripted
 * server refuses requests as a provider would; the app then opens a new conversation that begins
 * with an account of the old one, and marks the place with LINE. The tests cover a refusal before
 * and after work was done, a message that doesn't fit at all, a change to a smaller model, and an
 * app killed halfway. In most of them the phrase "no longer fits your context" in a request tells
 * the new conversation from the old.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp, until } from './support/app'
import { idle, say, transcript } from './support/conversation'
import { pathWith } from './support/host'
import { type Answer, modelServer, type Rule } from './support/modelServer'
import { ownFolder, sharedApp } from './support/sharedApp'

const env = { PATH: pathWith(path.dirname(codexProgram)) }
/**
 * Shared by the tests that leave the app running; the one that kills it starts its own.
 */
const openApp = sharedApp({ env, prepare: installPi })
const LINE = 'The context was full, so the agent continues with a summary'

/** As the providers say it. */
const TOO_LONG = {
  'anthropic-messages': {
    status: 400,
    error: 'prompt is too long: 208310 tokens > 200000 maximum',
    errorAbout: { type: 'invalid_request_error' },
  },
  'openai-responses': {
    status: 400,
    error: 'Your input exceeds the context window of this model. Please adjust your input and try again.',
    errorAbout: { type: 'invalid_request_error', param: 'input', code: 'context_length_exceeded' },
  },
  'openai-chat': {
    status: 400,
    error:
      "This model's maximum context length is 128000 tokens. However, your messages resulted in 131072 tokens. Please reduce the length of the messages.",
    errorAbout: { type: 'invalid_request_error', param: 'messages', code: 'context_length_exceeded' },
  },
} satisfies Record<string, Answer>

/** Refuses everything that comes with the first conversation itself, also to summarize it, and not with an account of it. */
const refuseWhole = (answer: Answer): Rule => ({
  // Placed behind a rule that serves once, this lets the first turn pass and then refuses what
  // still belongs to the old conversation. Rules after it therefore only get requests that carry
  // the account.
  when: ({ body }) => !JSON.stringify(body).includes('no longer fits your context'),
  answer,
})

/**
 * Switches the open session to another provider. The settings are made directly and not through
 * the menus, and the session is found by the last part of the address hash.
 */
function chooseProvider(page: Page, providerId: string): Promise<void> {
  return page.evaluate(async (id) => {
    const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const sessionId = location.hash.split('/').at(-1) ?? ''
    await maker.setSessionSettings(sessionId, { model: 'scripted-model', providerId: id })
  }, providerId)
}

/**
 * Counts once and doesn't wait, so call it after the awaited answer is on the page.
 */
async function expectNoError(page: Page): Promise<void> {
  expect(await page.getByRole('alert').count()).toBe(0)
}

test.each([
  ['claude-code', 'anthropic-messages'],
  ['codex', 'openai-responses'],
  ['codex', 'anthropic-messages'],
  ['pi', 'openai-chat'],
] as const)('%s goes on in a new conversation when %s refuses the old one', async (agent, protocol) => {
  // "remember the number 42" uses up the first rule. "which number was it?" then comes with the
  // old conversation and is refused; sent again with the account, it passes the refusal and gets
  // "It was 42."
  const model = await modelServer([
    { user: /number 42/, times: 1, answer: { text: 'Noted.' } },
    refuseWhole(TOO_LONG[protocol]),
    { user: /which number was it/, answer: { text: 'It was 42.' } },
    { user: /and what else/, answer: { text: 'Nothing else.' } },
  ])
  const app = await openApp()
  const { page } = app
  await openSessionWith(agent, app, model, { wireProtocol: protocol }, ownFolder(app))
  await say(page, 'remember the number 42')
  await page.getByText('Noted.').waitFor({ timeout: 40_000 })
  await idle(page)

  await say(page, 'which number was it?')
  await page.getByText('It was 42.').waitFor({ timeout: 40_000 })
  await page.getByText(LINE).waitFor()
  await expectNoError(page)
  // The question went out more than once, so the last request that holds it is the one that
  // succeeded.
  const request = JSON.stringify(model.requests.findLast(({ userText }) => /which number was it/.test(userText))?.body)
  expect(request).toMatch(/User: remember the number 42.*Agent: Noted\./)
  // The question must not be in the account as well as in the message, or the agent would read it
  // twice.
  expect(request.match(/which number was it/g)).toHaveLength(1)
  await idle(page)
  const rows = (await transcript(page)).map(({ role }) => role)
  // The question stands once, below the boundary, so the refused attempt left no row of its own.
  expect(rows).toEqual(['user', 'assistant', 'compact_boundary', 'user', 'assistant'])
  // The new conversation is one like any other.
  await say(page, 'and what else?')
  await page.getByText('Nothing else.').waitFor({ timeout: 40_000 })
  // Still one line: the next message continues the new conversation and doesn't open a third.
  expect(await page.getByText(LINE).count()).toBe(1)
  await model.close()
})

test('work that outgrew its conversation is not done again: it goes on when the user says so', async () => {
  // Appending makes a repeat visible: a second run would leave "done" twice in once.txt, which the
  // check at the end would catch.
  const command = 'echo done >> once.txt'
  const call = { name: 'Bash', input: { command, description: 'Write it down' } }
  const model = await modelServer([
    { user: /write it down/, times: 1, answer: { toolCalls: [call] } },
    refuseWhole(TOO_LONG['anthropic-messages']),
    { user: /Go on where you left off/, answer: { text: 'It is written down.' } },
  ])
  const app = await openApp()
  const { page } = app
  const folder = await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  await say(page, 'write it down')
  const goOn = page.getByRole('button', { name: 'Continue with a summary' })
  await goOn.waitFor()
  await idle(page)
  // The command has already run when the refusal comes, so the app offers a button and starts
  // nothing by itself.
  expect(await page.getByText(LINE).count()).toBe(0)

  await goOn.click()
  await page.getByText('It is written down.').waitFor()
  await page.getByText(LINE).waitFor()
  await expectNoError(page)
  // The account names the command that was run, which is how the agent can know that it needs no
  // repeating.
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('ran echo done >> once.txt')
  expect(fs.readFileSync(path.join(folder, 'once.txt'), 'utf8')).toBe('done\n')
  await model.close()
})

test('a message that no conversation can hold is tried once more, and the session stays usable', async () => {
  // The last rule has no condition and refuses whatever the two before it leave over, so here the
  // new conversation is refused as well.
  const model = await modelServer([
    { user: /number 42/, times: 1, answer: { text: 'Noted.' } },
    { user: /a smaller one/, answer: { text: 'That fits.' } },
    { answer: TOO_LONG['anthropic-messages'] },
  ])
  const app = await openApp()
  const { page } = app
  await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  await say(page, 'remember the number 42')
  await page.getByText('Noted.').waitFor()
  await idle(page)
  await say(page, 'a huge message')
  await page.getByRole('alert').waitFor()
  await idle(page)
  const tries = model.requests.filter(({ userText }) => userText.includes('a huge message')).length
  // One try in the old conversation and one in the new. A third would mean that the app keeps
  // repeating a message that can't fit.
  expect(tries).toBe(2)
  // Has to win over the rule that refused this message so far; the same message then succeeds from
  // the button.
  model.script({ user: /a huge message/, answer: { text: 'Now it fits.' } })
  await page.getByRole('button', { name: 'Continue with a summary' }).click()
  await page.getByText('Now it fits.').waitFor()
  await idle(page)
  await say(page, 'a smaller one')
  await page.getByText('That fits.').waitFor()
  await expectNoError(page)
  await model.close()
})

test('a conversation that has outgrown a smaller model goes on there with a summary', async () => {
  // Reports 95,000 tokens in use. Against the smaller model's window of 100,000 that makes the 95%
  // shown on the button below.
  const model = await modelServer([{ answer: { text: 'Read.', inputTokens: 95_000 } }])
  // This server refuses nothing, so the app has to see from the token count alone that the
  // conversation won't do here.
  const small = await modelServer([{ answer: { text: 'Small, but informed.' } }])
  const app = await openApp()
  const { page } = app
  await openSessionWith('claude-code', app, model, {}, ownFolder(app))
  const other = await addProviderForAll(page, small, { name: 'Small', contextWindow: 100_000 })
  await say(page, 'read it all')
  await page.getByText('Read.').waitFor()
  await idle(page)
  await chooseProvider(page, other)
  await page.getByRole('button', { name: 'Context 95% full' }).click()
  await page.getByText('The conversation is too long for the chosen model.').waitFor()
  await page.keyboard.press('Escape')
  await say(page, 'and now?')
  await page.getByText('Small, but informed.').waitFor()
  await page.getByText(LINE).waitFor()
  // The smaller model gets the account and not the old conversation itself.
  expect(JSON.stringify(small.requests.at(-1)?.body)).toMatch(/User: read it all.*Agent: Read\./)
  await Promise.all([model.close(), small.close()])
})

test('an app that is killed while the message goes out once more finishes that at the next start', async () => {
  const home = freshHome()
  // The third rule serves once and holds its answer back with a delay of 60 seconds, so the app
  // can be killed while it is pending. After the restart the last rule answers.
  const model = await modelServer([
    { user: /number 42/, times: 1, answer: { text: 'Noted.' } },
    refuseWhole(TOO_LONG['anthropic-messages']),
    { times: 1, answer: { text: ['It ', 'was'], delayMs: 60_000 } },
    { user: /which number was it/, answer: { text: 'It was 42.' } },
  ])
  const app = await startApp({ home })
  await openSessionWith('claude-code', app, model)
  await say(app.page, 'remember the number 42')
  await app.page.getByText('Noted.').waitFor()
  await idle(app.page)
  await say(app.page, 'which number was it?')
  // The phrase stands only in the message that goes out again, so seeing it means that the old
  // conversation has been given up and the new one has begun.
  await until('the message to go out once more', async () =>
    model.requests.some(({ body }) => JSON.stringify(body).includes('no longer fits your context')),
  )
  // Read before the kill, since the page is gone afterwards; the hash leads the next start to the
  // same session.
  const place = await app.page.evaluate(() => location.hash)
  await app.kill()

  const { page } = await startApp({ home })
  await page.evaluate((hash) => {
    location.hash = hash
  }, place)
  await page.getByText(LINE).waitFor()
  await say(page, 'go on')
  await page.getByText('It was 42.').waitFor()
  // The interrupted change of conversation is completed and not begun anew, which would leave a
  // second line.
  expect(await page.getByText(LINE).count()).toBe(1)
  await model.close()
})

test.each(['claude-code', 'codex'] as const)(
  'a model with another login is chosen while %s works, and only the next turn goes there',
  async (agent) => {
    const mine = await modelServer([
      { toolResult: /./, answer: { text: 'Finished here.' } },
      {
        user: /work a while/,
        // The two agents offer different tools for shell commands, so the answer picks the one
        // that the request lists. Either way the command sleeps for 4 seconds and keeps the turn
        // open.
        answer: ({ toolNames }) => ({
          toolCalls: [
            toolNames.includes('Bash')
              ? { name: 'Bash', input: { command: 'sleep 4', description: 'Wait' } }
              : { name: 'exec_command', input: { cmd: 'sleep 4' } },
          ],
        }),
      },
    ])
    const theirs = await modelServer([{ answer: { text: 'Answered elsewhere.' } }])
    const app = await openApp()
    const { page } = app
    await openSessionWith(agent, app, mine, {}, ownFolder(app))
    const other = await addProviderForAll(page, theirs, { name: 'Elsewhere' })
    await say(page, 'work a while')
    // The choice below has to fall within the turn, so it waits until the model has been asked.
    await until('the agent to work', async () => mine.requests.length > 0)
    await chooseProvider(page, other)
    await page.getByText('Finished here.').waitFor({ timeout: 30_000 })
    // The new provider is chosen by now, yet the request with the tool's result still went to the
    // old one.
    expect(theirs.requests).toHaveLength(0)
    await idle(page)
    const before = mine.requests.length
    await say(page, 'and now')
    await page.getByText('Answered elsewhere.').waitFor({ timeout: 40_000 })
    // With the count unchanged since the turn ended, the old provider got nothing of the new
    // message.
    expect(mine.requests).toHaveLength(before)
    await Promise.all([mine.close(), theirs.close()])
  },
)
