import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { type RunningApp, until } from './host'
import type { ModelServer, Rule } from './modelServer'

/** Adds the scripted server as a provider and opens a new session on it in a folder of its own. */
export async function openSession(
  app: RunningApp,
  model: ModelServer,
  folder = path.join(app.home, 'project'),
): Promise<string> {
  fs.mkdirSync(folder, { recursive: true })
  const address = await app.page.evaluate(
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
        permissionMode: 'ask',
      })
      return `#/cc-agent/${sessionId}`
    },
    { url: model.url, workingDir: folder },
  )
  await openConversation(app.page, address)
  // The page knows the new provider.
  await app.page.getByRole('button', { name: 'Model: Scripted model' }).waitFor()
  return folder
}

// Of two conversations, the first one and its composer stand there a moment longer than the address says.
const shownNow = '[role="log"]:not([data-former])'

/** Goes to a session by the hash of its address. */
export async function openConversation(page: Page, hash: string): Promise<void> {
  await page.evaluate((to) => {
    if (location.hash === to) return
    document.querySelector('[role="log"]')?.setAttribute('data-former', '')
    location.hash = to
  }, hash)
  await page.locator(shownNow).waitFor()
}

/** Does what leads to another session, and waits for its conversation. */
export async function leadToConversation(page: Page, lead: () => Promise<unknown>): Promise<void> {
  await page.evaluate(() => document.querySelector('[role="log"]')?.setAttribute('data-former', ''))
  await lead()
  await page.locator(shownNow).waitFor()
}

export async function say(page: Page, text: string): Promise<void> {
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}

/** Runs in the page: what it asks of the host goes out only after this time. */
export function holdRequests(ms: number): void {
  const { send } = WebSocket.prototype
  const start = Date.now()
  WebSocket.prototype.send = function (data) {
    setTimeout(() => send.call(this, data), Math.max(0, start + ms - Date.now()))
  }
}

/** Waits until what was said is answered: no turn runs, and nothing waits for one but what the user or a limit holds. */
export async function idle(page: Page): Promise<void> {
  const stop = page.getByRole('main').getByRole('button', { name: 'Stop', exact: true })
  const isHostAtRest = () =>
    page.evaluate(async () => {
      const { maker } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
      if ((await maker.listActive()).some((session) => session.isTurnRunning)) return false
      const [, sessionId] = /^#\/cc-agent\/([\w-]{20,})/.exec(location.hash) ?? []
      if (!sessionId) return true
      // An agent that only starts isn't listed yet.
      const { activeClientId, pendingQueue, queuePaused } = await maker.input.getProjection(sessionId)
      return !activeClientId && (queuePaused || pendingQueue.every((input) => input.isHeld || input.autoResumeInfo))
    })
  // The page is the first to know of a message, and the host of its end.
  await until('the turn to end', async () => !(await stop.count()) && isHostAtRest(), 60_000)
}

/** The model asks for a command. */
export const bash = (user: string, command: string): Rule => ({
  user,
  answer: { toolCalls: [{ name: 'Bash', input: { command, description: user } }] },
})

/** The messages of the user and the agent as the host has stored them, oldest first. */
export async function transcript(page: Page): Promise<{ role: string; content: string }[]> {
  return page.evaluate(async () => {
    const { localDb } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    const sessionId = location.hash.split('/').at(-1) ?? ''
    const { messages } = await localDb.messages.list(sessionId, { limit: 200 })
    return messages.map(({ role, content }) => ({ role, content }))
  })
}
