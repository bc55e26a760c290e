/*
 * Checks that conversations pass between the agents' own terminal programs and the app in both
 * directions. The real programs are run in a temporary home against the scripted model server, and
 * the app is started on the same home, so that both work on the same stored conversations. In the
 * first test the app imports what was said in the terminal and goes on with it. In the second the
 * terminal goes on with a conversation of the app. The recorded requests prove what an agent
 * knows, the page what the user sees.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { addProviderForAll, openSessionWith } from './support/allAgents'
import { closedEnvironment, freshHome, startApp, until } from './support/app'
import { idle, say, transcript } from './support/conversation'
import { pathWith } from './support/host'
import { type ModelServer, modelServer } from './support/modelServer'

/**
 * Resolved from the working directory, so the tests have to be started in the folder that holds
 * node_modules. The agents' folder below goes by the place of this module instead.
 */
const modules = path.resolve('node_modules')
/**
 * The package differs by system and processor: on Linux with x64 the folder ends in "-linux-x64".
 */
const claudeProgram = path.join(modules, `@anthropic-ai/claude-agent-sdk-${process.platform}-${process.arch}/claude`)
const agents = path.resolve(import.meta.dirname, 'agents/node_modules')
const nodeProgram = path.join(agents, `node-${process.platform}-${process.arch}/bin/node`)
const piScript = path.join(agents, '@earendil-works/pi-coding-agent/dist/bundle/cli.js')
const env = { PATH: pathWith(path.dirname(codexProgram)) }

/** The user talks with each agent in a terminal. Goes on with what Codex and pi have been told there. */
async function talkInTerminal(home: string, folder: string, model: ModelServer) {
  const codexHome = path.join(home, '.codex')
  fs.mkdirSync(codexHome, { recursive: true })
  // Codex is pointed at the scripted server by a provider of its own. env_key holds the name of a
  // variable, not a key, so DUMMY_KEY has to be set when the program is run.
  fs.writeFileSync(
    path.join(codexHome, 'config.toml'),
    `model = "scripted-model"\nmodel_provider = "s"\n[model_providers.s]\nname = "s"\nbase_url = "${model.url}/v1"\nwire_api = "responses"\nenv_key = "DUMMY_KEY"\n`,
  )
  const providers = {
    s: { baseUrl: model.url, api: 'anthropic-messages', apiKey: 'dummy', models: [{ id: 'scripted-model' }] },
  }
  fs.mkdirSync(path.join(home, '.pi/agent'), { recursive: true })
  fs.writeFileSync(path.join(home, '.pi/agent/models.json'), JSON.stringify({ providers }))
  fs.mkdirSync(path.join(home, '.local/bin'), { recursive: true })
  const piProgram = path.join(home, '.local/bin/pi')
  // A small script stands in for an installed pi. "$@" in quotes keeps a prompt of several words,
  // such as "the third riddle", one argument, and the mode makes the file executable.
  fs.writeFileSync(piProgram, `#!/bin/sh\nexec "${nodeProgram}" "${piScript}" "$@"\n`, { mode: 0o755 })
  const own = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'dummy', DUMMY_KEY: 'dummy', IS_SANDBOX: '1' }
  const run = async (program: string, args: readonly string[]) => {
    // The values in own come last and so win over the closed environment. Running in the project
    // folder ties the conversation to it.
    const child = spawn(program, args, { cwd: folder, env: { ...closedEnvironment(home), ...own }, stdio: 'ignore' })
    // The exit event gives code and signal, so this means an orderly end without an error. If the
    // program can't be started at all, once rejects and the test fails too.
    expect(await once(child, 'exit')).toEqual([0, null])
  }
  await Promise.all([
    run(claudeProgram, ['-p', 'the first riddle', '--model', 'scripted-model']),
    run(codexProgram, ['exec', '--skip-git-repo-check', 'the second riddle']),
    run(piProgram, ['-p', '--provider', 's', '--model', 'scripted-model', 'the third riddle']),
  ])
  // Both programs are told to take up their latest conversation, so no id has to be passed on. The
  // returned function keeps using the same home, folder and server through run.
  return (text: string) =>
    Promise.all([
      run(codexProgram, ['exec', '--skip-git-repo-check', 'resume', '--last', text]),
      run(piProgram, ['-p', '--continue', '--provider', 's', '--model', 'scripted-model', text]),
    ])
}

test('conversations from the terminal are imported with the keyboard alone, and the same agents go on with them', async () => {
  // Only prompts with "riddle" get "Time". A later one such as "and now the first" lacks the word
  // and gets the server's "ok", so the two answers can be told apart.
  const model = await modelServer([{ user: 'riddle', answer: { text: 'Time' } }])
  const home = freshHome()
  const folder = path.join(home, 'project')
  fs.mkdirSync(folder)
  const goOnInTerminal = await talkInTerminal(home, folder, model)

  const app = await startApp({ home, env })
  const { page } = app
  await addProviderForAll(app.page, model)
  await page.evaluate(() => {
    location.hash = '#/settings?tab=import'
  })
  const tree = page.getByRole('tree', { name: 'Conversations' })
  await tree.focus()
  // Space selects in the tree, Tab goes on to the button and Enter presses it. Three are imported,
  // one for each agent.
  await page.keyboard.press('Space')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await page.getByText('Imported: 3.').waitFor()

  for (const riddle of ['first', 'second', 'third']) {
    await page.evaluate(() => {
      location.hash = '#/settings?tab=import'
    })
    await tree.getByRole('treeitem', { name: new RegExp(`the ${riddle} riddle.*Imported`) }).click()
    await page.getByText('Time', { exact: true }).waitFor()
    await say(page, `and now the ${riddle}`)
    await page.getByText('ok', { exact: true }).waitFor({ timeout: 40_000 })
    await idle(page)
    // The new prompt does not contain the riddle itself, so finding it in the newest request
    // proves that the agent resumed the old conversation instead of beginning an empty one.
    expect(JSON.stringify(model.requests.at(-1)?.body)).toContain(`the ${riddle} riddle`)
  }

  await goOnInTerminal('outside the app')
  await page.evaluate(async () => {
    // This function runs inside the page, where the bridge is a global. The cast merely gives it a
    // type. Importing again has to bring in the turns added since the first import.
    const { pastSessions } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const { candidates } = await pastSessions.scan(0)
    await pastSessions.importSessions({ keys: candidates.map(({ key }) => key), models: {} })
  })
  // Claude Code's conversation is left out, since goOnInTerminal goes on with those of Codex and
  // pi alone.
  for (const riddle of ['second', 'third']) {
    await page.evaluate(() => {
      location.hash = '#/settings?tab=import'
    })
    await tree.getByRole('treeitem', { name: new RegExp(`the ${riddle} riddle.*Imported`) }).click()
    // The text can be on the page more than once, and waiting on several matches would fail
    // without first().
    await page.getByText('outside the app', { exact: true }).first().waitFor()
    await say(page, `and again the ${riddle}`)
    // "ok" is already on the page from earlier turns and can't mark the new answer, so the wait is
    // for the request itself.
    await until('the answer', async () => model.requests.at(-1)?.userText.includes(`and again the ${riddle}`))
    await idle(page)
    expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('outside the app')
  }
  await model.close()
})

test('what is said in the terminal in a conversation of the app, its agent knows and the user sees', async () => {
  // The pattern /^/ matches any result, even an empty one. The command for "serve" sleeps in the
  // background for 100 seconds, so the agent still has work running when the second message comes
  // from outside.
  const model = await modelServer([
    { toolResult: /^/, answer: { text: 'It runs.' } },
    {
      user: 'serve',
      answer: { toolCalls: [{ name: 'Bash', input: { command: 'sleep 100', run_in_background: true } }] },
    },
  ])
  const app = await startApp({ home: freshHome(), env })
  const { page, home } = app
  const folder = await openSessionWith('claude-code', app, model)
  // The program takes up the latest conversation in this folder, which is the one of the app.
  // Waiting for its exit makes sure that the turn is over before the app goes on.
  const sayOutside = async (text: string) => {
    const own = { ANTHROPIC_BASE_URL: model.url, ANTHROPIC_API_KEY: 'dummy' }
    const child = spawn(claudeProgram, ['-p', '--continue', text, '--model', 'scripted-model'], {
      ...{ cwd: folder, env: { ...closedEnvironment(home), ...own }, stdio: 'ignore' },
    })
    expect(await once(child, 'exit')).toEqual([0, null])
  }
  await say(page, 'in the app')
  await page.getByText('ok', { exact: true }).waitFor({ timeout: 60_000 })
  await idle(page)
  await sayOutside('the first secret')
  await say(page, 'serve')
  await page.getByText('It runs.').waitFor()
  await idle(page)
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('the first secret')
  // The agent can't start anew now, but it can be told.
  await sayOutside('the second secret')
  await say(page, 'and now')
  await idle(page)
  expect(JSON.stringify(model.requests.at(-1)?.body)).toContain('the second secret')
  // Keeps what user and assistant said. Entries of other roles, such as tool calls, become empty
  // lists and vanish in the flattening.
  const said = (await transcript(page)).flatMap(({ role, content }) => (/^(user|assistant)$/.test(role) ? content : []))
  const [before, between, after] = [
    ['in the app', 'ok'],
    ['serve', 'It runs.'],
    ['and now', 'ok'],
  ]
  // The two secrets must stand between the turns of the app, in the order they were said, each
  // with the "ok" it got in the terminal. Comparing the whole list of ten also rules out that a
  // turn is missing or shown twice.
  expect(said).toEqual([...before, 'the first secret', 'ok', ...between, 'the second secret', 'ok', ...after])
  const shown = page.getByRole('log', { name: 'Conversation' })
  for (const text of ['the first secret', 'the second secret']) await shown.getByText(text, { exact: true }).waitFor()
  await model.close()
})
