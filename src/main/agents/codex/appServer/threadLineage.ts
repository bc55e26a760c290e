/** Which subagent's thread belongs to which conversation's, over any number of generations. */
export class ThreadLineage {
  readonly #parents = new Map<string, string>()
  readonly #isRoot: (threadId: string) => boolean

  constructor(isRoot: (threadId: string) => boolean) {
    this.#isRoot = isRoot
  }

  /** False when nothing new came of it. The first parent that was named counts. */
  add(threadId: string, parentThreadId: string): boolean {
    if (this.#parents.has(threadId) || this.#isRoot(threadId) || this.rootOf(parentThreadId) === threadId) return false
    this.#parents.set(threadId, parentThreadId)
    return true
  }

  rootOf(threadId: string): string {
    let at = threadId
    while (!this.#isRoot(at)) {
      const parent = this.#parents.get(at)
      if (!parent) break
      at = parent
    }
    return at
  }

  forgetRoot(root: string): void {
    const gone = [...this.#parents.keys()].filter((threadId) => this.rootOf(threadId) === root)
    for (const threadId of gone) this.#parents.delete(threadId)
  }
}
