import { realpath } from 'node:fs/promises'
import path from 'node:path'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { WRITABLE_DIRECTORY_GRANT_MS } from '../limits'
import type { PickedWritableDirectory } from '../types'

interface Grant {
  /** Where the folder really lay when the user picked it. */
  readonly realPath: string
  readonly expiresAt: number
}

/** A page may only name a folder as writable that the user picked in the system's dialog, for this very purpose. */
export class WritableDirectoryGrants {
  readonly #grants = new Map<string, Grant>()

  async note({ senderId, scopeId, directory }: PickedWritableDirectory): Promise<void> {
    const grant = { realPath: await realpath(directory), expiresAt: Date.now() + WRITABLE_DIRECTORY_GRANT_MS }
    this.#purge()
    this.#grants.set(keyOf(senderId, scopeId, directory), grant)
  }

  /** Uses up the grants of these folders, or none of them when one is refused. The answer gives them back. */
  async consume(senderId: number, scopeId: string, directories: readonly string[]): Promise<() => void> {
    this.#purge()
    const keys = directories.map((directory) => keyOf(senderId, scopeId, directory))
    const used = new Map<string, Grant>()
    for (const [index, key] of keys.entries()) {
      const grant = this.#grants.get(key)
      if (!grant) throwIpcError('PERMISSION_DENIED', 'Writable directory was not authorized by the system picker')
      const realPath = await realpath(directories[index] ?? '').catch(() => null)
      if (realPath !== grant.realPath) {
        throwIpcError('PERMISSION_DENIED', 'Writable directory changed after it was selected')
      }
      used.set(key, grant)
    }
    for (const key of keys) this.#grants.delete(key)
    return () => {
      for (const [key, grant] of used) this.#grants.set(key, grant)
    }
  }

  #purge(): void {
    for (const [key, { expiresAt }] of this.#grants) if (expiresAt < Date.now()) this.#grants.delete(key)
  }
}

function keyOf(senderId: number, scopeId: string, directory: string): string {
  return JSON.stringify([senderId, scopeId, path.resolve(directory)])
}
