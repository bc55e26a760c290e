/*
 * Keeps in one map which task holds which thread of which machine; a claim takes its thread when
 * it is made, can move to another, and frees it on release.
 */
import type { CodexThreadClaim } from '../types'

export interface CodexThreadClaimRequest {
  readonly sessionId: string
  readonly sessionInstanceId: string
  readonly threadId: string
  readonly remoteHostId?: string
}

/** Lets at most one live task use a Codex thread of one machine. */
export class CodexThreadClaims {
  readonly #claims = new Map<string, { readonly sessionId: string; readonly sessionInstanceId: string }>()

  claimCodexThread({
    sessionId,
    sessionInstanceId,
    threadId,
    remoteHostId,
  }: CodexThreadClaimRequest): CodexThreadClaim {
    // The identity of this record is what tells claims apart.
    const record = { sessionId, sessionInstanceId }
    let currentKey: string | undefined
    let isReleased = false
    const dropKey = () => {
      if (currentKey !== undefined && this.#claims.get(currentKey) === record) this.#claims.delete(currentKey)
      currentKey = undefined
    }
    const claim: CodexThreadClaim = {
      moveTo: (nextThreadId) => {
        if (isReleased) throw new Error('Codex thread claim was already released')
        // JSON keeps the two parts apart: host "a" and thread "b" give ["a","b"], and no host
        // gives null, which differs from any string.
        const key = JSON.stringify([remoteHostId ?? null, nextThreadId])
        if (key === currentKey) return
        if (this.#claims.has(key)) {
          throw new Error(
            `Codex thread ${nextThreadId} is already active in another Marnu task. Close that task and try again.`,
          )
        }
        // The new key is taken before the old one goes, and a refusal throws before both, so a
        // failed move leaves the claim where it was.
        this.#claims.set(key, record)
        dropKey()
        currentKey = key
      },
      release: () => {
        isReleased = true
        dropKey()
      },
    }
    claim.moveTo(threadId)
    return claim
  }
}
