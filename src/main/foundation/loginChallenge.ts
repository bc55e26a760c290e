import { createHash, randomBytes } from 'node:crypto'

export interface Challenge {
  readonly verifier: string
  readonly challenge: string
}

/** Whoever has seen the beginning of a login can't finish it without the verifier. */
export function createChallenge(): Challenge {
  const verifier = randomBytes(32).toString('base64url')
  return { verifier, challenge: createHash('sha256').update(verifier).digest('base64url') }
}
