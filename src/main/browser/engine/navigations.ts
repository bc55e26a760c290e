import { setTimeout as wait } from 'node:timers/promises'
import type { Page, Request } from 'playwright-core'
import { PageRefusal } from './refusal'

/** So long after an input a page can begin to go elsewhere because of it. */
const OBSERVED_MS = 150
/** So long it is waited for the new page. */
const ARRIVAL_MS = 5000
const STEP_MS = 10

/** Why a page was held back that now shows just that; nothing for any other address. */
export type RefusalAt = (pageUrl: string) => Promise<string | undefined>

/** Tells where an input has led. */
export class Navigations {
  readonly #page: Page
  readonly #refusalAt: RefusalAt
  #underWay: Request | undefined

  constructor(page: Page, refusalAt: RefusalAt) {
    this.#page = page
    this.#refusalAt = refusalAt
    page.on('request', (request) => {
      if (request.isNavigationRequest() && isOfMainFrame(request)) this.#underWay = request
    })
    // Not every answer is a page: some are files, or nothing.
    const end = (request: Request) => {
      if (request === this.#underWay) this.#underWay = undefined
    }
    page.on('requestfailed', end)
    page.on('requestfinished', end)
    page.on('framenavigated', (frame) => {
      if (frame === page.mainFrame()) this.#underWay = undefined
    })
  }

  /** Waits for the page to which an input leads. */
  follow<T>(input: () => Promise<T>): Promise<T> {
    const before = this.#page.url()
    return this.hold(async () => {
      const value = await input()
      await this.#settle(before)
      return value
    }, before)
  }

  /** Fails when the work has led where pages may not go, whatever else went wrong. */
  async hold<T>(work: () => Promise<T>, before = ''): Promise<T> {
    const outcome = await work().then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    const now = this.#page.url()
    const refusal = now === before ? undefined : await this.#refusalAt(now)
    if (refusal) throw new PageRefusal(refusal, { status: 400 })
    if ('error' in outcome) throw outcome.error
    return outcome.value
  }

  async #settle(before: string): Promise<void> {
    const begin = Date.now()
    const left = (limit: number) => Date.now() - begin < limit && !this.#page.isClosed()
    while (!this.#underWay && this.#page.url() === before && left(OBSERVED_MS)) {
      await wait(STEP_MS)
    }
    while (this.#underWay && left(ARRIVAL_MS)) await wait(STEP_MS)
    if (this.#page.url() === before) return
    await this.#page.waitForLoadState('domcontentloaded', { timeout: ARRIVAL_MS }).catch(() => {}) // it takes longer
  }
}

function isOfMainFrame(request: Request): boolean {
  try {
    return request.frame().parentFrame() === null
  } catch {
    return false // of a page that is still being made
  }
}
