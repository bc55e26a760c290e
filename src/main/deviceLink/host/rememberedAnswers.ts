import type { PeerKey, RemoteInvokeResult } from '../types'

/** In characters, about. */
const MAX_SIZE = 16_000_000
const MAX_ANSWERS = 2000

interface Answer {
  readonly peer: PeerKey
  readonly result: Promise<RemoteInvokeResult>
  /** Zero until it is there. */
  size: number
}

/** Who asks the same again, because the answer was lost, gets what the first time has given, or will give. */
export class RememberedAnswers {
  /** The oldest first. */
  readonly #answers = new Map<string, Answer>()
  #size = 0

  once(peer: PeerKey, requestId: string, work: () => Promise<RemoteInvokeResult>): Promise<RemoteInvokeResult> {
    const key = JSON.stringify([peer, requestId])
    const known = this.#answers.get(key)
    if (known) return known.result
    const answer: Answer = { peer, result: work(), size: 0 }
    this.#answers.set(key, answer)
    void answer.result.then((result) => {
      if (this.#answers.get(key) !== answer) return
      answer.size = sizeOf(result)
      this.#size += answer.size
      this.#makeRoom()
    })
    return answer.result
  }

  forget(peer: PeerKey): void {
    for (const [key, answer] of this.#answers) if (answer.peer === peer) this.#remove(key, answer)
  }

  /** What still runs stays: it must not begin again. */
  #makeRoom(): void {
    for (const [key, answer] of this.#answers) {
      if (this.#size <= MAX_SIZE && this.#answers.size <= MAX_ANSWERS) return
      if (answer.size) this.#remove(key, answer)
    }
  }

  #remove(key: string, answer: Answer): void {
    this.#answers.delete(key)
    this.#size -= answer.size
  }
}

function sizeOf(value: unknown): number {
  if (typeof value === 'string') return value.length + 1
  if (typeof value !== 'object' || value === null) return 8
  let size = 8
  for (const [key, item] of Object.entries(value)) size += key.length + sizeOf(item)
  return size
}
