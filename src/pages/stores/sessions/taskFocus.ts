import { Store } from '../../ui/Store'
import { addressOf } from './subagents'

/** By session: the calls whose subagents the reader has opened, one within the other. */
type FocusedTasks = Readonly<Record<string, readonly string[]>>

class TaskFocusStore extends Store<FocusedTasks> {
  /** The call whose subagent was left last: its row takes the focus back. */
  #left: string | undefined

  /** `recordId`: the conversation that the call stands in. */
  readonly open = (recordId: string, toolUseId: string): void => {
    const { sessionId, parentToolUseId } = addressOf(recordId)
    const path = this.getSnapshot()[sessionId] ?? []
    // Whoever opens it from the conversation begins there.
    const outer = parentToolUseId ? path.slice(0, path.indexOf(parentToolUseId) + 1) : []
    this.#set(sessionId, [...outer, toolUseId])
  }

  /** Shows the conversation of the session itself. */
  readonly close = (sessionId: string): void => this.#set(sessionId, [])

  readonly leave = (sessionId: string): void => {
    const path = this.getSnapshot()[sessionId] ?? []
    this.#left = path.at(-1)
    this.#set(sessionId, path.slice(0, -1))
  }

  readonly takeLeft = (toolUseId: string | undefined): boolean => {
    if (toolUseId === undefined || this.#left !== toolUseId) return false
    this.#left = undefined
    return true
  }

  #set(sessionId: string, path: readonly string[]): void {
    const { [sessionId]: _, ...others } = this.getSnapshot()
    this.replace(path.length ? { ...others, [sessionId]: path } : others)
  }
}

export const taskFocus = new TaskFocusStore({})
