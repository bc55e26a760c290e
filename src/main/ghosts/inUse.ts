import fs from 'node:fs/promises'
import path from 'node:path'
import { parseJsonRecord } from '@marnu/maker-shared/records'

/** The owner has installed a plug-in himself, or an agent for him. Reads the receipts of `installed` and loads nothing. */
export async function hasOwnGhosts(ownerDir: string): Promise<boolean> {
  const folder = path.join(ownerDir, 'ghost-install-state', 'receipts')
  const names = await fs.readdir(folder).catch(() => []) // nothing was ever installed
  for (const name of names.filter((one) => one.endsWith('.json'))) {
    const text = await fs.readFile(path.join(folder, name), 'utf8').catch(() => '')
    const origin = parseJsonRecord(text)?.installOrigin
    if (typeof origin === 'string' && origin !== 'builtin') return true
  }
  return false
}
