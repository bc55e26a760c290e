/*
 * Links two apps through a local cloud and checks what the laptop shows of a conversation that
 * lives on the desktop. The laptop reads it once, both quit, and the laptop starts alone, so what
 * it shows has to come from its own home. When the desktop returns, the missed answer has to
 * arrive without the log going empty or the draft being lost. Finally the desktop revokes the
 * laptop, and the conversation has to disappear there.
 */
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud } from '../src/main/cloud/testing'
import { startApp } from './support/app'
import { idle, leadToConversation, openSession, say } from './support/conversation'
import { linkedApps } from './support/linkedApps'
import { modelServer } from './support/modelServer'

const SHOTS = process.env.SHOTS

test('after a restart without the other computer its conversation can be read, until it is back or has shut this one out', async () => {
  const [cloud, model] = await Promise.all([
    startCloud(),
    modelServer([
      { user: 'greet me', answer: { text: 'Hello there.' } },
      { user: 'while alone', answer: { text: 'Nobody has seen this yet.' } },
    ]),
  ])
  // Registered before the apps are linked, so both servers are closed even if a later step fails.
  onTestFinished(async () => void (await Promise.all([cloud.close(), model.close()])))
  const [desktop, laptop] = await linkedApps(cloud, 2)
  if (!desktop || !laptop) throw new Error('both apps are needed')
  await openSession(desktop, model)
  await say(desktop.page, 'greet me')
  await idle(desktop.page)
  await leadToConversation(laptop.page, () => laptop.page.getByRole('treeitem').last().click())
  await laptop.page.getByRole('log').getByText('Hello there.').waitFor()

  // Who lets no other computer in works on others all the same.
  await laptop.page.evaluate(async () => {
    const { deviceLink } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
    await deviceLink.setRemoteControlEnabled(false)
  })
  // The laptop quits before the next message is sent, so it can't have seen that answer when it
  // starts again.
  await laptop.quit()
  await say(desktop.page, 'while alone')
  await idle(desktop.page)
  await desktop.quit()

  const env = cloud.environment()
  const { page } = await startApp({ home: laptop.home, env })
  const log = page.getByRole('log')
  await log.getByText('Hello there.').waitFor()
  await page.getByText('You see what was last known.').waitFor()
  const row = page.getByRole('treeitem').last()
  await row.waitFor()
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-away-after-restart.png` })
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('a draft')
  // Measures the log in each frame from here on and keeps the shortest length of its text. The
  // element is held fast: if it is emptied, removed or replaced by another, the least becomes 0,
  // even if that lasts for a single frame.
  await page.evaluate(() => {
    const shown = document.querySelector('[role="log"]')
    const seen = { least: Number.POSITIVE_INFINITY }
    Object.assign(globalThis, { seen })
    const look = () => {
      seen.least = Math.min(seen.least, shown?.isConnected ? (shown.textContent?.length ?? 0) : 0)
      requestAnimationFrame(look)
    }
    look()
  })

  const back = await startApp({ home: desktop.home, env })
  await log.getByText('Nobody has seen this yet.').waitFor()
  expect(await page.getByRole('main').getByRole('textbox').innerText()).toBe('a draft')
  await page.getByRole('button', { name: /Scripted model/ }).waitFor()
  // Hello there. alone has 12 characters, so a least above 10 means that the log kept its text
  // throughout the return of the desktop.
  expect(await page.evaluate(() => (globalThis as unknown as { seen: { least: number } }).seen.least)).toBeGreaterThan(
    10,
  )
  if (SHOTS) await page.screenshot({ path: `${SHOTS}/linked-back.png` })

  // Called on the desktop with the laptop's id; the laptop has to drop both the row and the text
  // that it had kept.
  await back.page.evaluate(async (deviceId) => {
    const { deviceLink } = (globalThis as unknown as { readonly hostBridge: HostBridge }).hostBridge
    await deviceLink.revokeController(deviceId)
  }, laptop.deviceId)
  await row.waitFor({ state: 'detached' })
  await page.getByText('greet me').waitFor({ state: 'detached' })
}, 200_000)
