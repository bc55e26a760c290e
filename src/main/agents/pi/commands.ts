import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { AgentSkill } from '../../engine/types'
import { NAVIGATE_COMMAND } from './bridge'

/** What a running pi can be told after a "/". What only a terminal can show is left out. */
export function readPiCommands(commands: unknown): AgentSkill[] {
  const list = Array.isArray(commands) ? commands.filter(isRecord) : []
  return list.flatMap(({ name, description, sourceInfo }) => {
    const { path, source, scope, origin } = isRecord(sourceInfo) ? sourceInfo : {}
    if (typeof name !== 'string' || name === NAVIGATE_COMMAND || source === 'builtin') return []
    const place = origin === 'package' ? 'plugin' : scope === 'project' ? 'project' : 'user'
    return {
      name,
      source: place,
      ...(textOf(description) && { description: String(description) }),
      ...(textOf(path) && { path: String(path) }),
    }
  })
}
