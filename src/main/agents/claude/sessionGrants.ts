import type { PermissionUpdate } from '@marnu/maker-shared/interactions'

/**
 * What the user has allowed for the rest of a session. A resting agent may be let go meanwhile: its next process is told
 * anew.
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

  note(updates: readonly PermissionUpdate[]): void {
    for (const { type, destination, behavior, rules = [], directories } of updates) {
      if (destination !== 'session') continue
      if (type === 'addDirectories' && Array.isArray(directories)) {
        for (const folder of directories) this.#folders.add(String(folder))
      }
      if (type !== 'addRules' || behavior !== 'allow') continue
      for (const { toolName, ruleContent } of rules) {
        this.#rules.add(ruleContent ? `${toolName}(${ruleContent})` : toolName)
      }
    }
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
