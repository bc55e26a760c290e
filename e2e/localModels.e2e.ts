/*
 * Three tests take local model programs from the settings page to an answer in a conversation:
 * Ollama as a scripted server, LM Studio and llama.cpp as launcher scripts put where the app can
 * find them. Each test starts from a fresh home and steers the app with environment variables
 * given to `startApp`. `openProviders` leads to the settings, and `openSessionOn` creates a
 * session through the page's `hostBridge` and opens it, without going through the form for a new
 * session. Around that, the tests check what happens to a download or a server when the view
 * closes, the user stops it, or the app quits.
 */
import fs from 'node:fs'
import path from 'node:path'
import { AGENT_KINDS, type AgentKind } from '@marnu/maker-shared/agentKinds'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { installPi } from './support/allAgents'
import { freshHome, type RunningApp, startApp } from './support/app'
import { idle, openConversation, say } from './support/conversation'
import { freePort } from './support/host'
import { modelServer } from './support/modelServer'
import { ollamaServer } from './support/ollamaServer'

/**
 * Sets the address directly and waits for the heading, so that callers can look for a provider's
 * button right away. It works from whatever page the app is on, and is used several times in a
 * test.
 */
async function openProviders({ page }: RunningApp): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=providers'
  })
  await page.getByRole('heading', { name: 'Model providers' }).waitFor()
}

/** A session on the first model of a provider. */
async function openSessionOn(
  { page, home }: RunningApp,
  providerId: string,
  agentKind: AgentKind = 'claude-code',
): Promise<void> {
  const workingDir = path.join(home, 'project')
  // The llama.cpp test comes here once for each kind of agent with the same home; without
  // `recursive` the second call would throw because the folder exists.
  fs.mkdirSync(workingDir, { recursive: true })
  const address = await page.evaluate(
    async ({ providerId, agentKind, workingDir }) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const { providers } = await maker.listProviders()
      // A provider that is missing, or has no model for this kind of agent, leaves `model`
      // undefined, and the session is then asked for with an empty model id.
      const [model] = providers.find(({ id }) => id === providerId)?.models[agentKind] ?? []
      const { sessionId } = await maker.createSession({
        agentKind,
        workingDir,
        workspaceKind: 'project',
        model: model?.id ?? '',
        providerId,
        effort: null,
        permissionMode: 'ask',
      })
      return `#/cc-agent/${sessionId}`
    },
    { providerId, agentKind, workingDir },
  )
  await openConversation(page, address)
}

test('a model is fetched with Ollama, in spite of a pause and a closed view, and then answers', async () => {
  const home = freshHome()
  const answers = await modelServer([{ user: 'who are you', answer: { text: 'A model on this computer.' } }])
  const OLLAMA_MODELS = path.join(home, 'ollama-models')
  const ollama = await ollamaServer(OLLAMA_MODELS, answers)
  // The pull halts at 40, which leaves time to press Pause and gives both polls below a fixed
  // number to wait for.
  ollama.holdAt = 40
  const app = await startApp({ home, env: { OLLAMA_HOST: ollama.url, OLLAMA_MODELS } })
  const { page } = app
  await openProviders(app)
  await page.getByRole('button', { name: 'Ollama' }).click()
  await page.getByText('Running, version 0.14.2').waitFor()
  await page.getByRole('button', { name: 'Download Qwen3 4B' }).click()
  const progress = page.getByRole('progressbar', { name: 'Download Qwen3 4B' })
  const percent = () => progress.evaluate((bar) => (bar as HTMLProgressElement).value)
  await expect.poll(percent).toBe(40)
  await page.getByRole('button', { name: 'Pause download' }).click()
  await page.getByText(/^Paused/).waitFor()

  // The host goes on with it, whatever becomes of the window.
  await page.reload()
  // The page has just lost all its own state, so the 40 must have come from the host.
  await expect.poll(percent).toBe(40)
  await page.getByRole('button', { name: 'Resume download' }).click()
  await page.getByText(/^Downloading/).waitFor()
  // The progress bar has to be gone before the pull may finish, so that the download ends while no
  // view is watching it.
  await openSettingsElsewhere(app)
  ollama.finishPulls()
  await openProviders(app)
  await page.getByRole('button', { name: /^Ollama/ }).click()
  await page.getByRole('button', { name: 'Options for Qwen3 4B' }).first().waitFor()

  await openSessionOn(app, 'marnu-ollama')
  await say(page, 'who are you')
  await page.getByText('A model on this computer.').waitFor()
  await idle(page)
  // Looks at what reached the model behind Ollama: the name must be the one that Ollama uses, not
  // the label `Qwen3 4B` from the page.
  expect(answers.requests.find(({ userText }) => userText.includes('who are you'))).toMatchObject({
    protocol: 'anthropic-messages',
    model: 'qwen3:4b',
  })
  await ollama.close()
  await answers.close()
})

async function openSettingsElsewhere({ page }: RunningApp): Promise<void> {
  await page.evaluate(() => {
    location.hash = '#/settings?tab=general'
  })
  await page.getByRole('progressbar').waitFor({ state: 'detached' })
}

test('LM Studio is found where the user has installed it, and serves agents with enough context', async () => {
  const home = freshHome()
  const bin = path.join(home, '.lmstudio/bin')
  fs.mkdirSync(bin, { recursive: true })
  // `exec` replaces the shell with Node, so a signal sent to the launcher's process reaches the
  // script itself, and `"$@"` hands over the arguments unchanged. `path.resolve` starts from the
  // working directory, so the tests must be run from the folder that contains `e2e`.
  const launcher = `#!/bin/sh\nexec "${process.execPath}" "${path.resolve('e2e/support/lmStudio.mjs')}" "$@"\n`
  fs.writeFileSync(path.join(bin, 'lms'), launcher, { mode: 0o755 })
  // `.lmstudio/bin` is left out on purpose of this search path: the app has to look for `lms` in
  // the user's home. Node and Codex still need their folders here.
  const PATH = [path.dirname(codexProgram), path.dirname(process.execPath), '/usr/bin', '/bin'].join(':')
  const app = await startApp({ home, env: { TOVRA_LMSTUDIO_PORT: String(await freePort()), PATH } })
  const { page } = app
  await openProviders(app)
  await page.getByRole('button', { name: 'LM Studio' }).click()
  await page.getByText('Starts when a session needs it').waitFor()
  await page.getByRole('button', { name: 'Start', exact: true }).click()
  await page.getByText('Qwen3 8B').waitFor()
  await page.getByText('Get more models in LM Studio itself.').waitFor()
  await page.getByRole('button', { name: 'Use with agents' }).click()
  await page.getByRole('heading', { name: 'New session' }).waitFor()
  await openProviders(app)
  await page.getByRole('button', { name: /^LM Studio/ }).click()
  // The server is stopped again, so that the message sent below has to start it without a click on
  // Start.
  await page.getByRole('button', { name: 'Stop', exact: true }).click()
  await page.getByText('Starts when a session needs it').waitFor()

  await openSessionOn(app, 'marnu-lmstudio', 'codex')
  await say(page, 'hello')
  // The number is part of the awaited text, so an answer that reports another context size fails
  // the test.
  await page.getByText('Hello with 65536 tokens.').waitFor()
  await app.quit()
})

test('llama.cpp starts with the first message of a session, serves every agent, and ends with the app', async () => {
  const home = freshHome()
  // The test picks the port itself because it has to ask the server for its health later, even
  // after the app has gone.
  const LLAMA_ARG_PORT = String(await freePort())
  installPi(home)
  const bin = path.join(home, 'bin')
  const script = path.resolve('e2e/support/llamaServer.mjs')
  fs.mkdirSync(bin, { recursive: true })
  const launcher = `#!/bin/sh\nexec "${process.execPath}" "${script}" "$@"\n`
  fs.writeFileSync(path.join(bin, 'llama-server'), launcher, { mode: 0o755 })
  const id = `model-${'a1'.repeat(12)}`
  // Lays out a model as if it had been downloaded already. The id names the folder and stands in
  // `model.json` too, and `size: 4` agrees with the four bytes of `GGUF` in the file.
  const folder = path.join(home, 'data/local-models/llama.cpp/models', id)
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'small.gguf'), 'GGUF')
  fs.writeFileSync(
    path.join(folder, 'model.json'),
    JSON.stringify({ id, repo: 'me/small', file: 'small.gguf', size: 4 }),
  )
  // Here the launcher's folder comes first in the search path, so `llama-server` is found by its
  // name, before an installed one.
  const PATH = [bin, path.dirname(codexProgram), path.dirname(process.execPath), '/usr/bin', '/bin'].join(':')
  const app = await startApp({ home, env: { LLAMA_ARG_PORT, PATH } })
  const { page } = app
  await openProviders(app)
  await page.getByRole('button', { name: 'llama.cpp' }).click()
  await page.getByText('Starts when a session needs it').waitFor()
  await page.getByRole('button', { name: 'Use with agents' }).click()
  await page.getByRole('heading', { name: 'New session' }).waitFor()

  for (const agentKind of AGENT_KINDS) {
    await openSessionOn(app, 'marnu-llama-cpp', agentKind)
    await say(page, 'hello')
    await page.getByRole('log').getByText('Hello from this computer.').waitFor()
    await idle(page)
  }
  // A refused connection makes `fetch` reject; that is turned into false, so that the poll at the
  // end can wait for it instead of failing.
  const isUp = () =>
    fetch(`http://127.0.0.1:${LLAMA_ARG_PORT}/health`).then(
      ({ ok }) => ok,
      () => false,
    )
  // The server must be seen running before the app quits, otherwise finding it down afterwards
  // would prove nothing.
  expect(await isUp()).toBe(true)
  expect(await app.quit()).toBe(0)
  await expect.poll(isUp).toBe(false)
})
