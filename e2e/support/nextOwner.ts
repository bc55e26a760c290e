import type { Page } from 'playwright-core'
import { until } from './host'

/** Changes whose data is open, and waits until the page has begun anew with it. */
export async function toNextOwner(page: Page, change: () => Promise<unknown>): Promise<void> {
  await page.evaluate(() => Object.assign(globalThis, { isOfLastOwner: true }))
  await change().catch(() => {}) // its page can be gone before the answer comes
  await until('the page of the next owner', () =>
    page.evaluate(() => !('isOfLastOwner' in globalThis) && document.readyState === 'complete').catch(() => false),
  )
}
