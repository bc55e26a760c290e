import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import type { Page } from 'playwright-core'
import type { TestContext } from 'vitest'

declare module 'vitest' {
  interface TaskMeta {
    /** Where the windows of a failed test are seen. The summary of all tests names them. */
    pictures?: string[]
  }
}

/** For a look at the windows of a failed test. */
export async function keepPictures({ task }: TestContext, pages: readonly Page[]): Promise<void> {
  if (task.result?.state !== 'fail') return
  const folder = path.join(os.tmpdir(), 'marnu-e2e-failures')
  fs.mkdirSync(folder, { recursive: true })
  for (const [index, page] of pages.entries()) {
    const file = path.join(folder, `${task.name.replace(/\W+/g, '-').slice(0, 80)}-${Date.now()}-${index}.png`)
    const isKept = await page.screenshot({ path: file, timeout: 5_000 }).then(
      () => true,
      () => false, // the page may be gone
    )
    if (!isKept) continue
    task.meta.pictures = [...(task.meta.pictures ?? []), file]
    process.stdout.write(`The window looked like this: ${file}\n`)
  }
}
