/*
 * Measures what a second account costs: a switch to an account with many sessions against a reload
 * of the same list, and a start with an unanswering cloud against a start without one. The steps
 * build on each other through the files in `home`. `signInTwice` leaves two signed-in accounts
 * there, `measureSwitch` goes back and forth between them, and `measureStart` comes last because
 * it makes the cloud hang for good.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { HostBridge } from '@marnu/maker-shared/channels'
import type { Page } from 'playwright-core'
import { launchHost, makeHome } from '../e2e/support/host'
import { toNextOwner } from '../e2e/support/nextOwner'
import { signIn } from '../e2e/support/signIn'
import { EVERY_PATH, startCloud } from '../src/main/cloud/testing'
import { listOwnerDatabases } from '../src/main/localDb/databaseFiles'
import { median, printFigure } from './support/figure'
import { addSessions } from './support/sessions'
import { APP_ADDRESS, attach, clickFirst, compareStarts, end, timeStart } from './support/start'

// What an account costs whoever opens the app, or goes from one account to the other.

const ROUNDS = 9
const SESSIONS = 3000
type Bridge = { readonly hostBridge: HostBridge }

const cloud = await startCloud()
const [home, without] = [makeHome(), makeHome()]
const env = cloud.environment()

try {
  await signInTwice()
  await measureSwitch()
  await measureStart()
} finally {
  await cloud.close()
  for (const one of [home, without]) fs.rmSync(one, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
}
process.exit(0)

/** The second one has all the sessions. */
async function signInTwice() {
  const app = await launchHost(home, { env })
  const { browser, page } = await attach(app, APP_ADDRESS)
  await page.getByRole('button').first().waitFor()
  await signIn(page, cloud, 'ada@example.com')
  // Listed before the second sign-in, so that the file that is new afterwards can be told to be
  // the second account's.
  const before = listOwnerDatabases(path.join(home, 'data'))
  await signIn(page, cloud, 'bob@example.com')
  await end(app, browser)
  const [ofBob = ''] = listOwnerDatabases(path.join(home, 'data')).filter((file) => !before.includes(file))
  addSessions(ofBob, SESSIONS)
}

async function measureSwitch() {
  const app = await launchHost(home, { env })
  const { browser, page } = await attach(app, APP_ADDRESS)
  await page.getByRole('treeitem').first().waitFor()
  // Each document notes when its list shows; the last one has noted when it was left.
  await page.addInitScript(() => {
    // Looks once per frame until the list has its first item. `timeOrigin` is added because
    // `performance.now()` starts anew in each document: left at 5000 + 800 in the old one and
    // shown at 5820 + 180 in the new one makes 200 ms.
    const look = () => {
      if (!document.querySelector('[role=treeitem]')) return void requestAnimationFrame(look)
      Object.assign(globalThis, { shownAt: performance.timeOrigin + performance.now() })
    }
    look()
  })
  const accounts = await page.evaluate(async () => {
    const { account } = (globalThis as unknown as Bridge).hostBridge
    return (await account.listSaved()).accounts.map(({ accountKey, isCurrent }) => ({ accountKey, isCurrent }))
  })
  const keyOf = (isCurrent: boolean) => accounts.find((one) => one.isCurrent === isCurrent)?.accountKey ?? ''
  const [bob, ada] = [keyOf(true), keyOf(false)]
  const times: [number[], number[]] = [[], []]
  // Each round first goes to the small account without timing it. Then the switch to the large one
  // and a reload of that one are timed, so both figures show the same list.
  for (let round = 0; round < ROUNDS; round++) {
    await toNextOwner(page, () => leave(page, ada))
    times[0].push(await timeList(page, bob))
    times[1].push(await timeList(page, null))
  }
  printFigure(
    `to an account with ${SESSIONS} sessions instead of a reload of its list, ms`,
    ...([median(times[0]), median(times[1])] as const),
    { times: 1.5 },
  )
  await end(app, browser)
}

/** Another account, or the same one in a page that loads anew. */
function leave(page: Page, accountKey: string | null): Promise<void> {
  return page.evaluate(async (key) => {
    // Session storage outlives the change of document in the same tab, while a global of the page
    // would be gone with it.
    sessionStorage.setItem('leftAt', String(performance.timeOrigin + performance.now()))
    if (key === null) location.reload()
    else await (globalThis as unknown as Bridge).hostBridge.account.switchTo(key)
  }, accountKey)
}

async function timeList(page: Page, accountKey: string | null): Promise<number> {
  await toNextOwner(page, () => leave(page, accountKey))
  await page.getByRole('treeitem').first().waitFor()
  // `shownAt` is written by a frame callback of the page, which may run just after the item is
  // found here. Without it the subtraction would give NaN.
  await page.waitForTimeout(1000)
  return page.evaluate(() => {
    const { shownAt } = globalThis as unknown as { readonly shownAt: number }
    return shownAt - Number(sessionStorage.getItem('leftAt'))
  })
}

async function measureStart() {
  // From here on no request to the cloud is answered, so nothing that has to sign in or load may
  // follow.
  cloud.fail(EVERY_PATH, { kind: 'hang' })
  const use = (page: Page) => clickFirst(page, 'hostBridge.getFullscreenState()')
  const times = await compareStarts(
    ROUNDS,
    (round) => timeStart(() => launchHost(home, { env }), APP_ADDRESS, use, round),
    (round) => timeStart(() => launchHost(without), APP_ADDRESS, use, round),
  )
  printFigure('start until a click is answered, with a cloud that never answers instead of none, ms', ...times, {
    times: 1.1,
  })
}
