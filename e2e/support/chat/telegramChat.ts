/*
 * Sets up a conversation between the app and a Telegram server on loopback, for tests of the chat
 * connection. `begin` has to come first, as `own` works on the page and the server it returns.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { startServiceProxy } from '../../../src/main/foundation/network/serviceProxy.testing'
import { TELEGRAM_TOKEN, telegramServer } from '../../../src/main/im/testing/telegramServer'
import { freshHome, startApp, until } from '../app'
import { openSession } from '../conversation'
import { modelServer, type Rule } from '../modelServer'

/** The app with a session of the desk, and Telegram on loopback. */
export async function begin(rules: readonly Rule[]) {
  const model = await modelServer(rules)
  const telegram = telegramServer()
  const services = await startServiceProxy({ 'api.telegram.org': telegram.service })
  const home = freshHome()
  // The environment depends on the home, so the folder is made here and handed to `startApp`,
  // which would otherwise make another.
  const env = services.environment(home)
  const app = await startApp({ home, env })
  const folder = await openSession(app, model)
  return { model, telegram, services, home, env, app, page: app.page, folder }
}

export const setUp = (page: Page, token = TELEGRAM_TOKEN) =>
  page.evaluate(async (given) => {
    const { im } = (globalThis as unknown as { hostBridge: HostBridge }).hostBridge
    return im.setUp('telegram', { token: given })
  }, token)

/** The user connects the bot and becomes its owner. */
export async function own({ page, telegram }: Awaited<ReturnType<typeof begin>>): Promise<void> {
  const { ownerCode } = await setUp(page)
  // Whoever sends the code to the bot becomes its owner. The reply that mentions this is awaited,
  // so later messages already come from the owner.
  telegram.say(`Hello ${ownerCode}`)
  await until('the bot to have its owner', async () => telegram.sent.some(({ text }) => /owner/.test(text)))
}
