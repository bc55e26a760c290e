import type { PermissionUpdate } from '@marnu/maker-shared/interactions'
import { writeRule } from './folder'

/**
 * What the user has allowed for the rest of a session. It is kept here and not by Claude Code, which forgets nothing of it
 * while its process lives, and all of it afterwards.
 */
export class SessionGrants {
  readonly #rules = new Set<string>()
  readonly #folders = new Set<string>()
  #mode: string | undefined

  /** As Claude Code writes them in its settings. */
  get rules(): readonly string[] {
    return [...this.#rules]
  }

  get folders(): readonly string[] {
    return [...this.#folders]
  }

  get isEmpty(): boolean {
    return this.#rules.size + this.#folders.size === 0
  }

  /** Answers what is kept elsewhere. */
  note(updates: readonly PermissionUpdate[]): readonly PermissionUpdate[] {
    const own = updates.filter(({ destination }) => destination === 'session')
    for (const { type, behavior, rules = [], directories } of own) {
      if (type === 'addDirectories' && Array.isArray(directories)) {
        for (const folder of directories) this.#folders.add(String(folder))
      }
      if (type !== 'addRules' || behavior !== 'allow') continue
      for (const rule of rules) this.#rules.add(writeRule(rule))
    }
    return updates.filter((update) => !own.includes(update))
  }

  /** What was allowed under one mode is not under another. */
  changeMode(mode: string): void {
    if (this.#mode !== mode) {
      this.#rules.clear()
      this.#folders.clear()
    }
    this.#mode = mode
  }
}
