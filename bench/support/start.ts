import { setTimeout as wait } from 'node:timers/promises'
import { type Browser, chromium, type Page } from 'playwright-core'
import type { HostProcess } from '../../e2e/support/host'
import { median } from './figure'

export const APP_ADDRESS = 'http://app.marnu.localhost/'

const ATTACH_LIMIT_MS = 30_000
/** In its first seconds the browser keeps what it has compiled. */
const FIRST_USE_MS = 5_000

export type Started = Pick<HostProcess, 'debugPort' | 'quit'>

/** How long a program takes until it can be used. Round 0 is that of a new profile. */
export async function timeStart(
  start: () => Promise<Started>,
  address: string,
  use: (page: Page) => Promise<void>,
  round: number,
): Promise<number> {
  const started = performance.now()
  const program = await start()
  const { browser, page } = await attach(program, address)
  await use(page)
  const time = performance.now() - started
  if (round === 0) await wait(FIRST_USE_MS)
  await end(program, browser)
  return time
}

/** The median times of two starts that take turns. The first round makes the profiles, and doesn't count. */
export async function compareStarts(
  rounds: number,
  start: (round: number) => Promise<number>,
  startOther: (round: number) => Promise<number>,
): Promise<readonly [number, number]> {
  const times: [number[], number[]] = [[], []]
  for (let round = 0; round <= rounds; round++) {
    const [time, other] = [await start(round), await startOther(round)]
    if (round === 0) continue
    times[0].push(time)
    times[1].push(other)
  }
  return [median(times[0]), median(times[1])]
}

/** Clicks as soon as there is a button, and has something answered. */
export async function clickFirst(page: Page, question: string): Promise<void> {
  await page.getByRole('button').first().click()
  await page.evaluate(question)
}

/** Looks more often than the tests do, since the wait is measured. */
export async function attach({ debugPort }: Started, address: string): Promise<{ browser: Browser; page: Page }> {
  const deadline = performance.now() + ATTACH_LIMIT_MS
  while (performance.now() < deadline) {
    const browser = await chromium.connectOverCDP(`http://127.0.0.1:${debugPort}`).catch(() => undefined)
    for (let tries = 0; browser && tries < 500; tries++) {
      const page = browser
        .contexts()[0]
        ?.pages()
        .find((one) => one.url().startsWith(address))
      if (page) return { browser, page }
      await wait(5)
    }
    await wait(10)
  }
  throw new Error(`no window shows ${address}`)
}

export async function end(program: Started, browser: Browser): Promise<void> {
  await browser.close().catch(() => {}) // it may have ended by itself
  await program.quit()
}
