/*
 * Wraps an agent so that it lists only keys with allowed fingerprints, in the order of that list.
 * Signing is passed on to the wrapped agent.
 */
import ssh2, { type BaseAgent, type IdentityCallback, type ParsedKey, type SignCallback } from 'ssh2'
import { fingerprintOf, parseKey } from './identities'

/** The user's SSH agent, which offers a host no other keys than those that are meant for it. */
export class FilteredAgent extends ssh2.BaseAgent<ParsedKey> {
  readonly #agent: BaseAgent
  readonly #allowed: readonly string[]

  constructor(agent: BaseAgent, allowed: string | readonly string[]) {
    super()
    this.#agent = agent
    // Takes one fingerprint or a list. The set drops repeats and keeps the first place of each: c,
    // a, c becomes c, a.
    this.#allowed = [...new Set([allowed].flat())]
    if (!this.#allowed.length) throw new Error('FilteredAgent requires at least one allowed fingerprint')
  }

  override getIdentities(answer: IdentityCallback<ParsedKey>): void {
    this.#agent.getIdentities((error, keys) => {
      if (error) return answer(error)
      const held = new Map<string, ParsedKey>()
      for (const given of keys ?? []) {
        // An entry that ssh2 can't parse is left out and doesn't spoil the others.
        const key = parseKey(given as ParsedKey)
        if (!(key instanceof Error)) held.set(fingerprintOf(key.getPublicSSH()), key)
      }
      answer(
        null,
        this.#allowed.flatMap((fingerprint) => held.get(fingerprint) ?? []),
      )
    })
  }

  /**
   * The callback may follow the data directly or come after options, so the rest is handed on as
   * it came.
   */
  override sign(key: ParsedKey, data: Buffer, ...rest: readonly unknown[]): void {
    const sign = this.#agent.sign.bind(this.#agent) as (...args: readonly unknown[]) => void
    sign(key, data, ...(rest as [SignCallback]))
  }
}
