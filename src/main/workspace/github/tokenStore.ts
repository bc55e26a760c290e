import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import { parseJsonRecord } from '@marnu/maker-shared/records'
import type { Secrets } from '../../accounts/types'

const KEY = 'github_token'

/** The user's token, together with the host that it was given for. Asked for another host there is none. */
export function createTokenStore(secrets: Pick<Secrets, 'read' | 'write' | 'remove'>, host: string) {
  return {
    read(): string | null {
      const stored = parseJsonRecord(secrets.read(KEY))
      return stored?.host === host && typeof stored.token === 'string' ? stored.token : null
    },
    write(token: string): void {
      if (secrets.write(KEY, JSON.stringify({ host, token }))) return
      throwIpcError('PRECONDITION_FAILED', 'the token could not be stored encrypted')
    },
    remove: () => secrets.remove(KEY),
  }
}
