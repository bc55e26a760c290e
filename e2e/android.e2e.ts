/*
 * Lets the app work with a phone that the test plays itself: adb talks to it, and a callback
 * answers its shell commands. The first test scripts a model that looks and then taps, and reads
 * the commands the phone received to see what was done and when. The second connects and
 * disconnects the phone while the settings are open. Both hand the port of the phone's adb server
 * to the app, so app and test see the same devices.
 */
import { execFileSync } from 'node:child_process'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { connectPhone } from '../src/main/android/phone.testing'
import { startApp } from './support/app'
import { idle, openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'

/**
 * execFileSync throws when adb is missing or fails, and then both tests are skipped.
 */
const hasAdb = (() => {
  try {
    return execFileSync('adb', ['version']).length > 0
  } catch {
    return false
  }
})()
/**
 * The middle of these bounds is x (10 + 90) / 2 = 50 and y (10 + 50) / 2 = 30, the point the model
 * swipes from.
 */
const TREE = `<?xml version='1.0'?><hierarchy><node text="Buy now" class="Button" clickable="true" bounds="[10,10][90,50]"/></hierarchy>`
const call = (name: string, input: Readonly<Record<string, unknown>>) => ({
  toolCalls: [{ name: `mcp__marnu_android__${name}`, input }],
})

test.skipIf(!hasAdb)('an agent looks at a phone unasked, and taps on it once the user allows it', async () => {
  // Filled in only once the app has a window to photograph. The callback reads it at each
  // screencap, so it has to be set before the agent looks.
  let picture: Buffer | undefined
  const phone = await connectPhone((command) => {
    if (command === 'wm size') return 'Physical size: 1280x840'
    if (command.startsWith('screencap')) return picture
    return command.startsWith('uiautomator') ? TREE : undefined
  })
  // The turn runs from the last rule to the first: the user's text leads to a look, "Buy now" in
  // its result to the swipe, and duration_ms in the result of that to the closing text.
  const model = await modelServer([
    { toolResult: /duration_ms/, answer: { text: 'It is bought.' } },
    { toolResult: /Buy now/, answer: call('android_swipe', { start: { x: 50, y: 30 } }) },
    { user: 'buy it', answer: call('android_look', {}) },
  ])
  onTestFinished(async () => {
    await Promise.all([phone.close(), model.close()])
  })
  const { ANDROID_ADB_SERVER_PORT } = phone.env
  const app = await startApp({ env: { ANDROID_ADB_SERVER_PORT } as Record<string, string> })
  const { page } = app
  picture = await page.screenshot()
  await openSession(app, model)
  await say(page, 'buy it')
  const question = page.getByRole('group', { name: 'Use android_swipe?' })
  await question.waitFor({ timeout: 60_000 })
  // By now the agent has looked without a question, but no touch may have reached the phone before
  // Allow is clicked.
  expect(phone.commands.some((command) => command.startsWith('input'))).toBe(false)
  await question.getByRole('button', { name: 'Allow', exact: true }).click()
  await page.getByText('It is bought.').waitFor()
  await idle(page)
  // The model named only a start, so the swipe ends where it began, at 50 30, and lasts 60 ms: a
  // tap.
  expect(phone.commands.at(-1)).toBe('input swipe 50 30 50 30 60')
})

test.skipIf(!hasAdb)('the settings show a phone as it comes, and the page is listed once one is chosen', async () => {
  const phone = await connectPhone(() => undefined)
  onTestFinished(() => phone.close())
  // Runs with the environment of the phone, so it reaches the server the app is watching and not
  // another one on this machine.
  const adb = (...args: string[]) => execFileSync('adb', args, { env: phone.env as NodeJS.ProcessEnv })
  // The settings have to begin without a phone, so that its arrival can be seen.
  adb('disconnect', phone.serial)
  const { ANDROID_ADB_SERVER_PORT } = phone.env
  const { page } = await startApp({ env: { ANDROID_ADB_SERVER_PORT } as Record<string, string> })
  const go = (tab: string) => page.evaluate((to) => location.assign(`#/settings?tab=${to}`), tab)
  await go('computer-use')
  const section = page.getByRole('region', { name: 'Android phone' })
  await section.getByText(/USB debugging/).waitFor()
  adb('connect', phone.serial)
  await section.getByText('Ready', { exact: true }).waitFor()
  const listed = page.getByRole('navigation').getByText('Browser and computer')
  // The entry is looked for from another tab: it is gone while no phone is chosen and comes back
  // after setDefaultDevice.
  await go('general')
  await listed.waitFor({ state: 'detached' })
  await page.evaluate(
    (serial) => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.android.setDefaultDevice(serial),
    phone.serial,
  )
  await listed.click()
  if (process.env.SHOTS) await page.screenshot({ path: `${process.env.SHOTS}/phone.png` })
  // A chosen phone that goes away stays chosen and is reported as missing. Going back to "The one
  // that is connected" drops that choice, and with no phone there the list disappears.
  adb('disconnect', phone.serial)
  await section.getByText(/This phone isn’t connected/).waitFor()
  await section.getByRole('combobox').click()
  await page.getByRole('option', { name: 'The one that is connected' }).click()
  await section.getByRole('combobox').waitFor({ state: 'detached' })
})
