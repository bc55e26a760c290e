import type { TurnCapture } from './turnCapture'
import { workspaceKey } from './workspacePaths'

interface Workspace {
  readonly captures: Set<TurnCapture>
  /** Change sets that are still being stored. */
  readonly seals: Set<Promise<void>>
  /** Settles after the last file action that was begun. */
  actions: Promise<unknown>
}

/** Who reads and who writes in a folder: turns that run, and turns that are taken back. */
export class Workspaces {
  readonly #workspaces = new Map<string, Workspace>()

  enter(capture: TurnCapture): void {
    this.#at(capture.start.cwd).captures.add(capture)
  }

  /** Two turns that change the same folder at once can't be told apart, so neither can be taken back. */
  noteWriting(capture: TurnCapture): void {
    const writing = [...this.#at(capture.start.cwd).captures].filter(({ hasWritten }) => hasWritten)
    if (writing.length > 1) for (const one of writing) one.reasons.add('concurrent-workspace')
  }

  /** The turn is over. With a seal, later turns wait until its change set is stored. */
  leave(capture: TurnCapture, seal?: Promise<void>): void {
    const workspace = this.#at(capture.start.cwd)
    if (!seal) return void workspace.captures.delete(capture)
    workspace.seals.add(seal)
    void seal.finally(() => {
      workspace.captures.delete(capture)
      workspace.seals.delete(seal)
    })
  }

  async whenQuiet(cwd: string): Promise<void> {
    const { seals, actions } = this.#at(cwd)
    await Promise.all([...seals, actions])
  }

  /** Runs the action after the earlier ones in this folder; undefined when a turn is at work there. */
  enqueueAction<T>(cwd: string, action: () => Promise<T>): Promise<T> | undefined {
    const workspace = this.#at(cwd)
    if (workspace.captures.size > 0) return undefined
    const result = workspace.actions.then(action)
    workspace.actions = result.catch(() => undefined)
    return result
  }

  async whenSettled(): Promise<void> {
    await Promise.all([...this.#workspaces.values()].flatMap(({ seals, actions }) => [...seals, actions]))
  }

  #at(cwd: string): Workspace {
    const key = workspaceKey(cwd)
    const workspace = this.#workspaces.get(key) ?? { captures: new Set(), seals: new Set(), actions: Promise.resolve() }
    this.#workspaces.set(key, workspace)
    return workspace
  }
}
