import { isDeepStrictEqual } from 'node:util'
import { findRepository } from '@marnu/host-files/places'
import type { SessionEvent } from '@marnu/maker-shared/agentEvents'
import { BoundedMap } from '@marnu/maker-shared/boundedMap'
import { type ToldCall, WORKSPACE_SERVER } from '../tools'
import { TOLD_LIMIT_MS } from '../tools/limits'
import type { Changes } from './changes'

const MAX_TOLD_CALLS = 500

type Known = Pick<ToldCall, 'toolName' | 'input'>

/** The calls that the session has heard of, and that have not come to the tools yet. The two take different ways. */
export class ToldCalls {
  readonly #changes: Changes
  readonly #calls = new BoundedMap<string, Known>(MAX_TOLD_CALLS)

  constructor(changes: Changes) {
    this.#changes = changes
  }

  note({ type, data }: SessionEvent): void {
    if (type !== 'tool_use' || !data.toolUseId) return
    this.#calls.set(data.toolUseId, data)
    this.#changes.note()
  }

  /** The session looks at the files before the call changes them. Answers the call's id, if it has one. */
  async whenTold({ toolName, input, toolUseId }: ToldCall): Promise<string | undefined> {
    const isSame = ([id, told]: readonly [string, Known]) =>
      toolUseId === undefined
        ? told.toolName === toolName && isDeepStrictEqual({ ...told.input, ...input }, told.input)
        : id === toolUseId
    const find = () => [...this.#calls].find(isSame)?.[0]
    await this.#changes.until(() => find() !== undefined, TOLD_LIMIT_MS)
    const found = find()
    if (found !== undefined) this.#calls.delete(found)
    // Its listeners are called in between.
    await new Promise(setImmediate)
    return found ?? toolUseId
  }
}

/**
 * Pages and the record of changes know the tools by the names that they have for a local agent, and look for changed files
 * where the session works.
 */
export function asOfLocalAgent(event: SessionEvent, workingDir: string): SessionEvent {
  // As for an agent here, the names in it begin where the repository does.
  if (event.type === 'turn_diff') {
    return { ...event, data: { ...event.data, cwd: findRepository(workingDir) ?? workingDir } }
  }
  const prefix = `mcp__${WORKSPACE_SERVER}__`
  if (event.type !== 'tool_use' || !event.data.toolName.startsWith(prefix)) return event
  return { ...event, data: { ...event.data, toolName: event.data.toolName.slice(prefix.length) } }
}
