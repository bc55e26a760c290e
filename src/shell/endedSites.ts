import fs from 'node:fs'
import path from 'node:path'
import type { DevTools } from './devtools'
import { EMBEDDING_SITE } from './siteServer'

export type EndedSites = ReturnType<typeof createEndedSites>

/**
 * Clears what pages of ended sites have stored in a browser. That needs one of its pages, so the names wait in a file until
 * there is one.
 */
export function createEndedSites(profileDir: string) {
  const file = path.join(profileDir, 'ended-sites')
  return {
    add(host: string): void {
      fs.mkdirSync(profileDir, { recursive: true, mode: 0o700 })
      fs.appendFileSync(file, `${host}\n`)
    },
    async clear(devtools: DevTools, sessionId: string): Promise<void> {
      if (!fs.existsSync(file)) return
      const text = fs.readFileSync(file, 'utf8')
      const keys = text
        .split('\n')
        .filter(Boolean)
        .flatMap((host) => [`http://${host}/`, `http://${host}/^0${EMBEDDING_SITE}`])
      const clear = (storageKey: string) =>
        devtools.send('Storage.clearDataForStorageKey', { storageKey, storageTypes: 'all' }, sessionId)
      await Promise.all(keys.map(clear))
      // Others may have ended meanwhile.
      const now = fs.existsSync(file) ? fs.readFileSync(file, 'utf8') : ''
      if (now === text) fs.rmSync(file)
    },
  }
}
