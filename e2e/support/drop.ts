import type { Page } from 'playwright-core'

/** Drops something on the page as it comes from another program. */
export async function drop(
  page: Page,
  place: { readonly x: number; readonly y: number },
  { files = [], text, html }: { readonly files?: string[]; readonly text?: string; readonly html?: string },
): Promise<void> {
  const items = Object.entries({ 'text/plain': text, 'text/html': html }).flatMap(([mimeType, data]) =>
    data === undefined ? [] : [{ mimeType, data }],
  )
  const input = await page.context().newCDPSession(page)
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await input.send('Input.dispatchDragEvent', { type, ...place, data: { items, files, dragOperationsMask: 1 } })
  }
  await input.detach()
}
