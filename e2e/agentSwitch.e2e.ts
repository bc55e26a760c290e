/*
 * Lets one session change between coding agents and checks what each of them is told. choose picks
 * the agent in the model menu, a scripted model answers for them all, and the latest request shows
 * which earlier words reached it. The other tests take the cases in which a change is held up: an
 * agent that can't start, a turn still running, work in the background, and an agent that is not
 * installed. Choosing alone is not enough; it is the next message that brings the new agent to
 * work.
 */
import path from 'node:path'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi, openSessionWith } from './support/allAgents'
import { freshHome, startApp } from './support/app'
import { idle, say } from './support/conversation'
import { pathWith } from './support/host'
import { modelServer } from './support/modelServer'

/**
 * Only the first test passes this on. The others start without it, and there Codex counts as not
 * installed.
 */
const env = { PATH: pathWith(path.dirname(codexProgram)) }

async function choose(page: Page, agent: string): Promise<void> {
  // The button keeps this name whichever agent is chosen, because the model stays the same.
  await page.getByRole('button', { name: 'Model: Scripted model' }).click()
  await page.getByRole('radio', { name: agent }).click()
  await page.keyboard.press('Escape')
}

test('a session goes from one agent to the next; each knows what was said, and goes on where it was when it comes back', async () => {
  const home = freshHome()
  installPi(home)
  // Later messages stand first. A request that carries the earlier ones too would otherwise match
  // an older entry and get its answer.
  const model = await modelServer([
    // Whoever takes over reads what the user has said before.
    { user: /pi, once more/, answer: { text: 'pi is back.' } },
    { user: /Codex, once more/, answer: { text: 'Codex is back.' } },
    { user: /Claude, which words/, answer: { text: 'Heron, otter and newt.' } },
    { user: /pi, add newt/, answer: { text: 'And newt.' } },
    { user: /Codex, add otter/, answer: { text: 'Otter, too.' } },
    { user: /My word is heron/, answer: { text: 'Heron, noted.' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  await openSessionWith('claude-code', app, model)
  // Reads the list anew at each call, so it has to be called after the awaited answer has come.
  const lastRequest = () => JSON.stringify(model.requests.at(-1)?.body)

  await say(page, 'My word is heron')
  await page.getByText('Heron, noted.').waitFor()
  await idle(page)
  await choose(page, 'Codex')
  await say(page, 'Codex, add otter')
  await page.getByText('Otter, too.').waitFor({ timeout: 40_000 })
  await page.getByText('Continued with Codex').waitFor()
  expect(lastRequest()).toContain('Heron, noted.')
  await idle(page)

  await choose(page, 'pi')
  await say(page, 'pi, add newt')
  await page.getByText('And newt.').waitFor({ timeout: 40_000 })
  // Checks the order as well as the presence. JSON.stringify escapes line breaks, so the dots can
  // run across the whole request.
  expect(lastRequest()).toMatch(/Heron, noted\..*Otter, too\./)
  await idle(page)

  await choose(page, 'Claude Code')
  await say(page, 'Claude, which words')
  await page.getByText('Heron, otter and newt.').waitFor({ timeout: 40_000 })
  // Its own part stands in its own conversation, and only there.
  expect(lastRequest().match(/Heron, noted\./g)).toHaveLength(1)
  expect(lastRequest()).toMatch(/Otter, too\..*And newt\./)
  await idle(page)

  // Each agent returns to a conversation that already holds its own answer. Finding that twice
  // would mean it was told its own words again as news; Claude's last answer, which it has not
  // seen, must be there.
  for (const [agent, own] of [
    ['Codex', /Otter, too\./g],
    ['pi', /And newt\./g],
  ] as const) {
    await choose(page, agent)
    await say(page, `${agent}, once more`)
    await page.getByText(`${agent} is back.`).waitFor({ timeout: 40_000 })
    expect(lastRequest().match(own)).toHaveLength(1)
    expect(lastRequest()).toContain('Heron, otter and newt.')
    await idle(page)
  }
  await model.close()
})

test('the agent changes between turns: one that can not start gives way, and work in the background ends only when told to', async () => {
  const home = freshHome()
  installPi(home, { isBroken: true })
  // Holds the turn with the background command open until pi has been chosen, so that the choice
  // surely falls into a running turn.
  let isPiChosen = false
  // The command sleeps for five minutes, so it is still running when the switch is asked for.
  const serve = { command: 'sleep 300', description: 'Serve the page', run_in_background: true }
  const model = await modelServer([
    { user: /and now/, answer: { text: 'pi is here.' } },
    { user: /still there/, answer: { text: 'Claude is here.' } },
    { user: /serve it/, answer: { toolCalls: [{ name: 'Bash', input: serve }] } },
    { toolResult: /./, answer: { text: 'It is served.', until: () => isPiChosen } },
    { user: /begin/, answer: { text: 'Claude begins.' } },
  ])
  const app = await startApp({ home })
  const { page } = app
  await openSessionWith('claude-code', app, model)
  await choose(page, 'pi')
  await say(page, 'begin')
  await page.getByText('pi could not be started, so Claude Code stays.').waitFor({ timeout: 40_000 })
  // The message is given to the agent that stayed, so nothing has to be typed again.
  await page.getByRole('button', { name: 'Try again' }).click()
  await page.getByText('Claude begins.').waitFor()
  await idle(page)
  // Puts a working pi in place of the broken one, so from here on only the running turn and the
  // background work stand in the way.
  installPi(home)

  await say(page, 'serve it')
  // The Stop button shows that the turn has begun. pi chosen now has to wait for the next message.
  await page.getByRole('button', { name: 'Stop', exact: true }).waitFor()
  await choose(page, 'pi')
  await page.getByText('pi continues with your next message.').first().waitFor()
  isPiChosen = true
  await page.getByText('In the background: Serve the page').waitFor()

  // The turn is over but the command still runs, so sending makes the app ask. This first answer
  // keeps Claude Code and its work; the second one further down ends the work, and the entry for
  // it disappears.
  await say(page, 'still there?')
  await page.getByText('Claude Code still works in the background.').waitFor()
  await page.getByText('Stay with Claude Code').click()
  await page.getByRole('button', { name: 'Answer' }).click()
  await page.getByText('Claude is here.').waitFor()
  await idle(page)

  await choose(page, 'pi')
  await say(page, 'and now?')
  await page.getByText('End it and switch to pi').click()
  await page.getByRole('button', { name: 'Answer' }).click()
  await page.getByText('pi is here.').waitFor({ timeout: 40_000 })
  await page.getByText('In the background: Serve the page').waitFor({ state: 'detached' })

  // Nothing of it lies on this computer, and nothing can be fetched.
  await choose(page, 'Codex')
  await page.getByText('Codex isn’t installed on this computer yet.').waitFor()
  await page.getByRole('button', { name: 'Install' }).click()
  // After the failed installation the session is still with pi, the agent it had before.
  await page.getByRole('button', { name: 'Model: Scripted model' }).filter({ hasText: 'pi' }).waitFor()
  await model.close()
})

test('a first message has a missing agent fetched, and is still there when that fails', async () => {
  const model = await modelServer()
  const app = await startApp()
  const { page } = app
  await openSessionWith('claude-code', app, model)
  // A new session has no agent at work yet, so the missing one is needed for its very first
  // message.
  await page.keyboard.press('Control+N')
  await choose(page, 'Codex')
  await page.getByText('Codex isn’t installed on this computer yet.').waitFor()
  await say(page, 'come here')
  await page.getByText(/and fetching it failed/).waitFor()
  // The failed start must not swallow the message: it is looked for in the text box, not in the
  // conversation.
  await page.getByRole('main').getByRole('textbox').getByText('come here').waitFor()
  await model.close()
})
