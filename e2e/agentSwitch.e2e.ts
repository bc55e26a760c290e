import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { codexProgram } from '../src/main/agents/codex/testing'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { bash, idle, say } from './support/conversation'
import { type ModelServer, modelServer } from './support/modelServer'

const agents = path.resolve(import.meta.dirname, 'agents/node_modules')
const env = { PATH: `${path.dirname(codexProgram)}:${path.dirname(process.execPath)}:/usr/bin:/bin` }

/** Opens a session with Claude Code on a model that every agent can use. */
async function openSession({ page, home }: RunningApp, { url }: ModelServer): Promise<void> {
  const workingDir = path.join(home, 'project')
  fs.mkdirSync(workingDir)
  await page.evaluate(
    async ({ baseUrl, workingDir }) => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      const models = [{ id: 'scripted-model', name: 'Scripted model', contextWindow: 200_000 }]
      const runtime = { baseUrl, wireProtocol: 'anthropic-messages' as const, models }
      const saved = await maker.saveCustomProvider({
        provider: {
          id: 'scripted',
          name: 'Scripted',
          auth: { method: 'apiKey' },
          runtimes: { 'claude-code': runtime, codex: runtime, pi: runtime },
        },
        apiKeys: { 'claude-code': 'dummy-key', codex: 'dummy-key', pi: 'dummy-key' },
      })
      if (!saved.ok) throw new Error('the provider was not saved')
      const session = { workingDir, workspaceKind: 'project', model: 'scripted-model', providerId: saved.id } as const
      const how = { agentKind: 'claude-code', effort: null, permissionMode: 'bypassPermissions' } as const
      const { sessionId } = await maker.createSession({ ...session, ...how })
      location.hash = `#/cc-agent/${sessionId}`
    },
    { baseUrl: url, workingDir },
  )
  await page.getByRole('log').waitFor()
}

async function choose(page: Page, agent: string): Promise<void> {
  await page.getByRole('button', { name: 'Model: Scripted model' }).click()
  await page.getByRole('radio', { name: agent }).check()
  await page.keyboard.press('Escape')
}

/** As whoever works with it in the terminal has it. */
function installPi(home: string): void {
  const node = path.join(agents, `node-${process.platform}-${process.arch}/bin/node`)
  const script = path.join(agents, '@earendil-works/pi-coding-agent/dist/bundle/cli.js')
  const folder = path.join(home, '.local/bin')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'pi'), `#!/bin/sh\nexec "${node}" "${script}" "$@"\n`, { mode: 0o755 })
}

test('a session goes from one agent to the next; each knows what was said, and the first goes on where it was', async () => {
  const home = freshHome()
  installPi(home)
  const model = await modelServer([
    // Whoever takes over reads what the user has said before.
    { user: /Claude, which words/, answer: { text: 'Heron, otter and newt.' } },
    { user: /pi, add newt/, answer: { text: 'And newt.' } },
    { user: /Codex, add otter/, answer: { text: 'Otter, too.' } },
    { user: /My word is heron/, answer: { text: 'Heron, noted.' } },
  ])
  const app = await startApp({ home, env })
  const { page } = app
  await openSession(app, model)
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
  expect(lastRequest()).toMatch(/Heron, noted\..*Otter, too\./)
  await idle(page)

  await choose(page, 'Claude Code')
  await say(page, 'Claude, which words')
  await page.getByText('Heron, otter and newt.').waitFor({ timeout: 40_000 })
  // Its own part stands in its own conversation, and only there.
  expect(lastRequest().match(/Heron, noted\./g)).toHaveLength(1)
  expect(lastRequest()).toMatch(/Otter, too\..*And newt\./)
  await model.close()
})
