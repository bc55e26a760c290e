import path from 'node:path'
import type { Options } from '@anthropic-ai/claude-agent-sdk'
import { realPath, withFoldersAbove } from '@marnu/host-files/places'
import type { SkillOffer } from '../../skills/types'
import type { Environment } from '../environment'
import type { ClaudeCommand } from './protocol'
import { configDirOf } from './terminalTrust'

const PREFIX = 'marnu:'

export interface ClaudeSkillOptions {
  readonly plugins?: Options['plugins']
  /** To read there is what a skill is for. */
  readonly folders: readonly string[]
  readonly overrides: Readonly<Record<string, 'off'>>
}

export function claudeSkillOptions(
  { skills, plugin, switchedOff }: SkillOffer,
  environment: Environment,
  workingDir: string,
): ClaudeSkillOptions {
  const places = [
    realPath(path.join(configDirOf(environment), 'skills')),
    ...withFoldersAbove(realPath(workingDir)).map((at) => path.join(at, '.claude/skills')),
  ]
  // It knows them by the names of their folders.
  const off = switchedOff.filter((folder) => places.includes(realPath(path.dirname(folder))))
  return {
    ...(plugin && { plugins: [{ type: 'local', path: plugin, skipMcpDiscovery: true }] }),
    folders: [...(plugin ? [plugin] : []), ...skills.map(({ folder }) => folder)],
    overrides: Object.fromEntries(off.map((folder) => [path.basename(folder), 'off'])),
  }
}

/** The name that the skill has with every agent. Claude Code puts that of the plug-in before it, but takes it without as well. */
export function nameOfAppSkill({ name, aliases }: ClaudeCommand): string | undefined {
  const short = name.startsWith(PREFIX) ? name.slice(PREFIX.length) : undefined
  return short && aliases?.includes(short) ? short : undefined
}
