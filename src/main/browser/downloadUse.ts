import type { Download } from 'playwright-core'

const users = new WeakMap<Download, number>()

/** The browser's copy of a file stays until all who copy it have done so. They begin as soon as they hear of it. */
export async function whileCopied<T>(download: Download, copy: () => Promise<T>): Promise<T> {
  users.set(download, (users.get(download) ?? 0) + 1)
  try {
    return await copy()
  } finally {
    const left = (users.get(download) ?? 1) - 1
    users.set(download, left)
    // The browser removes its copies itself when it ends.
    if (!left) await download.delete().catch(() => {})
  }
}
