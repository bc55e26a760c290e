import type { AgentSkill } from '../../engine/types'
import { nameOfAppSkill } from './appSkills'
import type { ClaudeCommand } from './protocol'

/** What can be called by a name after "/" in a running conversation, plug-ins included. */
export const listClaudeSkills = (commands: readonly ClaudeCommand[]): readonly AgentSkill[] =>
  // What Claude Code calls by itself is for nobody else, and of some commands only a word about their end is left.
  commands
    .filter(({ name, description }) => !name.startsWith('__') && !description.startsWith('(removed)'))
    .map(toSkill)

function toSkill(command: ClaudeCommand): AgentSkill {
  const { name, builtin, source, descriptionEnding = '' } = command
  const description = command.description.slice(0, command.description.length - descriptionEnding.length)
  const appSkill = nameOfAppSkill(command)
  if (appSkill) return { name: appSkill, source: 'user', description: description.replace(/^\(marnu\) /, '') }
  return { name, source: builtin ? 'builtin' : ownerOf(name, source), ...(description && { description }) }
}

function ownerOf(name: string, source: string | undefined): AgentSkill['source'] {
  if (source === 'user' || source === 'project') return source
  // Prompts of tool servers are told by their names alone.
  return name.endsWith(' (MCP)') ? 'server' : 'plugin'
}
