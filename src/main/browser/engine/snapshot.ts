import type { Page } from 'playwright-core'
import type { PageFacts } from './protocol'

/** What people type here is theirs alone. */
export const SECRET_FIELDS = [
  'input[type="password"]',
  'input[autocomplete~="current-password"]',
  'input[autocomplete~="new-password"]',
  'input[autocomplete~="one-time-code"]',
  'input[autocomplete~="cc-number"]',
  'input[autocomplete~="cc-csc"]',
].join(',')

const HIDDEN = '[hidden]'

/** A page as agents read it: one line for each thing, with the name by which it can be reached. */
export async function readPage(page: Page): Promise<PageFacts & { readonly snapshot: string }> {
  const text = await page.ariaSnapshot({ mode: 'ai', timeout: 10_000 })
  const secrets = await readSecrets(page)
  const snapshot = secrets.reduce((shown, secret) => shown.replaceAll(secret, HIDDEN), text)
  return { url: page.url(), title: await page.title(), snapshot }
}

/** After the page's text, so that nothing typed in between stands there. */
async function readSecrets(page: Page): Promise<readonly string[]> {
  const found = await Promise.all(
    page.frames().map(
      (frame) =>
        frame
          .locator(SECRET_FIELDS)
          .evaluateAll((fields) => fields.map((field) => (field as unknown as { readonly value: string }).value))
          .catch(() => []), // the frame is gone, and its fields with it
    ),
  )
  // The longest first: one secret can be a part of another.
  return [...new Set(found.flat())].filter(Boolean).sort((a, b) => b.length - a.length)
}
