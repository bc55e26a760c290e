import type { AgentSkill } from '../../engine/types'
import { nameOfAppSkill } from './appSkills'
import type { ClaudeCommand } from './protocol'

/** What can be called by a name after "/" in a running conversation, plug-ins included. */
export const listClaudeSkills = (commands: readonly ClaudeCommand[]): readonly AgentSkill[] =>
  // What Claude Code calls by itself is for nobody else.
  commands.filter(({ name }) => !name.startsWith('__')).map(toSkill)

function toSkill(command: ClaudeCommand): AgentSkill {
  const { name, builtin, source, descriptionEnding = '' } = command
  const description = command.description.slice(0, command.description.length - descriptionEnding.length)
  const appSkill = nameOfAppSkill(command)
  if (appSkill) return { name: appSkill, source: 'user', description: description.replace(/^\(marnu\) /, '') }
  const isFile = source === 'user' || source === 'project'
  return { name, source: builtin ? 'builtin' : isFile ? source : 'plugin', ...(description && { description }) }
}
