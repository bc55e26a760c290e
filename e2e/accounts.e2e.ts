/*
 * Plays a user with accounts against a cloud that runs inside the test. It covers signing in by
 * browser and by mailed code, changing accounts while an agent works, a sign-in that the cloud
 * ends, a start while the cloud does not answer, and an app without a cloud. prepare builds the
 * surroundings, and its start can be called again to open the same home anew. The tests steer the
 * cloud with fail, heal and its state, and hold a scripted answer open with a flag, so that a turn
 * is surely running when the account changes.
 */
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import { expect, onTestFinished, test } from 'vitest'
import { startCloud, type TestCloud } from '../src/main/cloud/testing'
import { freshHome, type RunningApp, startApp, until } from './support/app'
import { openSession, say } from './support/conversation'
import { modelServer } from './support/modelServer'
import { notingBrowser } from './support/notingBrowser'

type Page = RunningApp['page']

/** A cloud, and a home whose user has a browser that only notes what it is to open. */
async function prepare() {
  const cloud = await startCloud()
  const model = await modelServer()
  // Registered before the app is started, so that both servers are closed even when the test fails
  // halfway.
  onTestFinished(async () => {
    await cloud.close()
    await model.close()
  })
  const home = freshHome()
  const browser = notingBrowser(home)
  const env = { ...cloud.environment(), ...browser.env }
  return { cloud, model, openedAddress: browser.openedAddress, start: () => startApp({ home, env }) }
}

/**
 * The pattern is tied only to the beginning, so text after the name does no harm. The name goes
 * into the expression as it is and must not contain special characters.
 */
const menuOf = (page: Page, name: string) => page.getByRole('button', { name: new RegExp(`^Menu – ${name}`) })

/** Waits until the account's data is open. What was made before stays where it is. */
async function arrive(page: Page, name: string): Promise<void> {
  const beginEmpty = page.getByRole('button', { name: 'Begin empty' })
  // Either the account is open already or the app asks what to do with earlier work. first() is
  // needed because both may match, which the locator would otherwise refuse.
  await menuOf(page, name).or(beginEmpty).first().waitFor()
  if (await beginEmpty.isVisible()) await beginEmpty.click()
  await menuOf(page, name).waitFor()
}

async function signInByCode(page: Page, cloud: TestCloud, email: string): Promise<void> {
  // The index at which the next mail will lie. With two mails in the box it is 2, and mailbox[2]
  // stays undefined until the new one arrives, so an old code is never taken.
  const before = cloud.state.mailbox.length
  await page.getByLabel('Email').fill(email)
  await page.keyboard.press('Enter')
  const send = page.getByRole('button', { name: 'Send me a code' })
  const code = page.getByLabel('Code', { exact: true })
  await send.or(code).first().waitFor()
  if (await send.isVisible()) await send.click().catch(() => {}) // it goes by itself where there is no choice
  await code.waitFor()
  const mail = await until('the code', async () => cloud.state.mailbox[before])
  await code.fill(mail.code)
  await page.keyboard.press('Enter')
}

/** Clicks on the one link of the service's page, once it can be seen. */
async function showThatOneIsHuman(page: Page): Promise<void> {
  const dialog = page.getByRole('dialog', { name: 'Show that you are human' })
  await dialog.waitFor()
  // Each pass first looks whether the dialog has gone and otherwise clicks again. A click may come
  // too early, or the dialog may vanish under it, so its failure is ignored and the next pass
  // decides.
  await until('the end of the captcha', async () => {
    if (!(await dialog.isVisible())) return true
    await dialog
      .getByRole('application')
      .click({ position: { x: 30, y: 16 }, timeout: 1000 })
      .catch(() => {})
    return false
  })
}

/**
 * Looks only in the navigation, because the same words also stand in the conversation.
 */
const listed = (page: Page, title: string) => page.getByRole('navigation').getByText(title)

test('own work, an account by the browser, a second one, a switch in mid-turn, and a start without network', async () => {
  const { cloud, model, openedAddress, start } = await prepare()
  cloud.state.addPerson('ada@example.com', { name: 'Ada' })
  const first = await start()
  const { page } = first

  await openSession(first, model)
  await say(page, 'made without an account')
  await page.getByText('ok', { exact: true }).waitFor()
  await listed(page, 'made without an account').waitFor()
  // As long as the agent works, signing in asks first.
  await page.getByRole('button', { name: 'Stop' }).waitFor({ state: 'hidden' })

  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Sign in…' }).click()
  // The second click comes while the first sign-in is already under way; one account still has to
  // come out of it.
  await page.getByRole('button', { name: 'Sign in with GitHub' }).dblclick()
  // The user's browser only notes the address, so the test cloud visits it in its place.
  expect(await cloud.browse(await openedAddress())).toBe(200)
  await arrive(page, 'Ada')
  // count() does not wait. It says something only because arrive has seen Ada's data open before.
  expect(await listed(page, 'made without an account').count()).toBe(0)

  // The answer's text comes at once, but the turn stays open until the flag is set. It is set only
  // after the switch to bob, so the app meets a running turn.
  let isOver = false
  model.script({ user: 'work of ada', answer: { text: 'I am at it', until: () => isOver } })
  await openSession(first, model, path.join(first.home, 'ada'))
  await say(page, 'work of ada')
  await page.getByText('I am at it').waitFor()
  await listed(page, 'work of ada').click({ button: 'right' })
  await page.getByRole('menuitem', { name: 'Open in new window' }).click()
  // The window passes through a boot address first; only the page after it is the one to lead
  // elsewhere.
  const aside = await until('the second window', async () =>
    first.pages().find((one) => one.url().includes('secondaryWindow=1') && !one.url().includes('/boot')),
  )
  // A page that was led elsewhere can't close its window.
  await aside.evaluate(() => location.assign('#/settings'))
  await page.getByRole('main').getByRole('textbox').click()
  // This draft is never sent. It has to be back in the box when Ada's account is opened again
  // further down.
  await page.keyboard.type('half a thought')

  await menuOf(page, 'Ada').click()
  await page.getByRole('menuitem', { name: 'Add an account…' }).click()
  await signInByCode(page, cloud, 'bob@example.com')
  await page.getByRole('button', { name: 'Stop and switch' }).click()
  await arrive(page, 'bob')
  isOver = true
  expect(await listed(page, 'work of ada').count()).toBe(0)
  await until('the end of the window of her session', async () => first.pages().length === 1)

  const pickAda = async () => {
    await menuOf(page, 'bob').click()
    await page.getByRole('menuitemcheckbox', { name: /^Ada/ }).click()
  }
  // Refusing the refresh makes the app ask Ada to sign in again, with her address filled in.
  // "Back" leads to bob, from whose menu the second attempt starts once the cloud is healed.
  cloud.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'SESSION_REVOKED' })
  await pickAda()
  await page.getByText('Sign in to “Ada” once more').waitFor()
  expect(await page.getByLabel('Email').inputValue()).toBe('ada@example.com')
  await page.getByRole('button', { name: 'Back', exact: true }).click()
  cloud.heal('/api/auth/refresh')
  await pickAda()
  await arrive(page, 'Ada')
  await listed(page, 'work of ada').waitFor()
  await page.getByText('half a thought').waitFor()

  await first.quit()
  // A request that hangs is harder than one that fails, as no error tells the app to go on. The
  // session list and the name must therefore come from what lies in the home.
  cloud.fail('/api/auth/refresh', { kind: 'hang' })
  cloud.fail('/endpoint.json', { kind: 'hang' })
  const second = await start()
  await listed(second.page, 'work of ada').waitFor()
  await menuOf(second.page, 'Ada').waitFor()
  // It knew from the beginning whose data it shows.
  const entry = () => performance.getEntriesByType('navigation')[0]?.toJSON() as { readonly type: string }
  // "navigate" means that the page was loaded once. A change of owner after the start by way of a
  // reload would show as "reload".
  expect(await second.page.evaluate(entry)).toMatchObject({ type: 'navigate' })
}, 240_000)

test('a sign-in that the cloud ends lets the agent finish, and the same person goes on at the same place', async () => {
  const { cloud, model, start } = await prepare()
  const app = await start()
  const { page } = app
  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Sign in…' }).click()
  await signInByCode(page, cloud, 'ada@example.com')
  await arrive(page, 'ada')

  let isOver = false
  model.script({ user: 'long work', answer: { text: 'done at last', until: () => isOver } })
  await openSession(app, model)
  await say(page, 'long work')
  await page.getByText('done at last').waitFor()
  await page.getByRole('main').getByRole('textbox').click()
  await page.keyboard.type('half a thought')

  cloud.fail('/api/auth/refresh', { kind: 'status', status: 401, code: 'SESSION_REVOKED' })
  cloud.state.endAccess()
  // The access and its renewal are both refused by now, but the app learns of it only when it asks
  // for something. The call serves just to make it ask, so its own failure is dropped.
  await page.evaluate(() =>
    (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.account.requestDeletionChallenge().catch(() => {}),
  )
  await page.getByRole('main').getByRole('button', { name: 'Sign in again' }).waitFor()
  // The turn goes on although the sign-in is over. The page for signing in is expected only after
  // the flag lets the answer end.
  expect(await page.getByRole('button', { name: 'Stop' }).first().isVisible()).toBe(true)
  isOver = true

  await page.getByRole('heading', { name: 'Sign in to Marnu' }).waitFor()
  await page.getByText('Your sign-in has ended').waitFor()
  cloud.heal('/api/auth/refresh')
  cloud.controls.captcha = 'required'
  // These must run side by side: the code is held back until the captcha is solved, and the
  // captcha appears only once the sign-in has begun. Awaiting either one first would hang.
  await Promise.all([signInByCode(page, cloud, 'ada@example.com'), showThatOneIsHuman(page)])
  await page.getByText('done at last').waitFor()
  await page.getByText('half a thought').waitFor()
}, 180_000)

test('without the address of a cloud there is no account in the window', async () => {
  const { page } = await startApp()
  await page.getByRole('button', { name: 'Menu', exact: true }).click()
  // Waiting for an entry that is surely there proves the menu open; only then does a count of 0
  // for the others mean anything.
  await page.getByRole('menuitem', { name: 'About Marnu' }).waitFor()
  expect(await page.getByRole('menuitem', { name: /account|sign in/i }).count()).toBe(0)
  await page.getByRole('menuitem', { name: 'About Marnu' }).click()
  await page.getByRole('tab', { name: 'About' }).waitFor()
  expect(await page.getByRole('tab', { name: 'Account' }).count()).toBe(0)
  await page.getByRole('searchbox').fill('account')
  // Either a hit or the message about none shows that the search is done. Counting before that
  // would pass too early.
  await page.getByRole('option').or(page.getByText('No setting found')).first().waitFor()
  expect(await page.getByRole('option', { name: /^Account/ }).count()).toBe(0)
  const initialize = () => (globalThis as unknown as { hostBridge: HostBridge }).hostBridge.account.initialize()
  expect(await page.evaluate(initialize)).toBeNull()
})
