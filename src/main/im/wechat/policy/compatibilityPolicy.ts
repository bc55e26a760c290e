/*
 * Keeps the current decision on whether the WeChat connection is switched off, taken from a signed
 * manifest. start applies the cached manifest first and then fetches again and again; both ways
 * lead through apply, which verifies, compares the sequence, publishes and sets the timer for the
 * end of a switch-off. Manifests from the network are also written to the cache for the next
 * start. dispose ends the fetching and both timers.
 */
import { createPublicKey, type KeyObject } from 'node:crypto'
import path from 'node:path'
import { atomicWriteFileSync } from '@marnu/host-files/atomicFiles'
import { readBoundedFileNoFollowSync } from '@marnu/host-files/boundedReads'
import { readBoundedBytes } from '../../../foundation/boundedText'
import { type Clock, systemClock } from '../../../foundation/clock'
import { errorCode } from '../../../foundation/errorCode'
import { timeLimit } from '../../../foundation/timeLimit'
import type { Logger } from '../../../foundation/types'
import {
  type CompatibilityDecision,
  evaluateWechatCompatibilityManifest,
  ManifestError,
  parseAndVerifyWechatCompatibilityManifest,
  WECHAT_COMPATIBILITY_MANIFEST_MAX_BYTES,
} from './manifest'
import type { PolicySource } from './policySource'

const FETCH_EVERY_MS = 6 * 60 * 60_000
/**
 * Used after any failed attempt, also when the answer came but its manifest was refused.
 */
const FETCH_AGAIN_MS = 15 * 60_000
const FETCH_TIMEOUT_MS = 20_000
/** A timer stands still while the computer sleeps: after it a decision is late by this much at most. */
const MAX_TIMER_DELAY_MS = 60 * 60_000

export interface CompatibilityPolicyOptions {
  readonly source: PolicySource
  /** Where the last manifest is kept for the next start. */
  readonly cachePath: string
  readonly appVersion: string
  readonly fetch: typeof globalThis.fetch
  /** Hears each decision, also one that changes nothing. */
  readonly onDecision: (decision: CompatibilityDecision) => void
  readonly log: Pick<Logger, 'warn' | 'error'>
  readonly clock?: Clock
}

/** Holds what the makers say about the connection, from the last start on, and asks again from time to time. */
export class WechatCompatibilityPolicy {
  readonly #options: CompatibilityPolicyOptions
  readonly #clock: Clock
  /**
   * Null when the key cannot be used: start then does nothing and apply throws, so no decision is
   * ever made.
   */
  readonly #publicKey: KeyObject | null
  readonly #stopped = new AbortController()
  /**
   * Kept in memory only; after a restart the cached manifest brings it back.
   */
  #highestSequence = 0
  #decision: CompatibilityDecision | null = null
  /** The end of the manifest that switches the connection off. */
  #heldUntil: number | null = null
  #cancelExpiry = () => {}
  #cancelFetch = () => {}

  constructor(options: CompatibilityPolicyOptions) {
    this.#options = options
    this.#clock = options.clock ?? systemClock
    this.#publicKey = importPublicKey(options.source.publicKey)
    if (!this.#publicKey) options.log.error('personal WeChat compatibility policy public key is invalid')
  }

  /** Null while nobody has said anything. */
  get decision(): CompatibilityDecision | null {
    return this.#decision
  }

  /** What is known from the last run holds at once. */
  start(): void {
    if (!this.#publicKey) return
    // Comes before the fetch, so a manifest from the network is measured against the sequence
    // known from the last run.
    this.loadCached()
    void this.#fetchAgainAndAgain()
  }

  loadCached(): void {
    const { cachePath, log } = this.#options
    try {
      const bytes = readBoundedFileNoFollowSync(cachePath, WECHAT_COMPATIBILITY_MANIFEST_MAX_BYTES)
      if (!bytes) throw new ManifestError('MANIFEST_TOO_LARGE')
      this.apply(bytes)
    } catch (error) {
      // No cache yet is the normal case on a first start and needs no warning.
      if (errorCode(error) === 'ENOENT') return
      const file = path.basename(cachePath)
      log.warn('ignored invalid cached personal WeChat compatibility policy', {
        file,
        code: safePolicyErrorCode(error),
      })
    }
  }

  /** Fails without a change when they are not sound, or older than what was applied before. */
  apply(bytes: Uint8Array, { isFromNetwork = false } = {}): void {
    const { source, appVersion, cachePath, log } = this.#options
    if (!this.#publicKey) throw new ManifestError('PUBLIC_KEY_INVALID')
    const now = this.#clock.now()
    // The signature is checked before the sequence is looked at, so a manifest that fails the
    // check cannot raise the number and shut out good ones.
    const manifest = parseAndVerifyWechatCompatibilityManifest(bytes, this.#publicKey, source.helpPrefixes, now)
    // After sequence 7, another 7 or an 8 is applied, while a 6 is refused.
    if (manifest.sequence < this.#highestSequence) throw new ManifestError('SEQUENCE_ROLLBACK')
    this.#highestSequence = manifest.sequence
    const decision = evaluateWechatCompatibilityManifest(manifest, appVersion, now)
    // Only a switch-off has an end to wait for. A manifest that allows the connection clears the
    // date of an earlier one.
    this.#heldUntil = decision.disabled ? manifest.expiresAt : null
    this.#publish(decision)
    this.#awaitExpiry()
    // Bytes from the cache are not written back to it.
    if (!isFromNetwork) return
    try {
      atomicWriteFileSync(cachePath, bytes)
    } catch (error) {
      // The decision is already in force here; a failed write only means that the next start does
      // not know it.
      const code = safePolicyErrorCode(error)
      log.warn('failed to persist personal WeChat compatibility policy cache', { code })
    }
  }

  dispose(): void {
    // Aborted before the timers are cancelled, so a fetch that is still running neither applies
    // its answer nor sets a new timer.
    this.#stopped.abort()
    this.#cancelExpiry()
    this.#cancelFetch()
  }

  #publish(decision: CompatibilityDecision): void {
    this.#decision = decision
    this.#options.onDecision(decision)
  }

  #awaitExpiry(): void {
    // A newer manifest may have moved the end, so the timer of the one before must not fire any
    // more.
    this.#cancelExpiry()
    if (this.#heldUntil === null || !this.#decision?.disabled) return
    const left = this.#heldUntil - this.#clock.now()
    if (left > 0) {
      // With 150 minutes left it sleeps 60, 60 and 30 minutes, and reads the clock again each
      // time.
      this.#cancelExpiry = this.#clock.setTimer(() => this.#awaitExpiry(), Math.min(left, MAX_TIMER_DELAY_MS))
      return
    }
    this.#heldUntil = null
    // The switch-off ends by itself, without a new manifest, and keeps the sequence it came with.
    this.#publish({ disabled: false, sequence: this.#decision.sequence })
  }

  async #fetchAgainAndAgain(): Promise<void> {
    const { source, fetch, log } = this.#options
    const { signal } = this.#stopped
    let next = FETCH_EVERY_MS
    try {
      // Ends with dispose or after 20 seconds, whichever comes first.
      const response = await fetch(source.address, { signal: AbortSignal.any([signal, timeLimit(FETCH_TIMEOUT_MS)]) })
      if (!response.ok) {
        // The body is not wanted, and cancelling it lets go of the connection.
        await response.body?.cancel()
        throw new ManifestError(`HTTP_${response.status}`)
      }
      const bytes = await readBoundedResponseBody(response, WECHAT_COMPATIBILITY_MANIFEST_MAX_BYTES)
      // dispose may have been called while the body was read; then nothing is published any more.
      if (!signal.aborted) this.apply(bytes, { isFromNetwork: true })
    } catch (error) {
      next = FETCH_AGAIN_MS
      if (!signal.aborted) log.warn('no news of the WeChat compatibility policy', { code: safePolicyErrorCode(error) })
    }
    // Set only when the attempt is over, so two fetches of this loop never overlap.
    if (!signal.aborted) this.#cancelFetch = this.#clock.setTimer(() => void this.#fetchAgainAndAgain(), next)
  }
}

const readBoundedResponseBody = (response: Response, limit: number): Promise<Buffer> =>
  readBoundedBytes(response, limit, () => new ManifestError('MANIFEST_TOO_LARGE'))

function importPublicKey(text: string): KeyObject | null {
  try {
    const der = Buffer.from(text, 'base64')
    // Buffer.from skips characters that are not base64 instead of failing. Encoding the bytes
    // again and comparing reveals such a text.
    if (der.toString('base64') !== text) return null
    const key = createPublicKey({ key: der, format: 'der', type: 'spki' })
    return key.asymmetricKeyType === 'ed25519' ? key : null
  } catch {
    return null
  }
}

/** Codes only: the rest of an error can hold what somebody else has written. */
function safePolicyErrorCode(error: unknown): string {
  const code = error instanceof ManifestError ? error.message : errorCode(error)
  // 'HTTP_503' passes; anything with small letters, spaces or more than 64 characters becomes
  // 'UNKNOWN'.
  return code && /^[A-Z][A-Z\d_]{0,63}$/.test(code) ? code : 'UNKNOWN'
}
