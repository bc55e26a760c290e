/*
 * Puts each agent kind through the same list of situations, from a greeting to a killed process.
 * `AGENTS` turns an intention, such as running a command, into the tool call that the agent in
 * question knows. `CASES` uses it to script the model, acts in the window, and then looks at the
 * page, the disk or the recorded requests. The cases depend on their order, because they share one
 * conversation and a later one asks for words of the first. After each case the session has to
 * come to rest before the next begins.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import { expect, test, vi } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { agentOf } from './support/agentProcess'
import { addProviderForAll, beginSession, installPi } from './support/allAgents'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { idle, say, transcript } from './support/conversation'
import { pathWith } from './support/host'
import { type Answer, type ModelServer, modelServer } from './support/modelServer'

// What a user does with an agent, the same for all three. Where they differ, the table of agents says how.

vi.setConfig({ testTimeout: 300_000 })

const env = { PATH: pathWith(path.dirname(codexProgram)) }
/** Before its first answer an agent is looked for and started. */
const SLOWLY = { timeout: 60_000 }

/**
 * Taken from `Answer`, so that it follows the type which the scripted model accepts.
 */
type Call = NonNullable<Answer['toolCalls']>[number]
/**
 * What the questions of all agents have in common. Each `ask` adds what its own tool wants
 * besides, such as `multiSelect` or an `id`.
 */
type Question = {
  readonly question: string
  readonly header: string
  readonly options: readonly { readonly label: string; readonly description: string }[]
}

interface Ways {
  /** The model's calls of the agent's own tools. */
  readonly run: (command: string) => Call
  readonly ask: (question: Question) => Call
  /** Missing: it has no tool for the steps of its work. */
  readonly plan?: (steps: readonly string[]) => Call
  /** A short conversation is not summed up. */
  readonly keepsShortOnes?: boolean
}

const AGENTS: Readonly<Record<AgentKind, Ways>> = {
  'claude-code': {
    run: (command) => ({ name: 'Bash', input: { command, description: 'Make a file' } }),
    ask: (question) => ({ name: 'AskUserQuestion', input: { questions: [{ ...question, multiSelect: false }] } }),
    // The text of a step fills both `content` and `activeForm`, so the page shows the same words
    // whichever of the two it takes.
    plan: (steps) => ({
      name: 'TodoWrite',
      input: { todos: steps.map((content) => ({ content, activeForm: content, status: 'in_progress' })) },
    }),
  },
  codex: {
    // Asks to run outside the sandbox, so that the command needs the user's permission, as the
    // cases expect.
    run: (cmd) => ({ name: 'exec_command', input: { cmd, sandbox_permissions: 'require_escalated' } }),
    ask: (question) => ({ name: 'request_user_input', input: { questions: [{ ...question, id: 'one' }] } }),
    plan: (steps) => ({
      name: 'update_plan',
      input: { plan: steps.map((step) => ({ step, status: 'in_progress' })) },
    }),
  },
  pi: {
    run: (command) => ({ name: 'bash', input: { command } }),
    ask: (question) => ({ name: 'AskUserQuestion', input: { questions: [question] } }),
    keepsShortOnes: true,
  },
}

/**
 * The ways of the agent are spread into the scene, so a case names just those parts that it uses.
 */
interface Scene extends Ways {
  readonly app: RunningApp
  readonly page: RunningApp['page']
  readonly model: ModelServer
  readonly folder: string
}

/** One after the other in one session. */
const CASES: Readonly<Record<string, (scene: Scene) => Promise<void>>> = {
  async 'shows what it thinks and says'({ page, model }) {
    // The answer comes in three pieces, one of them bold. The page has to join them and show
    // "Hello there." without the asterisks.
    model.script({ user: 'greet me', answer: { thinking: 'how?', text: ['Hello ', '**there**', '.'] } })
    await say(page, 'greet me')
    await page.getByText('Hello there.').waitFor(SLOWLY)
  },
  async 'runs what is allowed, and nothing else'({ page, model, folder, run }) {
    // `/^/` matches whatever the tool returns, so the turn ends with the same words after Allow
    // and after Deny.
    model.script(
      { toolResult: /^/, answer: { text: 'That was it.' } },
      { user: 'make one', answer: { toolCalls: [run('touch one')] } },
      { user: 'make two', answer: { toolCalls: [run('touch two')] } },
    )
    for (const [name, button] of [
      ['one', 'Allow'],
      ['two', 'Deny'],
    ] as const) {
      await say(page, `make ${name}`)
      await page
        .getByRole('region', { name: 'The agent is waiting for you' })
        .getByText(`touch ${name}`, { exact: true })
        .waitFor()
      await page.getByRole('button', { name: button, exact: true }).click()
      await idle(page)
    }
    // `touch` with a bare name makes its file in the folder of the session, so the disk shows
    // which of the two commands has run.
    expect(['one', 'two'].map((name) => fs.existsSync(path.join(folder, name)))).toEqual([true, false])
  },
  async 'asks the user'({ page, model, ask }) {
    const options = ['red', 'blue'].map((label) => ({ label, description: label }))
    const question = { question: 'Which colour?', header: 'Colour', options }
    // The last answer hangs on the word "blue" in the tool result: the choice has to get from the
    // page through the agent to the model.
    model.script(
      { toolResult: 'blue', answer: { text: 'Blue it is.' } },
      { user: 'ask me', answer: { toolCalls: [ask(question)] } },
    )
    await say(page, 'ask me')
    await page.getByRole('radio', { name: 'blue' }).check()
    await page.getByRole('button', { name: 'Answer', exact: true }).click()
    await page.getByText('Blue it is.').waitFor()
  },
  async 'shows how far it is with its plan'({ page, model, plan }) {
    // An agent without such a tool passes this case at once.
    if (!plan) return
    model.script(
      // It stands there while the agent works.
      { toolResult: /^/, answer: { text: ['I ', 'go ', 'on.'], delayMs: 1500 } },
      { user: 'plan it', answer: { toolCalls: [plan(['Paint the door'])] } },
    )
    await say(page, 'plan it')
    await page.getByRole('button', { name: /Paint the door/ }).waitFor()
  },
  async 'goes on when its key changes in mid-turn'({ page, model, run }) {
    // The text comes before the tool call, which leaves time to change the key while the agent is
    // still answering.
    model.script(
      { toolResult: /^/, answer: { text: 'It went on.' } },
      { user: 'work on', answer: { ...slowly('tack', 40), toolCalls: [run('touch three')] } },
    )
    await say(page, 'work on')
    await page
      .getByText(/tack5\b/)
      .first()
      .waitFor()
    await addProviderForAll(page, model, { key: 'another-key' })
    await page.getByRole('button', { name: 'Allow', exact: true }).click()
    await page.getByText('It went on.').waitFor()
    // The latest request is the one that brings the tool result, made after the change, so it must
    // carry the new key.
    expect(JSON.stringify(model.requests.at(-1)?.headers)).toContain('another-key')
    // Had the turn been started over for the new key, its text would stand in the transcript more
    // than once.
    expect((await transcript(page)).filter(({ content }) => content.includes('tack5 '))).toHaveLength(1)
  },
  async 'stops at once, and goes on'({ page, model }) {
    model.script({ user: 'take your time', times: 1, answer: slowly('tick') })
    await say(page, 'take your time')
    // The word boundary tells `tick5` from `tick50`. `first()` is needed because `waitFor` fails
    // when several elements match.
    await page
      .getByText(/tick5\b/)
      .first()
      .waitFor()
    await page.keyboard.press('Escape')
    await page.getByText('Stopped before the agent was done').waitFor()
    await idle(page)
    await say(page, 'and now')
    // It is enough that the message reaches the model; no particular answer is expected.
    await hears(model, 'and now')
  },
  async 'is killed in mid-turn, says so once, and goes on with what it knows'({ app, page, model }) {
    model.script({ user: 'once more', times: 1, answer: slowly('tock') })
    await say(page, 'once more')
    await page
      .getByText(/tock5\b/)
      .first()
      .waitFor()
    // SIGKILL can't be caught, so the agent gets no chance to say goodbye; the app has to notice
    // the end by itself.
    process.kill(agentOf(app), 'SIGKILL')
    await page.getByText('The agent ended unexpectedly').waitFor()
    await idle(page)
    expect(await page.getByText('The agent ended unexpectedly').count()).toBe(1)
    await say(page, 'what did I say first')
    // "greet me" comes from the first case. The agent that was started anew must still have it in
    // its conversation.
    expect(await hears(model, 'what did I say first')).toContain('greet me')
  },
  async 'sums the conversation up when it is told to'({ page, model, keepsShortOnes }) {
    // The tale has 17 × 6000 = 102000 characters. It is told only to an agent that would leave a
    // short conversation as it is.
    model.script(
      { user: /summar/i, answer: { text: 'The user likes blue.' } },
      { user: 'a tale', times: 1, answer: { text: 'once upon a time '.repeat(6000) } },
    )
    if (keepsShortOnes) {
      await say(page, 'tell me a tale')
      await until('a tale', async () => (await transcript(page)).some(({ content }) => content.startsWith('once upon')))
      await idle(page)
    }
    await say(page, '/compact')
    await until('the summary', async () => (await transcript(page)).some(({ role }) => role === 'compact_boundary'))
    await idle(page)
    await say(page, 'which colour')
    // The summary stands in the next request, so the agent really goes on from it.
    expect(await hears(model, 'which colour')).toContain('The user likes blue.')
  },
}

/** All that the model is told with this, also by an agent that has to start first. */
async function hears(model: ModelServer, text: string): Promise<string> {
  // Looks up the last request at each call, so the wait below sees new ones as they arrive. The
  // model must have been asked at least once before.
  const told = () => JSON.stringify(model.requests.at(-1)?.body)
  await until(text, async () => told().includes(text), SLOWLY.timeout)
  return told()
}

/**
 * `slowly('tick', 3)` gives "tick0 ", "tick1 " and "tick2 ". The numbers let a case act at a known
 * point of an answer that is still running.
 */
const slowly = (word: string, length = 300): Answer => ({
  text: Array.from({ length }, (_, index) => `${word}${index} `),
  delayMs: 50,
})

test.each(AGENT_KINDS)('%s does what its user wants, on good days and on bad ones', async (agentKind) => {
  const home = freshHome()
  installPi(home)
  const model = await modelServer()
  const app = await startApp({ home, env })
  const { page } = app
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  const providerId = await addProviderForAll(page, model)
  await beginSession(page, agentKind, folder, providerId, 'ask')
  for (const [what, act] of Object.entries(CASES)) {
    // Names the agent and the case in the message, as one test covers them all, and keeps the
    // first error as its cause.
    await act({ app, page, model, folder, ...AGENTS[agentKind] }).catch((error) => {
      throw new Error(`${agentKind} fails where it "${what}"`, { cause: error })
    })
    await idle(page)
  }
  await model.close()
})
