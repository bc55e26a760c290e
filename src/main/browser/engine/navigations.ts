import { setTimeout as wait } from 'node:timers/promises'
import type { CDPSession, Page, Request } from 'playwright-core'
import type { CheckAddress } from './addressCheck'
import { PageRefusal } from './refusal'

/** So long after an input a page can begin to go elsewhere because of it. */
const OBSERVED_MS = 150
/** So long it is waited for the new page. */
const ARRIVAL_MS = 5000
const STEP_MS = 10

/** Lets a page go only where it may, and tells where an input has led. */
export class Navigations {
  readonly #page: Page
  readonly #check: CheckAddress
  #underWay: Request | undefined
  #refusals: string[] = []

  constructor(page: Page, check: CheckAddress) {
    this.#page = page
    this.#check = check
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

  /** Documents alone are held: whatever else a page loads doesn't wait for the check. */
  async watch(devtools: CDPSession, handleAuthRequests: boolean): Promise<void> {
    const { frameTree } = await devtools.send('Page.getFrameTree')
    devtools.on('Fetch.requestPaused', async ({ requestId, request, frameId }) => {
      const isMainFrame = frameId === frameTree.frame.id
      const refusal = await this.#check({ url: request.url, isMainFrame }).catch(
        () => 'The address could not be checked.',
      )
      if (refusal) this.#refusals.push(refusal)
      await (refusal
        ? devtools.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
        : devtools.send('Fetch.continueRequest', { requestId })
      ).catch(() => {}) // the page has given it up
    })
    await devtools.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }], handleAuthRequests })
  }

  /** Waits for the page to which an input leads. */
  follow<T>(input: () => Promise<T>): Promise<T> {
    return this.hold(async () => {
      const before = this.#page.url()
      const value = await input()
      await this.#settle(before)
      return value
    })
  }

  /** Fails when the work has led where pages may not go, whatever else went wrong. */
  async hold<T>(work: () => Promise<T>): Promise<T> {
    this.#refusals = []
    const outcome = await work().then(
      (value) => ({ value }),
      (error: unknown) => ({ error }),
    )
    const [refusal] = this.#refusals
    this.#refusals = []
    if (refusal) throw new PageRefusal(refusal, { status: 400 })
    if ('error' in outcome) throw outcome.error
    return outcome.value
  }

  async #settle(before: string): Promise<void> {
    const begin = Date.now()
    const left = (limit: number) => Date.now() - begin < limit && !this.#page.isClosed()
    while (!this.#underWay && this.#page.url() === before && !this.#refusals.length && left(OBSERVED_MS)) {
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
