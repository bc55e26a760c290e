import { createHash } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { atomicWriteFileSync, readAtomicFileSync, removeAtomicMarker } from '@marnu/host-files/atomicFiles'
import { isRecord, parseJsonRecord, textOf } from '@marnu/maker-shared/records'
import { errorCode } from '../../foundation/errorCode'
import { claimsOf } from '../../foundation/tokenClaims'

// A running Codex keeps the login that it began with. The user may log in or out in a terminal meanwhile.

const NOBODY = 'nobody'

/** By this a login is known again: renewed tokens are the same one. Undefined: it can't be told just now. */
export function markOfLogin(home: string): string | undefined {
  const text = readCredentials(home)
  if (text === undefined) return NOBODY
  const stored = parseJsonRecord(text)
  // Codex may be writing it.
  if (!stored) return undefined
  const { tokens, last_refresh, ...others } = stored
  const { account_id, id_token, access_token } = isRecord(tokens) ? tokens : {}
  const subject = claimsOf(textOf(id_token) ?? textOf(access_token)).sub
  return digest(JSON.stringify([others, account_id, subject]))
}

/** Undefined: there are none, or they lie in the system's keyring. */
export function readCredentials(home: string): string | undefined {
  try {
    return fs.readFileSync(path.join(home, 'auth.json'), 'utf8')
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return undefined
    throw error
  }
}

const digest = (text: string) => createHash('sha256').update(text).digest('hex')

/** Remembers credentials that OpenAI takes no more, until there are others in their place. */
export interface RefusedCredentials {
  note(credentials: string): void
  includes(credentials: string): boolean
}

export function createRefusedCredentials(userDataDir: string): RefusedCredentials {
  const file = path.join(userDataDir, 'codex-refused-login.json')
  return {
    note: (credentials) => atomicWriteFileSync(file, JSON.stringify({ sha256: digest(credentials) })),
    includes(credentials) {
      const { sha256 } = parseJsonRecord(readAtomicFileSync(file)) ?? {}
      if (!sha256) return false
      if (digest(credentials) === sha256) return true
      removeAtomicMarker(file)
      return false
    },
  }
}
