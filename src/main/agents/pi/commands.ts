/*
 * Turns pi's own list of commands into the app's skills, each with a name to type, the place it
 * comes from and, where given, a description and a path.
 */
import { isRecord, textOf } from '@marnu/maker-shared/records'
import type { AgentSkill } from '../../engine/types'
import { SKILL_PREFIX } from './bridge'
import { RESULT_COMMAND } from './subagents/extension'

/** What a running pi can be told after a "/". What only a terminal can show is left out. */
export function readPiCommands(commands: unknown, isOfProject: (file: string) => boolean): AgentSkill[] {
  const list = Array.isArray(commands) ? commands.filter(isRecord) : []
  // Gathered before anything is left out, so a short name also counts as taken if its command is
  // not listed below.
  const names = new Set(list.map(({ name }) => name))
  return list.flatMap(({ name: runtimeName, description, sourceInfo }) => {
    const { path, source, scope, origin } = isRecord(sourceInfo) ? sourceInfo : {}
    if (typeof runtimeName !== 'string' || runtimeName === RESULT_COMMAND || source === 'builtin') return []
    const skill = runtimeName.startsWith(SKILL_PREFIX) ? runtimeName.slice(SKILL_PREFIX.length) : ''
    // "skill:review" is listed as "review", unless a command of that name exists; then it keeps
    // its prefix. The bridge's input handler finds the full name again.
    const name = skill && !names.has(skill) ? skill : runtimeName
    const isProjects = scope === 'project' || isOfProject(String(path))
    const place = origin === 'package' ? 'plugin' : isProjects ? 'project' : 'user'
    return {
      name,
      source: place,
      ...(textOf(description) && { description: String(description) }),
      ...(textOf(path) && { path: String(path) }),
    }
  })
}
