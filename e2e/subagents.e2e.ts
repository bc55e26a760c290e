/*
 * Follows subagents of Claude Code and Codex through the app: their work is kept out of the main
 * conversation, opens in a view of its own, takes further prompts and, for Claude Code, can be
 * stopped and is found again after a restart. Scripted servers play the model for the agent and
 * its subagents alike, so the rules tell them apart by prompt or tool result. The texts in the
 * rules are what the page is later searched for, and both have to change together.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram, withToolGroups } from '../src/main/agents/codex/testing'
import { addProviderForAll, openSessionWith } from './support/allAgents'
import { startApp } from './support/app'
import { idle, openConversation, openSession, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

const { SHOTS } = process.env
const env = { PATH: pathWith(path.dirname(codexProgram)) }

/** What the user has more to ask, for the subagent that is shown. */
async function goOn(page: Page, prompt: string): Promise<void> {
  await page.getByRole('textbox', { name: 'Go on with this subagent' }).fill(prompt)
  // `fill` has put the focus into the text field, so Enter goes there.
  await page.keyboard.press('Enter')
}

/**
 * The description is the name under which the page shows the subagent, while the prompt is what
 * the rules of the model match.
 */
const agent = (description: string, prompt: string) => ({
  name: 'Agent',
  input: { description, prompt, subagent_type: 'general-purpose' },
})

test('each subagent has its own work, which is followed, stopped and found again', async () => {
  // It writes its line at once and then sleeps, so there is output to read while the command still
  // runs and can be stopped.
  const command = { command: 'echo ready to serve; sleep 300', description: 'Serve', run_in_background: true }
  const listing = { command: 'echo from the subagent', description: 'List the docs' }
  // The rule for "from the subagent" stands above the one with `/./`, which matches that result
  // too and would give the subagent the answer meant for the main agent. "wait long" takes two
  // minutes, so that this subagent still runs when it is to be stopped.
  const model = await modelServer([
    {
      user: 'look it up',
      answer: {
        toolCalls: [
          agent('Read the docs', 'Read **all** of them'),
          agent('Wait for news', 'wait long'),
          { name: 'Bash', input: command },
        ],
      },
    },
    {
      user: 'Read **all** of them',
      times: 1,
      answer: { thinking: 'Where are they?', text: 'I look for them.', toolCalls: [{ name: 'Bash', input: listing }] },
    },
    { toolResult: 'from the subagent', answer: { text: 'There are three of them.' } },
    {
      // Claude Code lets only the agent itself talk to its subagents.
      user: /^The user has more/,
      answer({ userText }) {
        // The prompt names the subagent by its id: from "subagent a1b2" the pattern takes "a1b2".
        // The model then passes the question on to it, where the rule for "who wrote them?"
        // answers.
        const to = /subagent (\w+)/.exec(userText)?.[1] ?? ''
        return { toolCalls: [{ name: 'SendMessage', input: { to, summary: 'More', message: 'who wrote them?' } }] }
      },
    },
    { user: 'who wrote them?', answer: { text: 'Nobody knows.' } },
    { user: 'wait long', answer: { text: ['no ', 'news'], delayMs: 120_000 } },
    { user: /task-notification/, answer: { text: 'I heard of it.' } },
    { toolResult: /./, answer: { text: 'They are on their way.' } },
  ])
  const app = await startApp()
  const { page } = app
  await openSession(app, model)
  await say(page, 'look it up')
  await page.getByText('They are on their way.').waitFor()
  await page.getByText('I heard of it.').waitFor()
  await idle(page)
  const log = page.getByRole('log')
  // Checked after both answers have come and the session is idle, since text that is merely late
  // would otherwise pass as absent.
  expect(await log.innerText()).not.toContain('There are three of them.')
  expect(await log.innerText()).not.toContain('from the subagent')

  await page.getByRole('button', { name: 'In the background: Serve' }).click()
  await page.getByLabel('Output of “Serve”').getByText('ready to serve').waitFor()

  await page.getByRole('button', { name: /^Subagent: Read the docs/ }).click()
  const docs = page.getByRole('region', { name: 'Read the docs' })
  await docs.getByText('There are three of them.').waitFor()
  // The prompt was written with asterisks around "all". Finding it without them shows that it is
  // rendered as Markdown.
  await docs.getByText('Read all of them').waitFor()
  await docs.getByRole('button', { name: 'What it did' }).click()
  await page.getByRole('dialog', { name: 'What it did' }).getByText('Done', { exact: true }).first().waitFor()
  await page.keyboard.press('Escape')
  await docs.getByRole('button', { name: /^\d+s/ }).click()
  await page.getByRole('dialog').getByText('Input tokens').waitFor()
  await page.keyboard.press('Escape')
  await goOn(page, 'who wrote them?')
  await docs.getByText('Nobody knows.').waitFor()
  await idle(page)
  // The last typing was in the text field, so the focus is moved first and Escape is pressed on
  // the button.
  await docs.getByRole('button', { name: 'Back to the conversation' }).focus()
  await page.keyboard.press('Escape')

  await page.getByRole('button', { name: 'In the background: Wait for news' }).click()
  const news = page.getByRole('region', { name: 'Wait for news' })
  await news.getByText('running').waitFor()
  await news.getByRole('button', { name: 'Stop this subagent' }).click()
  await news.getByText('stopped').waitFor()
  await news.getByRole('button', { name: 'Back to the conversation' }).click()
  // Stopping the subagent must leave the command alone, which is still listed and is stopped by
  // itself in the next step.
  await page.getByRole('button', { name: 'In the background: Serve' }).waitFor()
  await page.getByRole('button', { name: 'Stop “Serve”' }).click()
  await page.getByText('In the background').waitFor({ state: 'detached' })
  await idle(page)

  await app.quit()
  // The same home is used again, and no prompt follows, so what is shown from here on was kept on
  // disk.
  const again = await startApp({ home: app.home })
  await again.page.getByRole('treeitem', { name: 'look it up' }).click()
  // One button sums up both subagents, hence a pattern without `^`. A click unfolds it, and the
  // patterns below start with `^` to hit the single entries.
  await again.page.getByRole('button', { name: /Subagent: Read the docs.*Subagent: Wait for news\s*stopped/ }).click()
  await again.page.getByRole('button', { name: /^Ran echo ready to serve; sleep 300$/ }).click()
  await again.page.getByText(/^ready to serve/).waitFor()
  await again.page.getByRole('button', { name: /^Subagent: Wait for news\s*stopped/ }).waitFor()
  await again.page.getByRole('button', { name: /^Subagent: Read the docs/ }).click()
  await again.page.getByRole('region', { name: 'Read the docs' }).getByText('There are three of them.').waitFor()
  await model.close()
})

test('Codex gives a subagent the model of another provider, once the user wants that', async () => {
  // This model id is the link to the second provider, which is added below with the same
  // `modelId`.
  const input = { message: 'look around', agent_type: 'default', model: 'other-model' }
  // `/^/` matches any result, even an empty one. It stands first, so that the agent finishes after
  // the spawn.
  const model = await withToolGroups(
    await modelServer([
      { toolResult: /^/, answer: { text: 'It works for me.' } },
      { user: 'send one', answer: { toolCalls: [{ name: 'multi_agent_v1:spawn_agent', input }] } },
    ]),
  )
  const other = await modelServer([{ user: 'look around', answer: { text: 'I have looked elsewhere.' } }])
  const app = await startApp({ env })
  const { page } = app
  const wireProtocol = 'openai-responses'
  await openSessionWith('codex', app, model, { wireProtocol })
  // The id of a provider is its name in lower case. "Other" becomes "other" beside "scripted";
  // without a name of its own it would replace the provider of the session.
  await addProviderForAll(page, other, { wireProtocol, name: 'Other', modelId: 'other-model' })
  // The settings take over the hash, so the address of the session is kept for the way back.
  const session = await page.evaluate(() => location.hash)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=agents'
  })
  await page.getByRole('switch', { name: 'Codex chooses the models of its subagents' }).click()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/codex-settings.png` })
  await openConversation(page, session)
  await say(page, 'send one')
  await page.getByText('It works for me.').waitFor({ timeout: 60_000 })
  await page.getByRole('button', { name: /^Subagent: / }).click()
  // `other` alone has this answer, so seeing it proves which provider the subagent has asked.
  await page.getByRole('log').getByText('I have looked elsewhere.').waitFor()
  await Promise.all([model.close(), other.close()])
})

test('a subagent of Codex has its own work, too, and its commands tell what they write', async () => {
  const spawn = { name: 'multi_agent_v1:spawn_agent', input: { message: 'look around', agent_type: 'default' } }
  // The call returns after 250 ms, while the command still sleeps for 2 s. So it goes on in the
  // background, and "ready to serve" can't be in the first result but has to arrive later.
  const serving = { cmd: 'sleep 2; echo ready to serve; sleep 300', yield_time_ms: 250 }
  const model = await withToolGroups(
    await modelServer([
      { toolResult: 'from the subagent', answer: { text: 'I found it.' } },
      { user: 'and the tests?', answer: { text: 'They pass.' } },
      { toolResult: /^/, answer: { text: 'It works for me.' } },
      { user: 'serve it', answer: { toolCalls: [{ name: 'exec_command', input: serving }] } },
      { user: 'send one', answer: { toolCalls: [spawn] } },
      {
        // Looks through the whole request, not just the last prompt. The main conversation
        // contains "look around" as well once it has spawned the subagent, so this rule stands
        // last and the narrower ones get their turn before it.
        when: ({ body }) => JSON.stringify(body).includes('look around'),
        answer: { text: 'I look.', toolCalls: [{ name: 'exec_command', input: { cmd: 'echo from the subagent' } }] },
      },
    ]),
  )
  const app = await startApp({ env })
  const { page } = app
  await openSessionWith('codex', app, model, { wireProtocol: 'openai-responses' })
  await say(page, 'send one')
  await page.getByText('It works for me.').waitFor()
  await idle(page)
  expect(await page.getByRole('log').innerText()).not.toContain('I found it.')
  await page.getByRole('button', { name: /^Subagent: / }).click()
  await page.getByRole('log').getByText('I found it.').waitFor()
  // Here the prompt reaches the subagent as it was typed and its own rule answers, with no message
  // passed on by the main agent as in Claude Code.
  await goOn(page, 'and the tests?')
  await page.getByRole('log').getByText('They pass.').waitFor()
  await page.getByRole('button', { name: 'Back to the conversation' }).click()

  await say(page, 'serve it')
  await page.getByRole('button', { name: /^In the background: sleep 2; echo ready/ }).click()
  await page
    .getByRole('region', { name: /^Output of “sleep 2; echo ready/ })
    .getByText('ready to serve')
    .waitFor()
  await model.close()
})
