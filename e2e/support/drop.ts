/*
 * Plays a drag through the browser's debugging protocol: it enters and hovers at `from`, then
 * hovers and drops at `place`, with the same data throughout.
 */
import type { Page } from 'playwright-core'

/** Drops something on the page as it comes from another program. */
export async function drop(
  page: Page,
  place: { readonly x: number; readonly y: number },
  { files = [], text, html }: { readonly files?: string[]; readonly text?: string; readonly html?: string },
  /** Where it comes into the window. */
  from = place,
): Promise<void> {
  // An undefined text gives no item, but an empty one does.
  const items = Object.entries({ 'text/plain': text, 'text/html': html }).flatMap(([mimeType, data]) =>
    data === undefined ? [] : [{ mimeType, data }],
  )
  const input = await page.context().newCDPSession(page)
  const data = { items, files, dragOperationsMask: 1 }
  for (const type of ['dragEnter', 'dragOver'] as const) {
    await input.send('Input.dispatchDragEvent', { type, ...from, data })
  }
  // Compares the objects, not their coordinates: they are one and the same when `from` is left
  // out.
  if (from !== place) await page.waitForTimeout(50)
  for (const type of ['dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', { type, ...place, data })
  }
  await input.detach()
}
