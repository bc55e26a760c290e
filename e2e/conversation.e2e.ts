import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { type ModelServer, modelServer, type Rule } from './support/modelServer'

// One message travels the whole road: composer, queue, session, Claude Code, model proxy, and back into the chat.

test('an answer streams into the chat and is there again after a restart', async () => {
  const home = freshHome()
  const model = await modelServer([{ user: 'greet me', answer: { text: ['Hello ', 'from ', 'the scripted model.'] } }])
  const app = await startApp({ home })
  await openSession(app, model)
  await say(app.page, 'greet me')
  await app.page.getByText('Hello from the scripted model.').waitFor()
  await idle(app.page)
  await app.quit()

  const again = await startApp({ home })
  await again.page.getByText('Hello from the scripted model.').waitFor()
  expect(await again.page.getByText('greet me', { exact: true }).count()).toBeGreaterThan(0)
  expect(await again.page.getByText('Hello from the scripted model.').count()).toBe(1)
  await model.close()
})

test('the agent asks before it runs a command: one is allowed, one denied', async () => {
  const model = await modelServer([
    bash('write the file', 'echo made-by-the-agent > proof.txt'),
    bash('delete the file', 'rm proof.txt'),
    { toolResult: /./, answer: { text: 'The turn is over.' } },
  ])
  const app = await startApp()
  const folder = await openSession(app, model)
  await say(app.page, 'write the file')
  await app.page.getByRole('button', { name: 'Allow', exact: true }).click()
  await app.page.getByText('The turn is over.').waitFor()
  expect(fs.readFileSync(path.join(folder, 'proof.txt'), 'utf8')).toBe('made-by-the-agent\n')
  await idle(app.page)

  await say(app.page, 'delete the file')
  await app.page.getByRole('button', { name: 'Deny', exact: true }).click()
  await idle(app.page)
  expect(fs.existsSync(path.join(folder, 'proof.txt'))).toBe(true)
  await model.close()
})

const bash = (user: string, command: string): Rule => ({
  user,
  answer: { toolCalls: [{ name: 'Bash', input: { command, description: user } }] },
})

/** Adds the scripted server as a provider and opens a new session on it in a folder of its own. */
async function openSession(app: RunningApp, model: ModelServer): Promise<string> {
  const folder = path.join(app.home, 'project')
  fs.mkdirSync(folder, { recursive: true })
  await app.page.evaluate(
    async ({ url, workingDir }) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const models = [{ id: 'scripted-model', name: 'Scripted model', contextWindow: 200_000 }]
      const runtime = { baseUrl: url, wireProtocol: 'anthropic-messages' as const, models }
      const saved = await maker.saveCustomProvider({
        provider: {
          id: 'scripted',
          name: 'Scripted',
          auth: { method: 'apiKey' },
          runtimes: { 'claude-code': runtime },
        },
        apiKeys: { 'claude-code': 'dummy-key' },
      })
      if (!saved.ok) throw new Error('the provider was not saved')
      const { sessionId } = await maker.createSession({
        agentKind: 'claude-code',
        workingDir,
        workspaceKind: 'project',
        model: 'scripted-model',
        providerId: saved.id,
        effort: null,
        permissionMode: 'default',
      })
      location.hash = `#/cc-agent/${sessionId}`
    },
    { url: model.url, workingDir: folder },
  )
  return folder
}

async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('textbox').click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** Waits until no turn runs. */
async function idle(page: Page): Promise<void> {
  await until('the turn to end', () =>
    page.evaluate(async () => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      return (await maker.listActive()).every((session) => !session.isTurnRunning)
    }),
  )
}
